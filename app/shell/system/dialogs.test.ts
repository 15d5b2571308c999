/*
 * Checks how the dialog service calls dialog programs and reads their output, without opening real
 * dialogs. A test writes a shell script with the name of such a program into a temporary folder,
 * which is the whole `PATH`, so the service starts the script instead. The script's output and
 * exit code stand for the user's choice. For macOS, the platform is faked as well, and the script
 * can record its arguments.
 */
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import type { MessageBoxOptions } from '../system';
import { createDialogService } from './dialogs';

/**
 * One service is enough for both platforms, because it checks the platform and the environment
 * again for each dialog.
 */
const dialogs = createDialogService();
let folder: string;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'dialogs-'));
  // The scripts must get by with the shell's built-in commands, since this folder contains no
  // other programs.
  vi.stubEnv('PATH', folder);
  vi.stubEnv('DISPLAY', ':0');
});

afterEach(async () => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  await rm(folder, { recursive: true });
});

/** Creates a shell script that simulates the dialog program and the user's choice. */
async function install(program: 'zenity' | 'kdialog' | 'osascript', script: string): Promise<void> {
  const path = join(folder, program);
  await writeFile(path, `#!/bin/sh\n${script}\n`);
  await chmod(path, 0o755);
}

const question: MessageBoxOptions = {
  kind: 'warning',
  title: 'Approve?',
  message: 'rm -rf <b>build</b>',
  buttons: ['Approve', 'Later', 'Cancel'],
  defaultButton: 2,
  cancelButton: 2,
};

it('file dialogs return the chosen paths, even with line breaks, and null if the user cancels', async () => {
  // Only the last line break is removed as the program's own. The one before it belongs to the
  // folder's name.
  await install('zenity', String.raw`printf '/a folder/with\nline\n\n'`);
  expect(await dialogs.chooseFolder({ title: 'T' })).toBe('/a folder/with\nline\n');
  await install('zenity', 'echo /shop/.git');
  expect(await dialogs.chooseFolder({ title: 'T' })).toBe('/shop');
  await install('zenity', 'exit 1');
  expect(await dialogs.chooseFolder({ title: 'T' })).toBeNull();
  await install('zenity', 'printf "/a///b\n/c\n"');
  expect(await dialogs.chooseFiles({ title: 'T', allowsSeveral: true })).toEqual(['/a', '/b\n/c']);
  // The loop leaves the last argument in `last`, which is the suggested path.
  await install('zenity', 'for last; do :; done; echo "$last"');
  expect(await dialogs.chooseSaveFile({ title: 'T', suggestedName: '../../x.txt' })).toMatch(
    /^--filename=.*[^.]\/x\.txt$/,
  );
});

// Without output, exit code 1 means that the dialog was closed, which counts as the cancel button,
// 2. The last script inspects the dialog's text and prints 1 only if `<b>` arrives escaped.
it.each([
  ['zenity', 'exit 0', 0],
  ['zenity', 'echo Later; exit 1', 1],
  ['zenity', 'exit 1', 2],
  ['kdialog', 'echo 0', 0],
  ['kdialog', 'exit 1', 2],
  ['kdialog', 'case "$4" in *"<b>"*) echo 0;; *) echo 1;; esac', 1],
] as const)(
  'returns the index of the clicked button when %s is simulated by "%s"',
  async (program, script, button) => {
    await install(program, script);
    expect(await dialogs.showMessage(question)).toBe(button);
  },
);

it('dialogs fail with an explanation if there is no dialog program or no display', async () => {
  await expect(dialogs.showMessage(question)).rejects.toThrow('needs zenity or kdialog');
  await install('zenity', 'echo "Gtk-WARNING: cannot open display: :0" >&2; exit 1');
  await expect(dialogs.chooseFolder({ title: 'T' })).rejects.toThrow('no display was found');
});

describe('dialogs on macOS', () => {
  beforeEach(() => {
    vi.spyOn(process, 'platform', 'get').mockReturnValue('darwin');
    vi.stubEnv('DISPLAY', '');
  });
  const fail = (reason: string) => `echo "52:63: execution error: ${reason}" >&2; exit 1`;
  // Only the number -128 marks a cancellation, because the text before it depends on the system's
  // language.
  const cancel = fail('Vom Benutzer abgebrochen. (-128)');
  // Would end a string and run a command if it were inserted into the script.
  const title = '" & (do shell script "x") & "';
  // The default button and the cancel button precede the list of buttons, which is reversed.
  const asked = [title, question.message, 'Cancel', 'Cancel', 'Cancel', 'Later', 'Approve'];

  // Chosen folders keep their final slash, so `/An.app/`, the separator `//` and `/c.app/` put
  // four slashes in a row.
  it.each([
    ['choose folder', () => dialogs.chooseFolder({ title }), [title], 'echo /a/b/', '/a/b'],
    ['choose folder', () => dialogs.chooseFolder({ title }), [title], 'echo /', '/'],
    ['choose folder', () => dialogs.chooseFolder({ title }), [title], cancel, null],
    [
      'choose file',
      () => dialogs.chooseFiles({ title, allowsSeveral: true }),
      [title],
      'echo "/a b///An.app////c.app/"',
      ['/a b', '/An.app', '/c.app'],
    ],
    [
      'choose file name',
      () => dialogs.chooseSaveFile({ title, suggestedName: '../x.txt' }),
      [title, 'x.txt'],
      'echo /a/x.txt',
      '/a/x.txt',
    ],
    ['display dialog', () => dialogs.showMessage({ ...question, title }), asked, 'echo Later', 1],
    ['display dialog', () => dialogs.showMessage({ ...question, title }), asked, cancel, 2],
  ])(
    'pass texts as arguments to the AppleScript command "%s", and return the choice',
    async (verb, ask, told, answer, meaning) => {
      // Ends each argument with a null character, which no argument can contain, so the script's
      // line breaks survive. Splitting therefore leaves an empty last item, which is cut off
      // below.
      await install('osascript', `printf '%s\\0' "$@" > "${folder}/told"\n${answer}`);
      expect(await ask()).toEqual(meaning);
      const [, script, ...others] = (await readFile(join(folder, 'told'), 'utf8')).split('\0');
      expect(script).toContain(`${verb} `);
      expect(script).not.toContain(title);
      expect(others.slice(0, -1)).toEqual(told);
    },
  );

  it('throw an error if osascript fails, instead of reporting that the user has canceled', async () => {
    await install('osascript', fail('No user interaction allowed. (-1713)'));
    await expect(dialogs.chooseFolder({ title })).rejects.toThrow('No user interaction allowed');
  });
});
