import { GitMerge, GitPullRequest, GitPullRequestClosed } from 'lucide-react';
import type { IconGlyph } from '../../../kit';
import type { PullRequestState } from '../linked-pull-requests';

export const pullRequestStateIcon: Record<PullRequestState, IconGlyph> = {
  Open: GitPullRequest,
  Merged: GitMerge,
  Closed: GitPullRequestClosed,
};

/** Returns the CSS class that gives the state its color. */
export const getPullRequestStateClass = (state: PullRequestState) =>
  `is-${state.toLowerCase()}-request`;
