import { readdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { flushFolder } from '../atomic-file';
import { readFileStatus } from '../file-status';
import { runProgram } from '../run-program';
import { findGitFolder, resolveCommonGitFolder } from './git-folder';
import {
  type GitSetting,
  getGitFsyncSettingsForFolder,
  readGitSettingsFromEnvironment,
} from './git-settings';

const CACHE_MS = 60_000;
const TIMEOUT_MS = 10_000;
/**
 * The tolerance for comparing file times with the current time, because the clock of file systems may be slightly
 * behind.
 */
const TOLERANCE_MS = 20;
const FLUSH_TIMEOUT_MS = 5000;

const settingsCache = new Map<string, { since: number; settings: Promise<GitSetting[]> }>();

async function findMissingSettings(folder: string, gitPath: string, env: NodeJS.ProcessEnv) {
  const list = ['config', '--name-only', '--get-regexp', '^core\\.fsync'];
  const run = { cwd: folder, env, timeoutMs: TIMEOUT_MS };
  const { code, stdout } = await runProgram(gitPath, list, run);
  // Returns no settings if git fails, because it is then unknown which ones the user has configured.
  if (code !== 0 && code !== 1) return [];
  const configuredKeys = stdout.toString().toLowerCase().split('\n');
  return getGitFsyncSettingsForFolder(folder).filter(
    ({ key }) => !configuredKeys.includes(key.toLowerCase()),
  );
}

/**
 * Returns the settings that make git wait until its files are written to the disk. Leaves out the settings that the
 * user has configured.
 */
export function getFsyncSettingsNotSetByUser(
  folder: string,
  gitPath: string,
  env: NodeJS.ProcessEnv = process.env,
): Promise<GitSetting[]> {
  const isAlreadySet = readGitSettingsFromEnvironment(env).some(({ key }) =>
    /^core\.fsync/i.test(key),
  );
  if (isAlreadySet) return Promise.resolve([]);
  const cacheKey = `${folder}\0${env.GIT_CONFIG_GLOBAL}`;
  const cached = settingsCache.get(cacheKey);
  if (cached && Date.now() - cached.since < CACHE_MS) return cached.settings;
  const settings = findMissingSettings(folder, gitPath, env);
  settingsCache.set(cacheKey, { since: Date.now(), settings });
  return settings;
}

/**
 * Waits until all branches that git has moved since the given time are on the disk. Git itself waits only for the new
 * commits. Without this function, a branch could point to its previous commit again after a power cut, and the new
 * commits would be lost.
 */
export async function flushChangedBranchesToDisk(
  gitFolder: string,
  changedSinceMs: number,
): Promise<void> {
  const commonGitFolder = await resolveCommonGitFolder(gitFolder);
  const refsFolder = join(commonGitFolder, 'refs');
  const refsEntries = await readdir(refsFolder, { recursive: true, withFileTypes: true });
  const branchFolders = refsEntries
    .filter((entry) => entry.isDirectory())
    .map((entry) => join(entry.parentPath, entry.name));
  // Flushes `HEAD` and `config`, because the repository can't be used without them. Also flushes the index, because the
  // repair after a power cut needs it to find damaged files.
  const files = ['HEAD', 'config', 'index'].map((name) => join(gitFolder, name));
  const paths = new Set([...files, gitFolder, commonGitFolder, refsFolder, ...branchFolders]);

  const flushIfChanged = async (path: string) => {
    const status = await readFileStatus(path);
    const changedAtMs = status?.mtimeMs ?? 0;
    if (changedAtMs >= changedSinceMs - TOLERANCE_MS) await flushFolder(path);
  };
  await Promise.all([...paths].map(flushIfChanged));
}

/**
 * Waits until the changes that a git command has made to branches are written to the disk. Never throws, because the
 * command itself has succeeded.
 */
export async function flushBranchesToDiskAfterGitCommand(
  folder: string,
  commandStartedAtMs: number,
  gitArguments: readonly string[] = [],
): Promise<void> {
  // Matches the option both in the form "--git-dir=FOLDER" and as two separate arguments.
  const namedGitFolder = /(?:^|\0)--git-dir[=\0]([^\0]+)/.exec(gitArguments.join('\0'))?.[1];
  try {
    const gitFolder = namedGitFolder ? resolve(folder, namedGitFolder) : findGitFolder(folder);
    if (gitFolder) await flushChangedBranchesToDisk(gitFolder, commandStartedAtMs);
  } catch (error) {
    console.warn(
      `Failed to write Git's latest changes in ${folder} to disk. They could be lost if the power fails:`,
      error,
    );
  }
}

/**
 * Waits until the files that connect a new worktree to its repository are on the disk. Git doesn't wait for them, and
 * the worktree is useless without them.
 */
export async function flushNewWorktreeMetadataToDisk(worktree: string): Promise<void> {
  const gitFolder = findGitFolder(worktree);
  if (!gitFolder) return;
  const links = ['HEAD', 'commondir', 'gitdir'].map((name) => join(gitFolder, name));
  await Promise.all([join(worktree, '.git'), ...links].map(flushFolder));
}

/**
 * Waits until all files of a new folder, such as a checkout, are on the disk. Git doesn't wait for them, so they could
 * be empty after a power cut.
 */
export async function flushNewFolderToDisk(folder: string): Promise<void> {
  if (process.platform !== 'linux') return;
  // Stops waiting after the time limit, but doesn't end `sync`, which can't be killed while it waits for the disk.
  const timeout = new AbortController();
  await Promise.race([
    runProgram('sync', ['-f', folder]),
    sleep(FLUSH_TIMEOUT_MS, undefined, { signal: timeout.signal }).catch(() => {}),
  ]);
  timeout.abort();
}
