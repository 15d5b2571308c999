/*
 * Builds a repository with another one as its submodule, each with its own ignore rule, and checks
 * which paths isIgnoredByGit reports. It ends with a folder outside any repository and with a git
 * that can't be started.
 */
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { removeFolderWithRetries } from '../remove-folder-fixture';
import { isIgnoredByGit } from './ignored-by-git';
import { runGit } from './run-git-fixture';

it('isIgnoredByGit applies the .gitignore file of the submodule that contains the file', async () => {
  const home = await mkdtemp(join(tmpdir(), 'ignored-'));
  onTestFinished(() => removeFolderWithRetries(home));
  const [shop, library] = [join(home, 'shop'), join(home, 'library')];
  // Git by default refuses to clone a submodule from a local path.
  const own = ['-c', 'user.name=A', '-c', 'user.email=a@b', '-c', 'protocol.file.allow=always'];
  // The library comes first because the shop can only add it once it has a commit.
  for (const folder of [library, shop]) {
    await mkdir(folder);
    const git = (...args: string[]) => runGit([...own, ...args], folder);
    await git('init', '-q');
    await writeFile(join(folder, '.gitignore'), folder === shop ? '*.local\n' : '*.key\n');
    await writeFile(join(folder, 'kept.local'), '');
    // Adds kept.local despite the shop's rule. Git doesn't count a tracked file as ignored.
    await git('add', '--force', '.');
    if (folder === shop) await git('submodule', 'add', '-q', library, 'library');
    await git('commit', '-qm', 'Begin');
  }
  for (const [path, isIgnored] of [
    ['notes.txt', false],
    ['notes.local', true],
    ['kept.local', false],
    ['library/notes.local', false],
    ['library/a.key', true],
  ] as const) {
    expect(await isIgnoredByGit(shop, path), path).toBe(isIgnored);
  }
  expect(await isIgnoredByGit(home, 'notes.local')).toBe(false);
  expect(await isIgnoredByGit(shop, 'notes.txt', join(home, 'no-git'))).toBe(true);
});
