/*
 * Loads a pull request's comments and commits as one query and lets the user add a comment. The
 * query runs again on focus, at an interval after a failure, when the user channel announces a
 * comment on this pull request, and after a successful post. A post passes from `postComment`
 * through the mutation into a reload, and both kinds of failure end up in the single `error` text.
 */
import { keepPreviousData, useMutation, useQuery } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { succeeds } from '../../../../base/common/succeeds';
import { pullRequestActivityApi } from '../../pull-requests/pull-request-activity-api';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { useRefetchOnFocus } from '../../services/cloud/use-refetch-on-focus';
import type { UserChannelEvents } from '../../services/realtime/user-channel-events';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';
import { getFailureRetryInterval, type PullRequestPlace } from './use-pull-request';

interface Authored {
  author: string;
  authorEmail: string | null;
  avatarUrl: string | null;
  createdAt: string | null;
}

export interface PullRequestComment extends Authored {
  id: number | string;
  /** In Markdown. */
  body: string;
  updatedAt: string | null;
}

export interface PullRequestCommit extends Authored {
  sha: string;
  message: string;
}

/** The comments and commits of a pull request. */
interface PullRequestActivity {
  comments: PullRequestComment[];
  commentsHasMore: boolean;
  commits: PullRequestCommit[];
  commitsHasMore: boolean;
}

/**
 * Reads the comments and commits of a pull request, and posts comments. Only Vostrel Git offers that; `projectId` is
 * null for other hosts.
 */
export function usePullRequestActivity(
  projectId: string | null,
  { number }: PullRequestPlace,
  headSha: string | null,
) {
  // `headSha` is part of the key, so a new head commit causes a new read. The previous activity
  // stays visible until that read is done.
  const { data, error, isLoading, refetch } = useQuery({
    queryKey: ['pull-request-activity', projectId, number, headSha],
    queryFn: ({ signal }) =>
      pullRequestActivityApi.read(projectId ?? '', number, signal) as Promise<PullRequestActivity>,
    enabled: projectId !== null,
    placeholderData: keepPreviousData,
    refetchOnWindowFocus: 'always',
    refetchInterval: getFailureRetryInterval,
  });
  useRefetchOnFocus(refetch, projectId !== null);
  useEffect(() => {
    // The channel carries comments for the whole user, so both the project and the number must
    // match; numbers alone can repeat across projects.
    const refetchIfAffected = (change: UserChannelEvents['pullRequestCommented'][0]) => {
      if (change.projectId === projectId && change.number === number) void refetch();
    };
    userRealtimeChannel.on('pullRequestCommented', refetchIfAffected);
    return () => void userRealtimeChannel.off('pullRequestCommented', refetchIfAffected);
  }, [projectId, number, refetch]);
  // A ref changes at once, whereas `isPending` changes only with the next render. Two quick
  // submits would otherwise both pass the check and post twice.
  const isSending = useRef(false);
  const post = useMutation({
    mutationFn: (text: string) =>
      pullRequestActivityApi.comment(projectId ?? '', number, text.trim()),
    // Returning the promise keeps the mutation pending until the reload ends, so `isPosting` stays
    // true until then. `refetch` doesn't reject by default, so a failed reload doesn't make a sent
    // comment count as failed.
    onSuccess: () => refetch(),
  });
  // A post error hides a load error, because it concerns what the user just did.
  return {
    canComment: projectId !== null,
    activity: data ?? null,
    isLoading,
    error:
      (post.error && getFailureMessage(post.error, 'Could not post comment.')) ||
      (error && getFailureMessage(error, 'Could not load PR activity.')) ||
      null,
    isPosting: post.isPending,
    isPosted: post.isSuccess,
    refresh: () => void refetch(),
    /** Returns false if the comment was not sent. */
    async postComment(text: string): Promise<boolean> {
      // Blank text, a host without comments and a post still under way are turned down without a
      // request and without setting an error.
      if (!projectId || !text.trim() || isSending.current) return false;
      isSending.current = true;
      // A failure becomes false here instead of an exception, so the next line runs either way and
      // another attempt is possible.
      const isPosted = await succeeds(post.mutateAsync(text));
      isSending.current = false;
      return isPosted;
    },
  };
}

export type Discussion = ReturnType<typeof usePullRequestActivity>;
