import { basename, join } from 'node:path';
import {
  CREATES_COMMIT,
  GIT_LIST_MAX_OUTPUT_BYTES,
  isChatWorktree,
  runGit,
} from '../../../../../../base/node/git';
import type { LoggedCommit } from '../worktrees/commit-log';
import { getCommonGitFolder, listLinkedWorktrees } from '../worktrees/linked-worktrees';
import { WORKTREE_BRANCH_PREFIX } from '../worktrees/worktree-names';
import { findUnmergedCommits } from './changed-lines';

/** Matches the reflog entries of commits that aren't based on another version of the same commit. */
const CREATES_ORIGINAL =
  /^(?:(?:commit(?: \((?:initial|merge)\))?|revert|am): |(?:merge|pull).*: Merge made by )/;
const AMENDS_COMMIT = /^(?:commit \(amend\)|[^:]*\((?:fixup|squash)\)): /;
const CHERRY_PICKS_COMMIT = /^(?:commit \()?cherry-pick/;

const PROJECT_HEAD = 'main-worktree/HEAD';

export type CommitWithAuthor = Pick<LoggedCommit, 'id' | 'author'>;
type ReflogsOfChats = Awaited<ReturnType<typeof readReflogsOfChatBranches>>;
export type ReflogEntry = ReflogsOfChats['created'][number];

export const getIds = (commits: readonly { id: string }[]) => commits.map(({ id }) => id);
const getAuthors = (commits: readonly CommitWithAuthor[]) =>
  new Set(commits.map(({ author }) => author));

/**
 * Reads from the reflogs which commits were created in chats. `originals` contains new commits and their amended
 * versions, but no copies. It also contains merges in the project folder to which the user has added nothing. `made`
 * contains all commits from chats that are versions of the originals.
 */
export async function readReflogsOfChatBranches(checkout: string) {
  const heads = listLinkedWorktrees(getCommonGitFolder(checkout))
    .filter(({ path }) => isChatWorktree(path))
    .map(({ gitFolder }) => `worktrees/${basename(gitFolder)}/HEAD`);
  const refs = ['HEAD', ...heads, `--branches=${WORKTREE_BRANCH_PREFIX}*`, PROJECT_HEAD];
  const format = '--format=%gD%x09%H%x09%at %ae%x09%ct%x09%gs';
  const list = ['log', '--walk-reflogs', '--ignore-missing', format, ...refs, '--'];
  const log = await runGit(list, checkout, { maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES });
  const entries = log.split('\n').map((line) => {
    const [selector = '', id = '', author = '', time, text = ''] = line.split('\t');
    const [ref = ''] = selector.split('@{');
    // Extracts NAME from `worktrees/NAME/HEAD` or `refs/heads/vostrel/NAME`.
    const [, name = basename(checkout)] = /\/([^/]+)(?:\/HEAD)?$/.exec(ref) ?? [];
    return { ref, chat: join(checkout, '..', name), id, author, time: Number(time), text };
  });
  const allCreated = entries.filter(({ text }) => CREATES_COMMIT.test(text));
  const createdByUser = new Set(getIds(allCreated.filter(({ ref }) => ref === PROJECT_HEAD)));
  const [amendedIds, latestIds] = [new Map<string, string>(), new Map<string, string>()];
  for (const { ref, id, text } of entries.toReversed()) {
    const former = latestIds.get(ref);
    if (former && AMENDS_COMMIT.test(text) && !createdByUser.has(id))
      amendedIds.set(id, amendedIds.get(former) ?? former);
    latestIds.set(ref, id);
  }
  // An amended commit belongs to whoever made the commit before it was amended.
  const getSource = ({ id }: CommitWithAuthor) => amendedIds.get(id) ?? id;
  const newCommits = entries.filter(({ text }) => CREATES_ORIGINAL.test(text));
  const newIds = new Set(getIds(newCommits).filter((id) => !createdByUser.has(id)));
  const originals = entries.filter((commit) => newIds.has(getSource(commit)));
  const originalAuthors = getAuthors(originals);
  const created = allCreated.filter(({ id }) => !createdByUser.has(id));
  const made = created.filter(({ author }) => originalAuthors.has(author));
  return { entries, created, originals, made, getSource };
}

/**
 * Returns a check whether a commit belongs to a chat, which means that it is a version of an original. If one of the
 * versions in `commits` may come from the user, copies only belong to the chat if they add no changes to the originals.
 */
export async function createChatCommitCheck(
  checkout: string,
  commits: readonly CommitWithAuthor[],
  { created, originals, made, getSource }: ReflogsOfChats,
): Promise<(commit: CommitWithAuthor) => boolean> {
  const [originalIds, createdIds] = [new Set(getIds(originals)), new Set(getIds(created))];
  // Git doesn't record which commit was cherry-picked, so it may have been a version that the user has changed.
  const cherryPicked = created.filter(({ text }) => CHERRY_PICKS_COMMIT.test(text));
  for (const { id } of cherryPicked) createdIds.delete(id);
  const unclearAuthors = getAuthors(commits.filter(({ id }) => !createdIds.has(id)));
  const isUnclear = ({ author }: CommitWithAuthor) => unclearAuthors.has(author);
  const originalAuthors = getAuthors(originals);
  const versions = [...commits.filter(({ author }) => originalAuthors.has(author)), ...made];
  const copies = versions.filter((commit) => isUnclear(commit) && !originalIds.has(commit.id));
  const compared = getIds(originals.filter(isUnclear));
  const sources = copies.map(getSource);
  const changed = new Set(await findUnmergedCommits(checkout, sources, [], compared));
  return (commit) => originalAuthors.has(commit.author) && !changed.has(getSource(commit));
}
