import { copyFile, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { writeFileAtomically } from '../../../../../base/node/atomic-file';
import {
  findGitFolder,
  type GitRunOptions,
  resolveCommonGitFolder,
  resolvedGitPath,
  runGit,
  runGitAndSplitOutputAtNul,
  splitAtNul,
} from '../../../../../base/node/git';
import { listUncommittedFileVersions } from './commit-snapshot';
import { listSubmodules } from './nested-repositories';

/**
 * Matches a submodule with new or changed files in the output of `git status --porcelain=v2`. Captures the status
 * codes, the path, and a character that is "C" if the submodule has a different commit checked out, otherwise ".".
 */
const CHANGED_SUBMODULE = /^1 (?<codes>..) S(?<commit>.)(?:M.|.U) (?:\S+ ){5}(?<path>.+)$/s;

const getNotePath = (submodule: string): string =>
  join(findGitFolder(submodule) ?? join(submodule, '.git'), 'carried-files');

/**
 * Records which uncommitted changes were copied into a chat's submodule. They belong to the user, and the chat must not
 * commit them.
 */
export async function recordUserChangesInCopiedSubmodule(
  sourceSubmodule: string,
  copiedSubmodule: string,
): Promise<void> {
  const gitFolder = findGitFolder(sourceSubmodule) ?? sourceSubmodule;
  const commonGitFolder = await resolveCommonGitFolder(gitFolder);
  // Recognizes a submodule that belongs to another chat. Such a submodule is a linked worktree, so its git folder
  // differs from the repository's common git folder. Submodules outside of chats aren't linked worktrees.
  const isFromOtherChat = commonGitFolder !== gitFolder;
  if (isFromOtherChat) {
    await copyFile(getNotePath(sourceSubmodule), getNotePath(copiedSubmodule)).catch(() => {});
    return;
  }
  const versions = await listUncommittedFileVersions(copiedSubmodule);
  if (versions.length > 0)
    await writeFileAtomically(getNotePath(copiedSubmodule), JSON.stringify(versions), 0o600);
}

/** Returns whether all uncommitted changes in a chat's submodule were copied from the user's project folder. */
async function hasOnlyCopiedChanges(
  submodule: string,
  gitOptions: GitRunOptions,
): Promise<boolean> {
  const note = await readFile(getNotePath(submodule), 'utf8').catch(() => null);
  if (!note) return false;
  const copiedChanges = new Map<string, string>(JSON.parse(note));
  const uncommitted = await listUncommittedFileVersions(submodule);
  const areAllCarried = uncommitted.every(([name, version]) => copiedChanges.get(name) === version);
  if (!areAllCarried) return false;
  const nestedSubmodule = await findSubmoduleWithChatChanges(submodule, gitOptions);
  return nestedSubmodule === null;
}

/**
 * Returns whether a chat has uncommitted changes of its own in a submodule. Ignores the user's changes that were copied
 * into it.
 */
export async function hasUncommittedChangesMadeByChat(
  submodule: string,
  gitOptions: GitRunOptions = {},
): Promise<boolean> {
  const readStatus = ['--no-optional-locks', 'status', '--porcelain'];
  const hasChanges = (await runGit(readStatus, submodule, gitOptions)) !== '';
  return hasChanges && !(await hasOnlyCopiedChanges(submodule, gitOptions));
}

/** Lists the submodules that appear in a git status only because the user's changes were copied into them. */
export async function listSubmodulesWithOnlyUserChanges(
  root: string,
  gitStatus: string,
  gitOptions: GitRunOptions,
): Promise<string[]> {
  // In git's status, “S” marks a submodule. It is followed by “M” for changed files, and by “U” for new files.
  const mayHaveSubmodules = / S.(?:M.|.U) /.test(gitStatus);
  if (!mayHaveSubmodules) return [];
  const submodules: string[] = [];
  for (const record of splitAtNul(gitStatus)) {
    const { codes, commit, path = '' } = CHANGED_SUBMODULE.exec(record)?.groups ?? {};
    const hasSameCommit = codes === '.M' && commit === '.';
    if (!hasSameCommit) continue;
    const hasNoOwnChanges = await hasOnlyCopiedChanges(join(root, path), gitOptions);
    if (hasNoOwnChanges) submodules.push(path);
  }
  return submodules;
}

/** Returns the path of a submodule in which the chat has uncommitted changes, or null if there is none. */
async function findSubmoduleWithChatChanges(
  root: string,
  gitOptions: GitRunOptions,
): Promise<string | null> {
  const options = ['--porcelain=v2', '--no-renames', '--untracked-files=all', '-z'];
  const readStatus = ['--no-optional-locks', 'status', ...options];
  const submodules = await listSubmodules(root, gitOptions);
  for (const statusRecord of await runGitAndSplitOutputAtNul(readStatus, root, gitOptions)) {
    // A submodule that the user has added, but not committed, is untracked in a chat's worktree.
    const newSubmodule = submodules.find((path) => statusRecord === `? ${path}/`);
    const path = newSubmodule ?? CHANGED_SUBMODULE.exec(statusRecord)?.groups?.path;
    if (path && (await hasUncommittedChangesMadeByChat(join(root, path), gitOptions))) return path;
  }
  return null;
}

/** Fails if the chat has uncommitted changes in a submodule. A commit of the project can't include them. */
export async function assertNoUncommittedSubmoduleChanges(root: string, gitPath = resolvedGitPath) {
  const submodule = await findSubmoduleWithChatChanges(root, { gitPath });
  if (!submodule) return;
  throw new Error(
    `The submodule ${submodule} has uncommitted changes. Commit them in the submodule first.`,
  );
}
