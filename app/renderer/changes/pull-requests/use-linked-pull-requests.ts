import { keepPreviousData, useQuery } from '@tanstack/react-query';
import { useEffect, useMemo } from 'react';
import { hostPullRequests } from '../../pull-requests/host-pull-requests';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { useRefetchOnFocus } from '../../services/cloud/use-refetch-on-focus';
import { onHostActionsAvailable } from '../../services/platform/main-process';
import {
  addPullRequestSummaries,
  getLinkedPullRequests,
  type LinkedPullRequest,
} from './linked-pull-requests';
import { getFailureRetryInterval } from './use-pull-request';

const NOT_REFRESHED = "Current pull request status couldn't be refreshed.";
const PARTLY_REFRESHED = "Some linked pull request status couldn't be refreshed.";

/** Reads the state and title of a chat's pull requests from the git host. */
async function readSummaries(
  conversationId: string,
  numbers: readonly number[],
  signal: AbortSignal,
) {
  const response = await hostPullRequests.listRepositoryPullRequests(
    conversationId,
    numbers,
    signal,
  );
  signal.throwIfAborted();
  if (!response.success) throw new Error(response.error || NOT_REFRESHED);
  return response;
}

interface LinkedPullRequests {
  entries: LinkedPullRequest[];
  /** Warns that some of the pull requests may be out of date. */
  warning: string | null;
  /** Whether details of a pull request are being loaded for the first time. */
  isLoading: boolean;
  refresh(): void;
}

/** Returns the pull requests of a chat. While `isActive` is true, loads their details from the git host. */
export function useLinkedPullRequests(
  conversation: Conversation | null,
  /** A pull request that isn't stored with the chat yet, for example because it was just created. */
  unstoredPullRequest: LinkedPullRequest | null,
  isActive: boolean,
): LinkedPullRequests {
  const stored = useMemo(() => {
    const linkedEntries = conversation ? getLinkedPullRequests(conversation) : [];
    if (!unstoredPullRequest) return linkedEntries;
    const storedEntry = linkedEntries.find(
      ({ linkedUrl }) => linkedUrl === unstoredPullRequest.linkedUrl,
    );
    if (!storedEntry) return [...linkedEntries, unstoredPullRequest];
    const { title, isTitleAwaited } = unstoredPullRequest.isTitleAwaited
      ? storedEntry
      : unstoredPullRequest;
    return linkedEntries.map((entry) =>
      entry === storedEntry ? { ...entry, title, isTitleAwaited } : entry,
    );
  }, [conversation, unstoredPullRequest]);
  const numbers = [...new Set(stored.map(({ number }) => number))].sort((a, b) => a - b);
  const storedStates = stored.map(({ state }) => state).join();

  const conversationId = conversation?.id ?? '';
  const isRead = isActive && numbers.length > 0;
  const { data, error, isPending, isPlaceholderData, isFetched, isFetching, refetch } = useQuery({
    // The key contains `storedStates`, so that the pull requests are loaded again when the state of one of them
    // changes.
    queryKey: ['linked-pull-requests', conversationId, numbers, storedStates],
    queryFn: ({ signal }) => readSummaries(conversationId, numbers, signal),
    enabled: isRead,
    refetchOnWindowFocus: 'always',
    refetchInterval: getFailureRetryInterval,
    placeholderData: keepPreviousData,
  });
  useRefetchOnFocus(refetch, isRead);

  // Reload the pull requests' details after a reconnect, because a merge may have gone through while the connection was
  // lost.
  useEffect(
    () => (isRead ? onHostActionsAvailable(() => void refetch()) : undefined),
    [isRead, refetch],
  );

  const isFirstAsked = isFetching && !isFetched;
  const entries = useMemo(() => {
    const updatedEntries = data ? addPullRequestSummaries(stored, data.pullRequests) : stored;
    return isFirstAsked
      ? updatedEntries
      : updatedEntries.map((entry) => ({ ...entry, isTitleAwaited: false }));
  }, [stored, data, isFirstAsked]);
  const isPartial =
    data !== undefined && isFetched && entries.some(({ isConfirmed }) => !isConfirmed);
  const partialWarning = isPartial ? PARTLY_REFRESHED : null;
  return {
    entries,
    warning: error ? getFailureMessage(error, PARTLY_REFRESHED) : partialWarning,
    isLoading: (isPending || isPlaceholderData) && numbers.length > 0,
    refresh: () => void refetch(),
  };
}
