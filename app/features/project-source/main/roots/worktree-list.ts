import { readFile, realpath, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { isNotFoundError } from '../../../../../base/node/file-status';
import {
  GitUnanswered,
  getProjectFolderOfWorktree,
  getWorktreesFolder,
  isChatWorktree,
  parseLinkedGitFolder,
  resolveCommonGitFolder,
  runGitCommand,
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

/** Returns the error to throw if git couldn't list worktrees: a special one if the folder doesn't exist. */
async function describeFailure(folder: string, failure: Error): Promise<Error> {
  try {
    const status = await stat(folder);
    return status.isDirectory() ? failure : new ProjectFolderMissingError(folder, failure);
  } catch (error) {
    return isNotFoundError(error) ? new ProjectFolderMissingError(folder, error) : (error as Error);
  }
}

/** Lists the paths of a repository's worktrees, starting with the main one. Empty for a folder without a repository. */
export async function listGitWorktrees(folder: string): Promise<string[]> {
  const result = await runGitCommand(['worktree', 'list', '--porcelain'], folder, {
    maxBuffer: MAX_OUTPUT_BYTES,
    includeErrorMessage: true,
  });
  if (result.code === 128 && result.stderr.startsWith('fatal: not a git repository')) return [];
  if (result.code !== 0) {
    const message = result.stderr.trim() || result.errorMessage;
    const failure = result.spawnError ? new GitUnanswered(message) : new Error(message);
    throw await describeFailure(folder, failure);
  }
  return result.stdout
    .split('\n')
    .filter((line) => line.startsWith(PREFIX))
    .map((line) => line.slice(PREFIX.length).trim())
    .filter(Boolean);
}

/**
 * Returns the git folder that all worktrees of a repository share, or null if the checkout's `.git` doesn't refer to
 * such a folder.
 */
async function commonGitFolder(checkout: string): Promise<string | null> {
  try {
    const entry = join(checkout, '.git');
    const isLink = (await stat(entry)).isFile();
    const gitFolder = isLink
      ? parseLinkedGitFolder(checkout, await readFile(entry, 'utf8'))
      : entry;
    if (!gitFolder) return null;
    return await realpath(await resolveCommonGitFolder(gitFolder));
  } catch {
    return null;
  }
}

/**
 * Returns those of the listed worktrees that really belong to the project's repository. The list comes from files in
 * `.git`, which could be forged by anyone who has prepared the folder. Therefore, the list is ignored unless it
 * contains the project itself, and a listed checkout only counts if its own `.git` leads to the same repository.
 */
export async function filterWorktreesOfProject(
  projectPath: string,
  listedPaths: readonly string[],
): Promise<string[]> {
  const project = await realpath(projectPath).catch(() => null);
  const gitFolder = project && (await commonGitFolder(project));
  if (!project || !gitFolder) return [];
  const realPaths = await Promise.all(listedPaths.map((path) => realpath(path).catch(() => null)));
  let worktrees = realPaths.filter((path) => path !== null);

  // Don't take the project folder from `git worktree list`: if the git folder is elsewhere, git lists that folder
  // instead.
  const projectFolder = isChatWorktree(project) ? getProjectFolderOfWorktree(project) : project;
  const hasSeparateGitFolder = worktrees[0] === gitFolder && !worktrees.includes(projectFolder);
  if (hasSeparateGitFolder) {
    const worktreesFolder = getWorktreesFolder(projectFolder);
    const chatWorktrees = worktrees.filter((path) => dirname(path) === worktreesFolder);
    worktrees = [projectFolder, ...chatWorktrees];
  }

  if (!worktrees.includes(project)) return [];
  const gitFolders = await Promise.all(worktrees.map(commonGitFolder));
  return worktrees.filter((_path, index) => gitFolders[index] === gitFolder);
}
