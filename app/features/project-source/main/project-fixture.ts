import { mkdtemp, realpath, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { runGit } from '../../../../base/node/git/patient-git-fixture';
import { removeFolder } from '../../../../base/node/remove-folder-fixture';

/** A folder that is gone after the test. */
export async function makeFolder(onEnd: (end: () => Promise<void>) => void): Promise<string> {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'project-')));
  onEnd(() => removeFolder(folder));
  return folder;
}

export async function makeRepository(folder: string): Promise<void> {
  await runGit(['init', '-qb', 'main'], folder);
  await commitFile(folder, 'readme.md', 'A project');
}

/** Whose name the commits bear that are made without another one. */
export async function setGitIdentity(folder: string): Promise<void> {
  await runGit(['config', 'user.name', 'Ada'], folder);
  await runGit(['config', 'user.email', 'ada@example.com'], folder);
}

export async function commitFile(folder: string, name: string, text: string): Promise<void> {
  await writeFile(join(folder, name), text);
  await runGit(['add', '.'], folder);
  await runGit(['-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-qm', name], folder);
}

/** From now on git has to wait before it can say what has changed. */
export async function makeStatusSlow(folder: string, seconds: number): Promise<void> {
  const [name = ''] = (await runGit(['ls-files'], folder)).split('\n');
  await writeFile(join(folder, '.git/info/attributes'), `/${name} filter=slow\n`);
  await runGit(['config', 'filter.slow.clean', `sleep ${seconds}; cat`], folder);
  // Git reads again what has another time than it remembers.
  await utimes(join(folder, name), 1, 1);
}
