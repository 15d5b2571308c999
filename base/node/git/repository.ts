import { existsSync, lstatSync, readFileSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { FOLDER_GONE } from '../../common/folder-gone';
import { isSameFolder } from '../canonical-path';
import { isFolder } from '../is-folder';
import { statusAtOnce } from '../status-of';
import { isMadeForConversation, projectBeside } from './chat-worktree';
import { resolvedGitPath } from './git-environment';
import { gitFolderOf, hasGitEntry, linkedGitFolder } from './git-folder';
import { trimAnswer } from './git-lists';
import { type CommandResult, runGitCommand } from './run-command';

/**
 * Why nobody can work in a checkout any more; null where that is not so. A worktree loses its repository
 * when the project's folder is deleted, and does not get it back with a new one in its place. It is lost,
 * too, where a program that still ran there has made its deleted folder anew.
 */
export function lossOfCheckout(folder: string, isWorktree = false): string | null {
  if (!isFolder(folder)) return `Directory does not exist: ${folder}`;
  const isOfChat = isMadeForConversation(folder);
  const wayOn = isOfChat ? '. The chat gets a new worktree with its next change.' : '';
  const loss =
    isOfChat && !isFolder(projectBeside(folder))
      ? FOLDER_GONE
      : `The repository of this worktree does not exist: ${folder}${wayOn}`;
  const entry = join(folder, '.git');
  const found = lstatSync(entry, { throwIfNoEntry: false });
  if (!found) return isWorktree || isOfChat ? loss : null;
  if (!found.isFile()) return null;
  const link = readFileSync(entry, 'utf8');
  const gitFolder = linkedGitFolder(folder, link);
  // A worktree that was being made as the power went has empty files there.
  const isEmpty = !link || (gitFolder && statusAtOnce(join(gitFolder, 'HEAD'))?.size === 0n);
  return isEmpty || (gitFolder && !existsSync(gitFolder)) ? loss : null;
}

const wordsOf = ({ stderr, spawnError, errorMessage }: CommandResult, otherwise: string) =>
  stderr.trim() || (spawnError && errorMessage) || otherwise;

const FIRST_LOOK = { includeErrorMessage: true };

/** False for a plain folder; fails when its repository cannot be used. */
export async function hasImportableGitRepository(folder: string): Promise<boolean> {
  if (!hasGitEntry(folder)) return false;
  const ask = ['rev-parse', '--show-toplevel'];
  const result = await runGitCommand(ask, folder, FIRST_LOOK);
  const topLevel = trimAnswer(ask, result.stdout);
  if (result.code !== 0 || !topLevel || !isSameFolder(topLevel, folder)) {
    throw new Error(wordsOf(result, 'The selected folder is not a usable Git workspace.'));
  }
  return true;
}

type GitRunner = (args: readonly string[], folder: string) => Promise<CommandResult>;

/** Older versions of git can't name the first branch while they make the repository. */
async function initializeOnMain(
  git: (...args: string[]) => Promise<CommandResult>,
  isOldGit: (refusal: CommandResult) => boolean = () => true,
): Promise<CommandResult> {
  const named = await git('init', '-b', 'main');
  if (named.code === 0 || !isOldGit(named)) return named;
  const plain = await git('init');
  return plain.code === 0 ? git('symbolic-ref', 'HEAD', 'refs/heads/main') : plain;
}

/** The answer's code says whether there is a repository now. */
export async function initializeGitRepository(
  folder: string,
  run: GitRunner = runGitCommand,
): Promise<CommandResult> {
  if (hasGitEntry(folder)) return { code: 0, stdout: '', stderr: '' };
  return initializeOnMain((...args) => run(args, folder));
}

/** True when it has just made one; a folder inside another repository's checkout is left alone. */
export async function ensureProjectGitRepository(
  folder: string,
  gitPath = resolvedGitPath,
): Promise<boolean> {
  const git = (...args: string[]) => runGitCommand(args, folder, { ...FIRST_LOOK, gitPath });
  const check = await git('rev-parse', '--is-inside-work-tree');
  if (check.code === 0 && check.stdout.trim() === 'true') return false;
  if (check.code === 0 || hasGitEntry(folder) || !check.stderr.includes('not a git repository')) {
    throw new Error(wordsOf(check, 'The project is not a usable Git workspace.'));
  }
  const last = await initializeOnMain(git, ({ stderr }) =>
    /unknown (?:switch|option).*b/s.test(stderr),
  );
  if (last.code !== 0) throw new Error(wordsOf(last, 'Could not initialize Git for this project.'));
  return true;
}

const TRACES_OF_OPERATIONS = {
  'rebase-merge': 'rebase',
  'rebase-apply': 'rebase',
  MERGE_HEAD: 'merge',
  CHERRY_PICK_HEAD: 'cherry-pick',
  REVERT_HEAD: 'revert',
  sequencer: 'cherry-pick',
} as const;

const tracesIn = (gitFolder: string) =>
  Object.entries(TRACES_OF_OPERATIONS).filter(([name]) => existsSync(join(gitFolder, name)));

/** What waits for its end in a checkout. */
export function findOpenOperation(checkout: string) {
  const gitFolder = gitFolderOf(checkout);
  const [[, operation = null] = []] = gitFolder ? tracesIn(gitFolder) : [];
  const isBisecting = !operation && gitFolder && existsSync(join(gitFolder, 'BISECT_LOG'));
  return isBisecting ? 'bisect' : operation;
}

/** Fails with the caller's message while a merge, a rebase or the like waits for its end. */
export async function assertNoGitOperationInProgress(
  cwd: string,
  message: string,
  gitPath = resolvedGitPath,
): Promise<void> {
  const result = await runGitCommand(['rev-parse', '--git-dir'], cwd, { gitPath });
  if (result.code !== 0) {
    throw new Error(wordsOf(result, 'Could not read Git workspace metadata.'));
  }
  const gitFolder = resolve(cwd, result.stdout.trim());
  if (tracesIn(gitFolder).length > 0) throw new Error(message);
}
