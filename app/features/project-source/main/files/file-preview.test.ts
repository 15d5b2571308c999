/*
 * Calls the IPC channels for files and project folders through a fake desktop shell, with real
 * files in temporary folders. Dialog answers are queued in the fake, which also records the
 * dialogs shown and the paths opened or revealed, so a test checks both the channel's answer and
 * what the user would have seen. Two further groups call the retrying reader and the file name
 * functions directly.
 */
import { execFile } from 'node:child_process';
import {
  chown,
  mkdir,
  readdir,
  readFile,
  realpath,
  stat,
  utimes,
  writeFile,
} from 'node:fs/promises';
import { basename, join } from 'node:path';
import { promisify } from 'node:util';
import { beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { fileChannels } from '../../../../shared/channels/files';
import { prepareOpenFilename, safeFilename } from '../../../../shared/safe-filename';
import { createFakeDesktopShell, type FakeDesktopShell } from '../../../../shell/fake';
import { createTemporaryFolder, makeRepository } from '../project-fixture';
import { setupFilePreviewIpc } from './file-preview';
import { setupProjectShellIpc } from './project-shell';
import { readProjectFileBytesWithRetry } from './read-with-retry';

const execute = promisify(execFile);

let shell: FakeDesktopShell;
let project: string;
let tempRoot: string;
let dispose: () => Promise<void>;
const logger = { info: vi.fn(), warn: vi.fn() };

beforeEach(async () => {
  project = await createTemporaryFolder(onTestFinished);
  tempRoot = await createTemporaryFolder(onTestFinished);
  shell = createFakeDesktopShell();
  // The logger is shared by all tests, so its recorded calls are cleared; otherwise the retry test
  // would count those of earlier tests too.
  logger.info.mockClear();
  logger.warn.mockClear();
  const window = shell.windows.create({ title: 'Vostrel', width: 800, height: 600 });
  dispose = setupFilePreviewIpc({
    shell,
    getAllowedProjectRoots: () => [project],
    // Once a test destroys the window this returns null, which is how the missing window reaches
    // the save channel.
    getMainWindow: () => (window.isDestroyed() ? null : window),
    tempRoot,
    logger,
  });
});

async function makeFile(name: string): Promise<string> {
  const path = join(project, name);
  // The content is the file's name, so a test knows the size from the name: `a.bin` has 5 bytes.
  await writeFile(path, name);
  return path;
}

describe('the IPC channels for files', () => {
  it('return the bytes, size and modification time of a file', async () => {
    const path = await makeFile('a.bin');
    // `utimes` takes seconds while the channel answers in milliseconds, so 5 becomes 5000.
    await utimes(path, 5, 5);
    const facts = { success: true, size: 5, modifiedAt: 5000 };
    expect(await shell.call(fileChannels.statProjectFile, path)).toEqual(facts);
    const answer = await shell.call(fileChannels.readProjectFileBytes, path);
    expect(answer).toMatchObject(facts);
    expect(answer.success && Buffer.from(answer.data).toString()).toBe('a.bin');
    // The file is refused for its place. The channel returns the failure as a value, so the call
    // itself doesn't reject.
    expect(await shell.call(fileChannels.readProjectFileBytes, '/etc/passwd')).toEqual({
      success: false,
      error: 'File is outside the registered project roots',
    });
    expect(await shell.call(fileChannels.statProjectFile, join(project, 'no'))).toMatchObject({
      code: 'ENOENT',
      retryable: false,
    });
  });

  it('save files where the user chooses, and suggest a valid name', async () => {
    const path = await makeFile('a:b.txt');
    const chosen = join(tempRoot, 'chosen');
    // The answers are used up in this order: the first save gets a path, the second is canceled by
    // null, and `saveBytesAs` gets the same path again and replaces the file there.
    shell.dialogs.saveAnswers.push(chosen, null, chosen);
    const save = () => shell.call(fileChannels.saveProjectFileAs, path);
    expect(await save()).toEqual({ success: true, canceled: false, path: chosen });
    expect(await readFile(chosen, 'utf8')).toBe('a:b.txt');
    expect(await save()).toEqual({ success: true, canceled: true });
    // Only the last part of the name counts, and `CON` is a reserved device name on Windows, so
    // the suggestion becomes `_CON.txt`.
    await shell.call(fileChannels.saveBytesAs, Buffer.from('bytes'), 'x/../CON.txt');
    expect(await readFile(chosen, 'utf8')).toBe('bytes');
    const names = shell.dialogs.shown.map(({ options }) => options);
    expect(names.map((options) => 'suggestedName' in options && options.suggestedName)).toEqual([
      'a_b.txt',
      'a_b.txt',
      '_CON.txt',
    ]);
    // This has to come last, because without a window no further save can succeed.
    shell.windows.created[0]?.destroy();
    expect(await save()).toMatchObject({ error: 'Application window is unavailable' });
  });

  it('open documents in other programs, but only reveal executable files', async () => {
    const open = (path: string) => shell.call(fileChannels.openProjectFileDefault, path);
    const report = await makeFile('report.pdf');
    // The last extension is harmless, but the `.exe` before it is enough for the file to be only
    // revealed. The answer is still a success.
    const program = await makeFile('report.exe.pdf');
    expect(await open(report)).toEqual({ success: true });
    expect(await open(program)).toEqual({ success: true });
    expect(shell.opener.openedPaths).toEqual([await realpath(report)]);
    expect(shell.opener.revealedPaths).toEqual([await realpath(program)]);
    // Files of the project are opened where they are; only bytes without a file need a copy in
    // `tempRoot`.
    expect(await readdir(tempRoot)).toEqual([]);

    const openBytes = (name: string) =>
      shell.call(fileChannels.openBytesDefault, Buffer.from('x'), name);
    expect(await openBytes('x.txt')).toEqual({ success: true });
    expect(await openBytes('../../y.txt')).toEqual({ success: true });
    // Index 1, because index 0 of both lists holds the project file from above. `y.txt` is
    // revealed rather than opened, since its name had to be cleaned of the `../../` first.
    const copies = [shell.opener.openedPaths[1] ?? '', shell.opener.revealedPaths[1] ?? ''];
    expect(copies.map((path) => basename(path))).toEqual(['x.txt', 'y.txt']);
    for (const copy of copies) {
      expect(await readFile(copy, 'utf8')).toBe('x');
      // Copies are read-only, so that users notice at once that they can't save changes there.
      expect((await stat(copy)).mode & 0o777).toBe(0o444);
    }
    shell.opener.failure = new Error('No program for this.');
    expect(await open(join(project, 'report.pdf'))).toEqual({
      success: false,
      error: 'No program for this.',
    });
    // A failed reveal gives a fixed message, while a failed opening passes on the opener's own
    // message.
    expect(await open(join(project, 'report.exe.pdf'))).toEqual({
      success: false,
      error: 'File manager reveal is unavailable',
    });
    // The copies must outlast the call that made them, because another program may still be
    // reading them. They are deleted only here.
    await dispose();
    expect(await readdir(tempRoot)).toEqual([]);
  });

  it('make git ignore the lock files that other programs create for opened documents', async () => {
    await makeRepository(project);
    const report = await makeFile('report.odt');
    // The document has to be opened before `git status` runs, because opening it is what makes git
    // ignore the lock files. The document itself must still be listed as untracked.
    await shell.call(fileChannels.openProjectFileDefault, report);
    await makeFile('.~lock.report.odt#');
    await makeFile('~$report.docx');
    expect(await runGit(['status', '--porcelain'], project)).toBe('?? report.odt');
  });

  it('delete temporary copies that remain from an earlier run of the application', async () => {
    await dispose();
    const [old, young, other] = ['vostrel-open-file-old', 'vostrel-open-file-new', 'other'];
    // Only root may give a folder to another user, so this case is left out for other users and
    // where `getuid` doesn't exist.
    const theirs = process.getuid?.() === 0 ? ['vostrel-open-file-ada'] : [];
    for (const name of [old, young, other, ...theirs]) await mkdir(join(tempRoot, name));
    // 25 hours ago, in seconds as `utimes` expects. The young folder keeps its current time.
    const dayAgo = Date.now() / 1000 - 25 * 60 * 60;
    for (const name of [old, other, ...theirs]) {
      await utimes(join(tempRoot, name), dayAgo, dayAgo);
    }
    // Changing the owner leaves the modification time alone, so this folder is old enough to be
    // deleted and stays only because of its owner.
    for (const name of theirs) await chown(join(tempRoot, name), 12345, 12345);
    // The setup returns its dispose function, which is called and awaited at once, so the cleanup
    // is over before the folder is listed. `other` is old too but lacks the name prefix.
    await setupFilePreviewIpc({
      shell,
      getAllowedProjectRoots: () => [],
      getMainWindow: () => null,
      tempRoot,
    })();
    expect((await readdir(tempRoot)).sort()).toEqual([other, ...theirs, young]);
  });
});

it('reading a file is retried while the file is busy', async () => {
  const path = await makeFile('a');
  // Two failures and two delays: the attempts run as busy, busy, success, which gives two warnings
  // and one info message. With three failures the third attempt has no delay left after it, so its
  // error is thrown.
  let failures = 2;
  const roots = () => {
    if (failures-- > 0) throw Object.assign(new Error('busy'), { code: 'EBUSY', syscall: 'open' });
    return [project];
  };
  const readIt = () => readProjectFileBytesWithRetry(path, roots, logger, [0, 0]);
  expect((await readIt()).size).toBe(1);
  expect(logger.warn).toHaveBeenCalledTimes(2);
  expect(logger.info).toHaveBeenCalledTimes(1);
  failures = 3;
  await expect(readIt()).rejects.toThrow('busy');
});

// Each row has the raw name, the safe name and whether the file may open by default. A safe name
// can stay unchanged and still not open, as with `notes.htm` or the `.Exe ` inside `a.Exe .txt`.
// `com¹` gets an underscore because Windows reserves it like `com1`, while `common` merely begins
// the same way.
it.each([
  ['a/b\\c.txt', 'c.txt', false],
  ['report.pdf', 'report.pdf', true],
  ['REPORT.PDF', 'REPORT.PDF', true],
  ['notes.htm', 'notes.htm', false],
  ['a.Exe .txt', 'a.Exe .txt', false],
  [' a.txt', 'a.txt', false],
  ['a.txt. .', 'a.txt', false],
  ['com¹.txt', '_com¹.txt', false],
  ['common.txt', 'common.txt', true],
  ['..', 'file', false],
  ['', 'file', false],
  ['a\n.txt', 'a_.txt', false],
])(
  'a file named %j is saved under the safe name %j (can be opened in its default program: %s)',
  (raw, name, opensByDefault) => {
    expect(safeFilename(raw)).toBe(name);
    expect(prepareOpenFilename(raw)).toEqual({ name, opensByDefault });
  },
);

describe('opening a project folder', () => {
  const setup = (platform: NodeJS.Platform, run = vi.fn()) => {
    // The apostrophe in the shell's path checks that this path is quoted as well, not just the
    // folder's. Calling `setup` again switches the same fake shell to another platform.
    setupProjectShellIpc({ shell, platform, userShell: join(project, "it's"), run });
    run.mockResolvedValue({ code: 0 });
    return run;
  };

  it('opens it in a terminal, whatever characters its name contains', async () => {
    const folder = join(project, `a"b\\c$(touch x)'d`);
    await mkdir(folder);
    const run = setup('darwin');
    const open = (path: string) => shell.call(fileChannels.openTerminalAtPath, path);
    expect(await open(folder)).toEqual({ success: true });
    const [program, [, statement = ''] = []] = run.mock.calls[0] ?? [];
    expect(program).toBe('osascript');
    // Takes the command out of the AppleScript string and then removes one level of backslashes,
    // so `\"` becomes `"` again. What is left is what the terminal would run.
    const [, literal = ''] = /do script "(.*)"$/s.exec(statement) ?? [];
    const command = literal.replace(/\\(.)/g, '$1');
    // This script takes the place of the user's shell and prints its folder and arguments. If
    // `$(touch x)` were run or a quote ended too early, the printed folder would differ.
    await writeFile(join(project, "it's"), '#!/bin/sh\npwd -P; echo "$@"', { mode: 0o755 });
    // `clear` is left out, since its output for a terminal would get mixed into the text that is
    // compared.
    const { stdout } = await execute('sh', ['-c', command.replace('&& clear &&', '&&')]);
    expect(stdout).toBe(`${await realpath(folder)}\n-l\n`);

    expect(await open(await makeFile('file'))).toMatchObject({ success: false });
    setup('linux');
    expect(await open(folder)).toMatchObject({
      error: 'Opening Terminal is only supported on macOS (current: linux)',
    });
  });

  it('shows it in the file manager, but never starts an application', async () => {
    setup('darwin');
    const open = (path: string) => shell.call(fileChannels.openFinderAtPath, path);
    const program = join(project, 'Evil.app');
    await mkdir(program);
    const file = await makeFile('file');
    // A folder whose name ends in `.app` is an application on macOS, and opening it would start
    // it. So it is revealed like a file, and only the plain folder is opened.
    for (const path of [project, program, file])
      expect(await open(path)).toEqual({ success: true });
    expect(shell.opener.openedPaths).toEqual([project]);
    expect(shell.opener.revealedPaths).toEqual([program, file]);
    expect(await open('/no')).toEqual({ success: false, error: 'Path does not exist: /no' });
  });
});
