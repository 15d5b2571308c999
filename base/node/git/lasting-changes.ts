import { readdir } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import { flushFolder } from '../atomic-file';
import { runProgram } from '../run-program';
import { statusOf } from '../status-of';
import { commonFolderOf, gitFolderOf } from './git-folder';
import { type GitSetting, settingsIn, writesToDisk } from './git-settings';

const KEPT_MS = 60_000;
const TIMEOUT_MS = 10_000;
/** A file's time comes from a clock that is a little behind. */
const BLUR_MS = 20;
/** Another program may write for minutes what would have to be waited for as well. */
const FLUSH_TIMEOUT_MS = 5000;

const asked = new Map<string, { since: number; settings: Promise<GitSetting[]> }>();

async function readSettings(folder: string, gitPath: string, env: NodeJS.ProcessEnv) {
  const list = ['config', '--name-only', '--get-regexp', '^core\\.fsync'];
  const run = { cwd: folder, env, timeoutMs: TIMEOUT_MS };
  const { code, stdout } = await runProgram(gitPath, list, run);
  // Otherwise nobody knows what the user has settled.
  if (code !== 0 && code !== 1) return [];
  const own = stdout.toString().toLowerCase().split('\n');
  return writesToDisk(folder).filter(({ key }) => !own.includes(key.toLowerCase()));
}

/** How git writes in a folder, where its user has not settled that himself. */
export function settingsForDisk(
  folder: string,
  gitPath: string,
  env: NodeJS.ProcessEnv = process.env,
): Promise<GitSetting[]> {
  if (settingsIn(env).some(({ key }) => /^core\.fsync/i.test(key))) return Promise.resolve([]);
  const place = `${folder}\0${env.GIT_CONFIG_GLOBAL}`;
  const known = asked.get(place);
  if (known && Date.now() - known.since < KEPT_MS) return known.settings;
  const settings = readSettings(folder, gitPath, env);
  asked.set(place, { since: Date.now(), settings });
  return settings;
}

/**
 * Git waits for the disk with what it writes, but not with the branches that it then moves: after a power cut they
 * could be where they were, and what was said to be committed on none. This waits for those that have moved.
 */
export async function flushBranches(gitFolder: string, since: number): Promise<void> {
  const common = await commonFolderOf(gitFolder);
  const refs = join(common, 'refs');
  const below = await readdir(refs, { recursive: true, withFileTypes: true });
  const folders = below
    .filter((entry) => entry.isDirectory())
    .map((entry) => join(entry.parentPath, entry.name));
  // Without the first ones nothing else there counts. The index tells which files a power cut has emptied.
  const files = ['HEAD', 'config', 'index'].map((name) => join(gitFolder, name));
  const flush = async (path: string) => {
    const { mtimeMs } = (await statusOf(path)) ?? { mtimeMs: 0 };
    if (mtimeMs >= since - BLUR_MS) await flushFolder(path);
  };
  await Promise.all([...new Set([...files, gitFolder, common, refs, ...folders])].map(flush));
}

/** The same after a git that has run in a folder. It never fails: git has done what it was to do. */
export async function flushAfterGit(
  folder: string,
  since: number,
  args: readonly string[] = [],
): Promise<void> {
  const [, named] = /(?:^|\0)--git-dir[=\0]([^\0]+)/.exec(args.join('\0')) ?? [];
  try {
    const gitFolder = named ? resolve(folder, named) : gitFolderOf(folder);
    if (gitFolder) await flushBranches(gitFolder, since);
  } catch (error) {
    console.warn(`What git has changed in ${folder} may not be on the disk yet:`, error);
  }
}

/** A new worktree is none without its links, which git leaves to the system. */
export async function flushLinks(worktree: string): Promise<void> {
  const gitFolder = gitFolderOf(worktree);
  if (!gitFolder) return;
  const links = ['HEAD', 'commondir', 'gitdir'].map((name) => join(gitFolder, name));
  await Promise.all([join(worktree, '.git'), ...links].map(flushFolder));
}

/**
 * Waits until all of a new folder is on the disk, such as a checkout: git leaves its files to the system, and after
 * a power cut they would be empty. Elsewhere than on Linux, systems see to that themselves, or can't be asked.
 */
export async function flushFiles(folder: string): Promise<void> {
  if (process.platform !== 'linux') return;
  // While it waits for the disk, nothing can end it.
  const over = new AbortController();
  await Promise.race([
    runProgram('sync', ['-f', folder]),
    sleep(FLUSH_TIMEOUT_MS, undefined, { signal: over.signal }).catch(() => {}),
  ]);
  over.abort();
}
