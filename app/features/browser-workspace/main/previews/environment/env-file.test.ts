/*
 * Exercises the checks on environment files against real files, links and git repositories in a
 * temporary folder. The tests go from resolving a path, through the git check, to reading a
 * snapshot and replacing the file it came from. Errors are mostly compared by their `code`, which
 * `codeOf` extracts; a promise that resolves counts as "fine".
 */
import {
  chmodSync,
  linkSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { runGit } from '../../../../../../base/node/git/run-git-fixture';
import {
  assertIgnoredAndUntracked,
  readEnvFileSnapshotSecure,
  resolveSecureEnvPath,
  writeEnvFileSecure,
} from './env-file';

let folder: string;
let root: string;
beforeEach(() => {
  // Resolves links in the temporary folder's own path, because the results are compared with real
  // paths.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'env-file-')));
  root = join(folder, 'project');
  mkdirSync(join(root, 'web'), { recursive: true });
});
afterEach(() => rmSync(folder, { recursive: true }));

const codeOf = (promise: Promise<unknown>) =>
  promise.then(
    () => 'fine',
    ({ code }) => code,
  );

it('resolveSecureEnvPath accepts only environment files in the project, and no links', async () => {
  mkdirSync(join(folder, 'other'));
  symlinkSync(join(folder, 'other'), join(root, 'away'));
  symlinkSync(join(root, 'web'), join(root, 'site'));
  // The link's target doesn't exist yet. The link must be refused all the same.
  symlinkSync(join(root, 'web', '.env'), join(root, '.env.local'));
  // A linked folder is allowed if it leads to a place inside the project.
  expect(await resolveSecureEnvPath(root, 'site/.env')).toBe(join(root, 'web', '.env'));
  const refused = {
    'away/.env': 'env_path_escape',
    '../.env': 'env_path_escape',
    '.env.local': 'env_file_symlink',
    '.envrc': 'bad_env_filename',
    '.env.': 'bad_env_filename',
    'gone/.env': 'ENOENT',
  };
  for (const [path, code] of Object.entries(refused)) {
    expect([path, await codeOf(resolveSecureEnvPath(root, path))]).toEqual([path, code]);
  }
  expect(await codeOf(resolveSecureEnvPath(null, '.env'))).toBe('missing_project_root');
});

it('assertIgnoredAndUntracked checks the innermost git repository that contains the file', async () => {
  const env = join(root, 'web', '.env');
  expect(await codeOf(assertIgnoredAndUntracked(env))).toBe('fine');
  await runGit(['init', '-q'], root);
  expect(await codeOf(assertIgnoredAndUntracked(env))).toBe('env_file_not_ignored');
  writeFileSync(join(root, '.gitignore'), 'web\n.env\n');
  expect(await codeOf(assertIgnoredAndUntracked(env))).toBe('fine');

  // The outer `.gitignore` has no effect in this nested repository, so `git add` accepts the file.
  await runGit(['init', '-q'], join(root, 'web'));
  writeFileSync(env, 'A=1');
  await runGit(['add', '.env'], join(root, 'web'));
  expect(await codeOf(assertIgnoredAndUntracked(env))).toBe('env_file_tracked');
});

describe('writeEnvFileSecure', () => {
  const write = (text: string, expected: Awaited<ReturnType<typeof read>> | null) =>
    writeEnvFileSecure(root, join(root, '.env'), text, expected);
  const read = () => readEnvFileSnapshotSecure(root, '.env');
  const content = () => readFileSync(join(root, '.env'), 'utf8');

  it('replaces the file that was read, and makes the new file accessible only to the user', async () => {
    expect(await codeOf(read())).toBe('ENOENT');
    await write('A=1', null);
    // Widens the permissions, to show that the replacement doesn't inherit them.
    chmodSync(join(root, '.env'), 0o644);
    const snapshot = await read();
    expect(snapshot.content).toBe('A=1');
    await write('A=2', snapshot);
    expect([content(), statSync(join(root, '.env')).mode & 0o777]).toEqual(['A=2', 0o600]);
  });

  it('refuses to overwrite changes made since the file was read', async () => {
    writeFileSync(join(root, '.env'), 'A=1');
    const snapshot = await read();
    await expect(write('B=1', null)).rejects.toThrow('Env target appeared before replacement.');
    // The text grows from 3 to 4 bytes, so the sizes differ even if the timestamps are equal.
    writeFileSync(join(root, '.env'), 'A=20');
    await expect(write('B=1', snapshot)).rejects.toThrow('Env target changed before replacement.');
    // A second hard link raises `nlink` to 2, which is refused even with a fresh snapshot.
    linkSync(join(root, '.env'), join(folder, 'second'));
    expect(await codeOf(write('B=1', await read()))).toBe('env_file_changed');
    // This is one byte above the limit of 262,144.
    expect(await codeOf(write('x'.repeat(262_145), await read()))).toBe('env_file_too_large');
    // The refused writes left neither new content nor temporary files.
    expect([content(), readdirSync(root)]).toEqual(['A=20', ['.env', 'web']]);
  });
});
