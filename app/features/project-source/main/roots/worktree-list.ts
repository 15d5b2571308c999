import { readFile, realpath, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isNotFoundError } from '../../../../../base/node/file-status';
import {
  commonGitFolderOf,
  GitUnanswered,
  isChatWorktree,
  parseLinkedGitFolder,
  projectOfWorktree,
  runGitCommand,
  worktreeContainer,
} from '../../../../../base/node/git';

const MAX_OUTPUT_BYTES = 4 * 1024 * 1024;
const PREFIX = 'worktree ';

export class ProjectFolderMissingError extends Error {
  override readonly name = 'ProjectFolderMissingError';

  constructor(
    readonly projectPath: string,
    cause: unknown,
  ) {
    super(`Project folder is no longer available: ${projectPath}`, { cause });
  }
}

/** Tells a folder that is gone from one that git could not read. */
async function classify(folder: string, failure: Error): Promise<Error> {
  try {
    return (await stat(folder)).isDirectory()
      ? failure
      : new ProjectFolderMissingError(folder, failure);
  } catch (error) {
    return isNotFoundError(error) ? new ProjectFolderMissingError(folder, error) : (error as Error);
  }
}

/** As git lists them, the main one first; none for a folder without a repository. */
export async function listGitWorktrees(folder: string): Promise<string[]> {
  const result = await runGitCommand(['worktree', 'list', '--porcelain'], folder, {
    maxBuffer: MAX_OUTPUT_BYTES,
    includeErrorMessage: true,
  });
  if (result.code === 128 && result.stderr.startsWith('fatal: not a git repository')) return [];
  if (result.code !== 0) {
    const Failure = result.spawnError ? GitUnanswered : Error;
    throw await classify(folder, new Failure(result.stderr.trim() || result.errorMessage));
  }
  return result.stdout
    .split('\n')
    .filter((line) => line.startsWith(PREFIX))
    .map((line) => line.slice(PREFIX.length).trim())
    .filter(Boolean);
}

/** The folder that all worktrees of a repository share, by what the checkout itself says. */
async function commonGitFolder(checkout: string): Promise<string | null> {
  try {
    const entry = join(checkout, '.git');
    const isLink = (await stat(entry)).isFile();
    const gitFolder = isLink
      ? parseLinkedGitFolder(checkout, await readFile(entry, 'utf8'))
      : entry;
    if (!gitFolder) return null;
    return await realpath(await commonGitFolderOf(gitFolder));
  } catch {
    return null;
  }
}

/**
 * The list of worktrees comes from files in `.git`, which anybody who prepared the folder may have
 * written. It counts only when it names the folder itself, and then for those checkouts whose own
 * `.git` leads back to the same repository.
 */
export async function worktreesOfRepository(
  projectPath: string,
  listed: readonly string[],
): Promise<string[]> {
  const project = await realpath(projectPath).catch(() => null);
  const common = project && (await commonGitFolder(project));
  const found = await Promise.all(listed.map((path) => realpath(path).catch(() => null)));
  const paths = found.filter((path) => path !== null);
  if (!project || !common) return [];
  const primary = isChatWorktree(project) ? projectOfWorktree(project) : project;
  const isBeside = (path: string) => dirname(path) === worktreeContainer(primary);
  // Of a history that lies elsewhere, git names the folder, and not that of the project.
  const isElsewhere = paths[0] === common && !paths.includes(primary);
  const own = isElsewhere ? [primary, ...paths.filter(isBeside)] : paths;
  if (!own.includes(project)) return [];
  const belongs = await Promise.all(
    own.map(async (path) => (await commonGitFolder(path)) === common),
  );
  return own.filter((_path, place) => belongs[place]);
}
