import { mkdir, mkdtemp, readdir, readFile, realpath, utimes, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, relative } from 'node:path';
import { runGit } from '../../../../base/node/git/run-git-fixture';
import { removeFolderWithRetries } from '../../../../base/node/remove-folder-fixture';

/** Creates a folder that is removed after the test. */
export async function createTemporaryFolder(
  registerCleanup: (end: () => Promise<void>) => void,
): Promise<string> {
  const folder = await realpath(await mkdtemp(join(tmpdir(), 'project-')));
  registerCleanup(() => removeFolderWithRetries(folder));
  return folder;
}

/**
 * Returns a function that creates repositories quickly. In an empty folder, it copies the first repository that it has
 * created. In any other folder, it creates a new one, and commits the files that are there.
 */
export function createCachedRepositoryFactory(
  createRepository: (folder: string) => Promise<void>,
): (folder: string) => Promise<void> {
  let first: Promise<[path: string, content: Buffer | null][]> | undefined;
  return async (folder) => {
    if ((await readdir(folder)).length > 0) return createRepository(folder);
    if (!first) {
      first = createRepository(folder).then(() => readTree(folder));
      await first;
      return;
    }
    for (const [path, content] of await first) {
      if (content) await writeFile(join(folder, path), content);
      else await mkdir(join(folder, path));
    }
    // Updates the copied index, which still contains the times of the original files.
    await runGit(['update-index', '-q', '--refresh'], folder);
  };
}

/** Lists all files and folders, with a folder before its content. Folders have `null` as their content. */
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

export const makeRepository = createCachedRepositoryFactory(async (folder) => {
  await runGit(['init', '-qb', 'main'], folder);
  await commitFile(folder, 'readme.md', 'A project');
});

/** Sets the default author for commits. */
export async function setGitIdentity(folder: string): Promise<void> {
  await runGit(['config', 'user.name', 'Ada'], folder);
  await runGit(['config', 'user.email', 'ada@example.com'], folder);
}

export async function commitFile(folder: string, name: string, text: string): Promise<void> {
  await writeFile(join(folder, name), text);
  await runGit(['add', '.'], folder);
  await runGit(['-c', 'user.name=A', '-c', 'user.email=a@b', 'commit', '-qm', name], folder);
}

/** Makes git wait for some seconds before it can tell which files have changed. */
export async function slowDownGitStatus(folder: string, delaySeconds: number): Promise<void> {
  const [name = ''] = (await runGit(['ls-files'], folder)).split('\n');
  await writeFile(join(folder, '.git/info/attributes'), `/${name} filter=slow\n`);
  await runGit(['config', 'filter.slow.clean', `sleep ${delaySeconds}; cat`], folder);
  // Changes the file's time. Otherwise, git would assume that the file is unchanged, and wouldn't run the filter.
  await utimes(join(folder, name), 1, 1);
}
