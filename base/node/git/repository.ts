import { existsSync, lstatSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { FOLDER_GONE } from '../../common/missing-folder-message';
import { isSameFolder } from '../canonical-path';
import { readFileStatusSync } from '../file-status';
import { isFolder } from '../is-folder';
import { getProjectFolderOfWorktree, isChatWorktree } from './chat-worktree';
import { resolvedGitPath } from './git-environment';
import { findGitFolder, hasGitEntry, parseLinkedGitFolder } from './git-folder';
import { trimGitOutputButNotPaths } from './parse-git-output';
import { type CommandResult, runGitCommand } from './run-command';

function describeLostWorktree(folder: string): string {
  const isOfChat = isChatWorktree(folder);
  if (isOfChat && !isFolder(getProjectFolderOfWorktree(folder))) return FOLDER_GONE;
  const advice = isOfChat
    ? '. Vostrel creates a new worktree when the agent next changes a file.'
    : '';
  return `The repository of this worktree does not exist: ${folder}${advice}`;
}

/** Returns why a checkout can't be used anymore, or null if it can. */
export function findReasonCheckoutIsUnusable(folder: string, isWorktree = false): string | null {
  if (!isFolder(folder)) return `Directory does not exist: ${folder}`;
  const gitEntry = join(folder, '.git');
  const status = lstatSync(gitEntry, { throwIfNoEntry: false });
  if (!status) return isWorktree || isChatWorktree(folder) ? describeLostWorktree(folder) : null;
  if (!status.isFile()) return null;

  // The `.git` file or `HEAD` may be empty if the power failed soon after the worktree was created. Such a worktree
  // can't be used.
  const link = readFileSync(gitEntry, 'utf8');
  if (!link) return describeLostWorktree(folder);
  const gitFolder = parseLinkedGitFolder(folder, link);
  if (!gitFolder) return null;
  const isHeadEmpty = readFileStatusSync(join(gitFolder, 'HEAD'))?.size === 0n;
  return isHeadEmpty || !existsSync(gitFolder) ? describeLostWorktree(folder) : null;
}

const messageFor = ({ stderr, spawnError, errorMessage }: CommandResult, otherwise: string) =>
  stderr.trim() || (spawnError && errorMessage) || otherwise;

const WITH_ERROR_MESSAGE = { includeErrorMessage: true };

/** Returns whether a folder has a repository of its own. Throws an error if that repository can't be used. */
export async function hasImportableGitRepository(folder: string): Promise<boolean> {
  if (!hasGitEntry(folder)) return false;
  const gitArguments = ['rev-parse', '--show-toplevel'];
  const result = await runGitCommand(gitArguments, folder, WITH_ERROR_MESSAGE);
  const topLevel = trimGitOutputButNotPaths(gitArguments, result.stdout);
  if (result.code !== 0 || !topLevel || !isSameFolder(topLevel, folder)) {
    throw new Error(messageFor(result, 'The selected folder is not a usable Git workspace.'));
  }
  return true;
}

type GitRunner = (args: readonly string[], folder: string) => Promise<CommandResult>;

/**
 * Creates a repository with the branch `main`. Older versions of git can't name the first branch when they create the
 * repository, so this function renames it afterwards.
 */
async function initializeOnMain(
  git: (...args: string[]) => Promise<CommandResult>,
  isOldGit: (refusal: CommandResult) => boolean = () => true,
): Promise<CommandResult> {
  const result = await git('init', '-b', 'main');
  if (result.code === 0 || !isOldGit(result)) return result;
  const plain = await git('init');
  return plain.code === 0 ? git('symbolic-ref', 'HEAD', 'refs/heads/main') : plain;
}

/** Creates a repository if the folder has none. The result's exit code is 0 if there is a repository now. */
export async function initializeGitRepository(
  folder: string,
  run: GitRunner = runGitCommand,
): Promise<CommandResult> {
  if (hasGitEntry(folder)) return { code: 0, stdout: '', stderr: '' };
  return initializeOnMain((...args) => run(args, folder));
}

/** Creates a repository, unless the folder already belongs to one. Returns whether a repository was created. */
export async function ensureProjectGitRepository(
  folder: string,
  gitPath = resolvedGitPath,
): Promise<boolean> {
  const git = (...args: string[]) =>
    runGitCommand(args, folder, { ...WITH_ERROR_MESSAGE, gitPath });
  const check = await git('rev-parse', '--is-inside-work-tree');
  if (check.code === 0 && check.stdout.trim() === 'true') return false;
  const isOutsideRepository = check.code !== 0 && check.stderr.includes('not a git repository');
  if (!isOutsideRepository || hasGitEntry(folder)) {
    throw new Error(messageFor(check, 'The project is not a usable Git workspace.'));
  }
  // Old versions of git don't know the option `-b`, which names the first branch.
  const isBranchOptionUnknown = ({ stderr }: CommandResult) =>
    /unknown (?:switch|option).*b/s.test(stderr);
  const result = await initializeOnMain(git, isBranchOptionUnknown);
  if (result.code !== 0)
    throw new Error(messageFor(result, 'Could not initialize Git for this project.'));
  return true;
}

const OPERATION_FILES = {
  'rebase-merge': 'rebase',
  'rebase-apply': 'rebase',
  MERGE_HEAD: 'merge',
  CHERRY_PICK_HEAD: 'cherry-pick',
  REVERT_HEAD: 'revert',
  sequencer: 'cherry-pick',
} as const;

const findOperationFiles = (gitFolder: string) =>
  Object.entries(OPERATION_FILES).filter(([name]) => existsSync(join(gitFolder, name)));

/** Returns the unfinished operation in a checkout, such as a merge, or null if there is none. */
export function getNameOfUnfinishedGitOperation(
  checkout: string,
): 'merge' | 'rebase' | 'cherry-pick' | 'revert' | 'bisect' | null {
  const gitFolder = findGitFolder(checkout);
  const [[, operation = null] = []] = gitFolder ? findOperationFiles(gitFolder) : [];
  const isBisecting = !operation && gitFolder && existsSync(join(gitFolder, 'BISECT_LOG'));
  return isBisecting ? 'bisect' : operation;
}

/** Throws an error with the given message if a merge, a rebase or a similar operation is unfinished. */
export async function assertNoGitOperationInProgress(
  cwd: string,
  message: string,
  gitPath = resolvedGitPath,
): Promise<void> {
  const result = await runGitCommand(['rev-parse', '--git-dir'], cwd, { gitPath });
  if (result.code !== 0) {
    throw new Error(messageFor(result, 'Could not read Git workspace metadata.'));
  }
  const gitFolder = resolve(cwd, result.stdout.trim());
  if (findOperationFiles(gitFolder).length > 0) throw new Error(message);
}
