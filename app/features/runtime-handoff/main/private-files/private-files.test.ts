/*
 * Runs the private-file functions against a real Git repository on disk and checks what they
 * return, throw, write or leave alone. One temporary home serves the whole run, and every test
 * gets a new project folder in it, with its own `.gitignore` and `git init`. The variables
 * `folder` and `workspace` point to the current project, so the small helpers below work only
 * inside a test. Most tests write files, call one function and then look at the files or ask Git
 * for its view.
 */
import { execFileSync } from 'node:child_process';
import { link, mkdir, readFile, stat, symlink, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { runGit } from '../../../../../base/node/git/run-git-fixture';
import { createTemporaryHome, write } from '../source/source-fixture';
import { createGitHubSourceHost } from '../source/source-host';
import { type HandoffWorkspace, openHandoffWorkspace } from '../source/workspace';
import { collectProjectSecrets } from './discover-private-files';
import { prepareAutomaticProjectFiles } from './prepare-project-files';
import { preservePrivatePaths } from './private-exclusions';
import {
  installProjectSecrets,
  readProjectSecrets,
  secretBaseline,
  type UnfinishedInstallation,
} from './private-inventory';
import { validateProjectSecretPaths } from './safe-path';

let home: string;
let close: () => Promise<void>;
let folder: string;
let workspace: HandoffWorkspace;
/**
 * Counts up across tests, so that files and ignore rules of one test can't reach the next.
 */
let folders = 0;

beforeAll(async () => {
  ({ home, close } = await createTemporaryHome());
});
beforeEach(async () => {
  folder = join(home, `project-${folders++}`);
  await write(folder, { '.gitignore': 'private\nnode_modules\n*.log\n' });
  await runGit(['init', '-q', '-b', 'main'], folder);
  workspace = openHandoffWorkspace(
    folder,
    createGitHubSourceHost({ repository: 'ada/shop', token: 't' }),
  );
});
afterAll(() => close());

const place = (name: string) => join(folder, 'private', name);
const pathsOf = async () => (await collectProjectSecrets(workspace)).map(({ path }) => path);
const policy = (text: object) => write(folder, { 'vostrel-handoff.json': JSON.stringify(text) });

it("collectProjectSecrets returns git-ignored files except those that the project's policy excludes", async () => {
  await write(folder, {
    'private/key': 'k',
    'private/deep/more': 'm',
    'private/seen.log': 'l',
    'node_modules/a/b.js': 'x',
    'private/left/out': 'o',
    'private/leftover': 'n',
  });
  expect(await pathsOf()).toEqual([
    'private/deep/more',
    'private/key',
    'private/left/out',
    'private/leftover',
  ]);
  // `private/left/` must not catch its neighbour `private/leftover`, which merely starts with the
  // same letters. `private/deep` has no slash at its end, yet the file inside that folder is
  // expected to disappear too.
  await policy({ version: 1, exclude: ['private/left/', 'private/deep'] });
  expect(await pathsOf()).toEqual(['private/key', 'private/leftover']);
  // Replaces the previous policy file, so its exclusions no longer apply. The log file was missing
  // from the first result, although Git ignores it, and appears only once it is included by name.
  await policy({ version: 1, include: ['private/seen.log', 'private/key'] });
  expect(await pathsOf()).toContain('private/seen.log');
  // An unknown version, a path that leaves the project and an unknown key must all end in the same
  // message, because `readPolicy` wraps whatever `parse` throws.
  for (const wrong of [
    { version: 2 },
    { version: 1, include: ['../a'] },
    { version: 1, more: 1 },
  ]) {
    await policy(wrong);
    await expect(pathsOf()).rejects.toThrow('Invalid vostrel-handoff.json');
  }
});

// Each case puts one thing into `private` that must stop the whole collection instead of being
// skipped. The large file has 262,145 bytes, one more than the limit of 256 * 1024. The hard link
// gives `.gitignore` a second name, so its link count is 2 and `readOwnedFile` refuses it.
it.each<[string, () => Promise<unknown>, RegExp]>([
  [
    'a symbolic link',
    () => symlink('/etc/hosts', place('link')),
    /linked or foreign-owned .*private\/link/,
  ],
  [
    'a pipe',
    async () => execFileSync('mkfifo', [place('pipe')]),
    /special project file: private\/pipe/,
  ],
  [
    'a database with any name',
    () => writeFile(place('data.log'), 'SQLite format 3\0and more'),
    /database .*private\/data\.log/,
  ],
  [
    'a folder with uploads',
    () => write(place('uploads'), { a: 'a' }),
    /data migration: private\/uploads/,
  ],
  ['a large file', () => writeFile(place('big'), Buffer.alloc(262_145)), /at most 256 KiB/],
  ['a hard link', () => link(join(folder, '.gitignore'), place('twin')), /hard links/],
])(
  "collectProjectSecrets throws if there is %s, which can't be transferred",
  async (_name, make, reason) => {
    // Also creates the folder `private`, without which the cases could not place anything in it.
    await write(folder, { 'private/key': 'k' });
    await make();
    await expect(pathsOf()).rejects.toThrow(reason);
  },
);

// The first two lists each shrink to a single key after Unicode normalization and lowercasing, so
// 1 key for 2 paths counts as a duplicate. The next four contain a path that is refused by itself,
// and the last list has 129 paths, one above the limit. Each list is wrapped in another array,
// because `it.each` spreads a row into arguments.
it.each([
  [['a', 'A']],
  [['caf\u00e9', 'cafe\u0301']],
  [['.GIT/config']],
  [['a:b']],
  [['a\nb']],
  [['/a']],
  [Array.from({ length: 129 }, (_entry, place) => `${place}`)],
])('validateProjectSecretPaths throws for the paths %j', (paths) => {
  expect(() => validateProjectSecretPaths(paths)).toThrow();
});

it('preservePrivatePaths makes git ignore only the given files, without changing the project’s own rules', async () => {
  // Contains characters with a special meaning in ignore rules. The other file differs only at the
  // end, where a `*` that acted as a wildcard would match its `s`.
  const path = 'odd #[!] name*';
  await write(folder, { [path]: 'x', 'odd #[!] names': 'y' });
  const file = join(folder, '.git/info/exclude');
  await mkdir(join(folder, '.git/info'), { recursive: true });
  // Has no line break at the end, so `addRules` must add one. Otherwise the new rule would be
  // joined to `kept` and both would be lost.
  await writeFile(file, 'kept');
  await preservePrivatePaths(workspace, [path]);
  const text = await readFile(file, 'utf8');
  expect(text).toMatch(/^kept\n\/odd.*\n$/);
  expect(await runGit(['status', '--porcelain', '-uall'], folder)).not.toContain('name*');
  expect(await runGit(['status', '--porcelain', '-uall'], folder)).toContain('names');
  // The rule is already present now, so a second call must not add it again.
  await preservePrivatePaths(workspace, [path]);
  expect(await readFile(file, 'utf8')).toBe(text);

  // Stands for another Git process that holds the lock. The file must still exist afterwards,
  // because a call that failed to get the lock must not remove it.
  await writeFile(`${file}.lock`, '');
  await expect(preservePrivatePaths(workspace, ['new'])).rejects.toThrow('are busy');
  expect((await stat(`${file}.lock`)).size).toBe(0);
  // Fails on the path even though the lock is still there, because paths are validated before the
  // lock is opened. As text, this path would become two rules, the second of which un-ignores `b`.
  await expect(preservePrivatePaths(workspace, ['a\n!b'])).rejects.toThrow('must stay inside');
});

it('installProjectSecrets fails if one of the secret files has changed on this computer', async () => {
  await write(folder, { 'private/a': 'old', 'private/b': 'old' });
  const sent = await readProjectSecrets(workspace, ['private/a', 'private/b']);
  const baseline = secretBaseline(sent);
  const fileOf = (path: string, text: string) => ({
    path,
    content: Buffer.from(text).toString('base64'),
  });
  // Carries the digests saved by one installation into the next, as a caller would after an
  // interruption. Calls that fail before `beforeWriting` leave it unchanged.
  let noted: UnfinishedInstallation = {};
  const install = (text: string, selected = Object.keys(baseline)) =>
    installProjectSecrets(workspace, [fileOf('private/a', text), fileOf('private/b', text)], {
      selected,
      baseline,
      interrupted: noted,
      beforeWriting: async (installation) => {
        noted = installation;
      },
    });
  await expect(install('new', ['private/a'])).rejects.toThrow('exact approved selection');
  await writeFile(place('b'), 'mine');
  await expect(install('new')).rejects.toThrow('changed on this machine: private/b');
  // `a` comes before `b` and could have been replaced, but all files are compared before the first
  // write.
  expect(await readFile(place('a'), 'utf8')).toBe('old');

  await writeFile(place('b'), 'old');
  await install('new');
  // Simulates an installation that was interrupted after the first file.
  await writeFile(place('b'), 'old');
  // `a` now holds "new", which differs from the baseline but is among the noted digests of "old"
  // and "new". `b` still matches the baseline, so neither counts as edited by the user.
  await install('newer');
  await writeFile(place('b'), 'old');
  await install('newest');
  expect(await readFile(place('b'), 'utf8')).toBe('newest');
  // Matches neither the baseline, nor the noted digests of "newer" and "newest", nor the arriving
  // text.
  await writeFile(place('a'), 'mine');
  await expect(install('other')).rejects.toThrow('changed on this machine: private/a');
});

it('prepareAutomaticProjectFiles makes git ignore build output, but not in folders with tracked files', async () => {
  await write(folder, { 'vendor/own.js': '1', 'src/a.js': '1' });
  await runGit(['add', '-Af'], folder);
  await runGit(['-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-qm', 'First'], folder);
  // `vendor` contains a tracked file, so its new file must stay visible to Git, while the cache
  // inside it is still ignored.
  await write(folder, {
    'vendor/new.js': '2',
    'vendor/.cache/x': 'c',
    'dist/app.js': 'd',
    'src/.env': 'K',
    'src/__pycache__/a.pyc': 'p',
    'src/b.js': '2',
  });
  const warnings = await prepareAutomaticProjectFiles(workspace);
  // The end of the pattern proves that `dist` is the only folder named, although the caches are
  // ignored as well.
  expect(warnings).toEqual([
    expect.stringContaining('Sensitive project files'),
    expect.stringMatching(/and Git ignores them: dist$/),
  ]);
  const status = await runGit(['status', '--porcelain', '-uall'], folder);
  expect(status.split('\n').map((line) => line.trim())).toEqual([
    '?? src/b.js',
    '?? vendor/new.js',
  ]);
});

it('prepareAutomaticProjectFiles removes the folder “secrets” from git, but not source code in a folder named “tokens”', async () => {
  // Nothing is committed here, so `findSensitive` can't spare a file for being in HEAD.
  // `colors.ts` stays only if its path isn't judged sensitive at all.
  await write(folder, { 'src/tokens/colors.ts': '1', 'secrets/app.txt': 's' });
  await runGit(['add', '-A'], folder);
  await prepareAutomaticProjectFiles(workspace);
  expect(await runGit(['ls-files'], folder)).toBe('.gitignore\nsrc/tokens/colors.ts');
});
