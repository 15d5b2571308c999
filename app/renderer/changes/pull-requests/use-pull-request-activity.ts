import { keepPreviousData, useMutation, useQuery } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { succeeds } from '../../../../base/common/succeeds';
import { pullRequestActivityApi } from '../../pull-requests/pull-request-activity-api';
import { failureText } from '../../services/cloud/errors/failure-text';
import type { UserChannelEvents } from '../../services/realtime/user-channel-events';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';
import { againAfterFailure, type PullRequestPlace } from './use-pull-request';

interface Written {
  author: string;
  authorEmail: string | null;
  avatarUrl: string | null;
  createdAt: string | null;
}

export interface PullRequestComment extends Written {
  id: number | string;
  /** In Markdown. */
  body: string;
  updatedAt: string | null;
}

export interface PullRequestCommit extends Written {
  sha: string;
  message: string;
}

/** What was said of a pull request, and what it is made of. */
interface PullRequestActivity {
  comments: PullRequestComment[];
  commentsHasMore: boolean;
  commits: PullRequestCommit[];
  commitsHasMore: boolean;
}

/** Only Vostrel's own host has it: without a project there is none. */
export function usePullRequestActivity(
  projectId: string | null,
  { number }: PullRequestPlace,
  headSha: string | null,
) {
  const { data, error, isLoading, refetch } = useQuery({
    queryKey: ['pull-request-activity', projectId, number, headSha],
    queryFn: ({ signal }) =>
      pullRequestActivityApi.read(projectId ?? '', number, signal) as Promise<PullRequestActivity>,
    enabled: projectId !== null,
    // Of the same pull request, before its latest commits.
    placeholderData: keepPreviousData,
    refetchOnWindowFocus: 'always',
    refetchInterval: againAfterFailure,
  });
  useEffect(() => {
    const hear = (change: UserChannelEvents['pullRequestCommented'][0]) => {
      if (change.projectId === projectId && change.number === number) void refetch();
    };
    userRealtimeChannel.on('pullRequestCommented', hear);
    return () => void userRealtimeChannel.off('pullRequestCommented', hear);
  }, [projectId, number, refetch]);
  const isSending = useRef(false);
  const post = useMutation({
    mutationFn: (text: string) =>
      pullRequestActivityApi.comment(projectId ?? '', number, text.trim()),
    onSuccess: () => refetch(),
  });
  return {
    canComment: projectId !== null,
    activity: data ?? null,
    isLoading,
    error:
      (post.error && failureText(post.error, 'Could not post comment.')) ||
      (error && failureText(error, 'Could not load PR activity.')) ||
      null,
    isPosting: post.isPending,
    isPosted: post.isSuccess,
    refresh: () => void refetch(),
    /** False for one that was not sent. */
    async postComment(text: string): Promise<boolean> {
      if (!projectId || !text.trim() || isSending.current) return false;
      isSending.current = true;
      const isPosted = await succeeds(post.mutateAsync(text));
      isSending.current = false;
      return isPosted;
    },
  };
}

export type Discussion = ReturnType<typeof usePullRequestActivity>;
