import { lstat, mkdir, readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { installStarterFoundation } from './install-starter-foundation';
import type { StarterFoundation } from './starter-foundation';
import { runGitForStarterProject } from './starter-git';
import { STARTER_PROFILES } from './starter-profiles';
import type { MaterializeStarter } from './starter-source';

/** An empty folder that is used in place of git's template and hooks, so that git adds no files and runs no hooks. */
const EMPTY_TEMPLATE = '.vostrel-empty-template';

/** Fails if a folder contains anything except folders and regular files. */
export async function rejectSymlinks(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (entry.isSymbolicLink()) throw new Error('The selected starter contains a symbolic link.');
    if (entry.isDirectory()) await rejectSymlinks(join(folder, entry.name));
    else if (!entry.isFile()) throw new Error('The selected starter contains an unsupported file.');
  }
}

/** Downloads a single commit, and keeps only its files, without the repository. */
async function download(address: string, revision: string, folder: string): Promise<void> {
  const template = join(folder, EMPTY_TEMPLATE);
  await mkdir(template);
  const git = (...args: string[]) =>
    runGitForStarterProject(['-c', `core.hooksPath=${template}`, ...args], folder);
  await git('init', '--quiet', `--template=${template}`);
  await git('remote', 'add', 'origin', address);
  await git('fetch', '--quiet', '--no-tags', '--depth=1', 'origin', revision);
  const fetchedCommit = await git('rev-parse', 'FETCH_HEAD^{commit}');
  if (fetchedCommit !== revision) {
    throw new Error('The starter repository returned an unexpected commit.');
  }
  await git('checkout', '--quiet', '--detach', revision);
  const checkedOutCommit = await git('rev-parse', 'HEAD^{commit}');
  if (checkedOutCommit !== revision) {
    throw new Error('The starter checkout does not match its pinned commit.');
  }
  await rejectSymlinks(folder);
  const gitFolder = join(folder, '.git');
  const gitFolderStatus = await lstat(gitFolder);
  if (!gitFolderStatus.isDirectory()) {
    throw new Error('The starter checkout has invalid Git metadata.');
  }
  await rm(gitFolder, { recursive: true });
  await rm(template, { recursive: true });
}

/** Creates the function that downloads starters. `cloneBase` is the address or the folder of their repositories. */
export const createStarterSource =
  (
    cloneBase: string,
    readFoundation: () => Promise<StarterFoundation> = async () =>
      (await import('./starter-foundation')).STARTER_FOUNDATION,
  ): MaterializeStarter =>
  async (starter, folder) => {
    const existingNames = await readdir(folder);
    if (existingNames.length > 0) {
      throw new Error('Starter staging directory must be empty.');
    }
    const foundation = await readFoundation();
    const address = `${cloneBase}/${STARTER_PROFILES[starter].repository}.git`;
    await download(address, foundation.revisions[starter], folder);
    await installStarterFoundation(folder, starter, foundation);
  };
