/*
 * Turns stored pull requests and comments into the records that clients receive. The functions
 * keep no state and do no waiting: the caller supplies the address and the current commits, and
 * the author's name and email are looked up in the accounts. Pull requests and comments describe
 * their authors through the same helper, so both show a user identically.
 */
import { getVostrelGitRepositoryPath } from '../../../../base/common/vostrel-git-addresses';
import type { AccountStore } from '../../sign-in/accounts';
import type { ProposedCommits } from './pull-request-refs';
import type { Comment, PullRequest } from './pull-request-store';

/** Returns the repository's name in GitHub's format “owner/name”, such as “4f/proj_4f21”. */
export const getHostedRepositoryName = (projectId: string) =>
  getVostrelGitRepositoryPath(projectId).replace(/\.git$/, '');

/**
 * For example, "user_7a" becomes "vostrel-user-7a". An id without "user_" is returned unchanged.
 */
export const getGitHostLoginName = (accountId: string) =>
  accountId.replace('user_', 'vostrel-user-');

/**
 * The fallback keeps records complete when an account has no public profile.
 */
export const getNameAndEmail = (accounts: AccountStore, accountId: string) =>
  accounts.publicProfile(accountId) ?? { name: 'Unknown author', email: null };

/** Leaves out the user's avatar, because it would double the size of the response. */
function userRecord(accounts: AccountStore, accountId: string) {
  const { name, email } = getNameAndEmail(accounts, accountId);
  return { login: getGitHostLoginName(accountId), full_name: name, email, avatar_url: null };
}

export const createCommentRecord = (accounts: AccountStore, comment: Comment) => ({
  id: comment.id,
  body: comment.body,
  user: userRecord(accounts, comment.author_id),
  created_at: comment.created_at,
  updated_at: comment.updated_at,
});

/** Returns a pull request in the format of GitHub's API. */
export function createPullRequestRecord(
  accounts: AccountStore,
  address: string,
  pullRequest: PullRequest,
  commits: ProposedCommits,
) {
  // GitHub's format has no merged state: a merged pull request is reported as "closed" with merged
  // set to true. The commit hashes of base and head come from the commits argument, not from the
  // stored pull request, and both sides name the same repository.
  const { project_id, number, state, merged_at } = pullRequest;
  const repo = { full_name: getHostedRepositoryName(project_id) };
  const url = `${address}/${repo.full_name}/pulls/${number}`;
  const isMerged = state === 'merged';
  return {
    number,
    html_url: url,
    url,
    url_aliases: [],
    title: pullRequest.title,
    body: pullRequest.body,
    state: state === 'open' ? 'open' : 'closed',
    merged: isMerged,
    merged_at,
    merge_commit_sha: isMerged ? pullRequest.merge_commit : null,
    draft: false,
    created_at: pullRequest.created_at,
    updated_at: pullRequest.updated_at,
    base: { ref: pullRequest.base, sha: commits.base, repo },
    head: { ref: pullRequest.head, sha: commits.head, repo },
    user: userRecord(accounts, pullRequest.author_id),
  };
}
