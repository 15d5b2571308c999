import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { findGitFolder } from './git-folder';
import { CREATES_COMMIT } from './parse-git-output';

/** Reads a reflog from its file, without running git. Returns the newest entry first, or nothing if there is no file. */
export async function readReflogFile(path: string) {
  const text = await readFile(path, 'utf8').catch(() => '');
  // The first entry of a new worktree has no message.
  const entries = text.matchAll(/^[0-9a-f]{40,64} ([0-9a-f]{40,64}) [^\t\n]*(?:\t(.*))?$/gm);
  return [...entries].map(([, commit = '', message = '']) => ({ commit, message })).reverse();
}

/** Matches reflog entries of commands that create a commit, but may also bring existing ones into the branch. */
const ADDS_EXISTING_COMMITS = /^(?:cherry-pick|commit \(merge\))/;
/** Matches reflog entries of commands that only add commits to a branch, without removing or replacing any. */
const ONLY_ADDS_COMMITS =
  /^(?:(?:commit(?: \((?:merge|cherry-pick)\))?|revert|cherry-pick): |(?:merge|pull).*: (?:Fast-forward|Merge made))/;
/** Matches reflog entries of commands that have checked out or merged commits from a remote. */
const USES_FETCHED_COMMITS = /^(?:merge|pull) .*(?:origin\/|:\/\/)|FETCH_HEAD$/;

/**
 * Returns the commits that were ever checked out in a worktree, except for those that were created there or fetched for
 * it. Their histories contain all local commits that were ever brought into the worktree from elsewhere.
 */
export async function readFormerHeads(worktree: string): Promise<string[]> {
  const reflog = await readReflogFile(join(findGitFolder(worktree) ?? '', 'logs/HEAD'));
  const isNew = ({ message }: { message: string }) =>
    CREATES_COMMIT.test(message)
      ? !ADDS_EXISTING_COMMITS.test(message)
      : USES_FETCHED_COMMITS.test(message);
  const newCommits = new Set(reflog.filter(isNew).map(({ commit }) => commit));
  const heads = new Set(reflog.map(({ commit }) => commit));
  return [...heads].filter((commit) => !newCommits.has(commit));
}

/**
 * Returns whether a branch had a commit, but may have lost it since, for example with `git reset` or a rebase. Only reads
 * the branch's reflog, without running git.
 */
export async function mayHaveLostCommit(
  commonGitFolder: string,
  branch: string,
  id: string,
): Promise<boolean> {
  const reflog = await readReflogFile(join(commonGitFolder, 'logs/refs/heads', branch));
  const laterCount = reflog.findIndex(({ commit }) => commit === id);
  const later = reflog.slice(0, Math.max(laterCount, 0));
  return !later.every(({ message }) => ONLY_ADDS_COMMITS.test(message));
}
