import { mkdir, mkdtemp, readdir, readFile, realpath, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { runGit } from '../../../../base/node/git/patient-git-fixture';
import { removeFolder } from '../../../../base/node/remove-folder-fixture';

/** A folder that is gone after the test. */
export async function makeFolder(onEnd: (end: () => Promise<void>) => void): Promise<string> {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'project-')));
  onEnd(() => removeFolder(folder));
  return folder;
}

/**
 * Git starts many processes for a repository. Those of a file of tests that begin in an empty folder are
 * copies of the first one; in any other the files that are there become part of the commit.
 */
export function copyOfFirst(
  make: (folder: string) => Promise<void>,
): (folder: string) => Promise<void> {
  let first: Promise<[path: string, content: Buffer | null][]> | undefined;
  return async (folder) => {
    if ((await readdir(folder)).length > 0) return make(folder);
    if (!first) {
      first = make(folder).then(() => readTree(folder));
      await first;
      return;
    }
    for (const [path, content] of await first) {
      if (content) await writeFile(join(folder, path), content);
      else await mkdir(join(folder, path));
    }
    // It has noted the times of the first one's files.
    await runGit(['update-index', '-q', '--refresh'], folder);
  };
}

/** Folders have no content, and come before what is in them. */
async function readTree(folder: string): Promise<[path: string, content: Buffer | null][]> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const paths = entries
    .filter(({ name }) => !name.endsWith('.sample'))
    .map((entry) => ({ path: join(entry.parentPath, entry.name), isFile: entry.isFile() }))
    .sort((one, other) => one.path.length - other.path.length);
  return Promise.all(
    paths.map(async ({ path, isFile }) => [
      relative(folder, path),
      isFile ? await readFile(path) : null,
    ]),
  );
}

export const makeRepository = copyOfFirst(async (folder) => {
  await runGit(['init', '-qb', 'main'], folder);
  await commitFile(folder, 'readme.md', 'A project');
});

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
