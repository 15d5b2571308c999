import { useQuery, useQueryClient } from '@tanstack/react-query';
import type {
  RepositoryPullRequestDetails,
  RepositoryPullRequestFile,
} from '../../../features/project-source/contract/pull-requests';
import { SERVICE_UNREACHABLE } from '../../../shared/user-messages';
import { hostPullRequests } from '../../pull-requests/host-pull-requests';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { useRefetchOnFocus } from '../../services/cloud/use-refetch-on-focus';
import { timeChangesLoad } from '../lists/changes-performance';
import { type PullRequestState, parsePullRequestState } from './linked-pull-requests';

export interface PullRequestDetails extends Omit<RepositoryPullRequestDetails, 'state'> {
  state: PullRequestState;
}

const NO_DETAILS = 'PR details are unavailable. Open the pull request in your code host.';
const NO_FILES = 'Code changes could not be loaded.';

/**
 * Identifies a pull request. `conversationId` is needed because the details are read by the computer that runs the
 * conversation.
 */
export interface PullRequestPlace {
  conversationId: string;
  url: string;
  number: number;
}

const detailsKey = ({ conversationId, url }: PullRequestPlace) => [
  'pull-request-details',
  conversationId,
  url,
];

async function readDetails(
  { conversationId, number }: PullRequestPlace,
  signal: AbortSignal,
): Promise<PullRequestDetails> {
  const response = await hostPullRequests.getRepositoryPullRequestDetails(
    conversationId,
    number,
    signal,
  );
  signal.throwIfAborted();
  if (!response.success || !response.pullRequest) throw new Error(response.error || NO_DETAILS);
  return { ...response.pullRequest, state: parsePullRequestState(response.pullRequest.state) };
}

const RETRY_INTERVAL_MS = 30_000;
/** The retry interval while the cloud service is unreachable. It is short, because such outages are usually brief. */
const SERVICE_RETRY_INTERVAL_MS = 4000;

/** Returns the interval at which a failed query is repeated, or false if it hasn't failed. */
export const getFailureRetryInterval = ({ state }: { state: { error: Error | null } }) =>
  state.error !== null &&
  (getFailureMessage(state.error, '') === SERVICE_UNREACHABLE
    ? SERVICE_RETRY_INTERVAL_MS
    : RETRY_INTERVAL_MS);

/**
 * Returns whether the pull request can't be merged yet, but might become mergeable soon, for example after its checks
 * or a review.
 */
const isWaiting = (details: PullRequestDetails | undefined): boolean =>
  details?.state === 'Open' && (details.mergeable === null || details.mergeableState === 'blocked');

/** Reads the details of a pull request. The last known details stay available while its host is offline. */
export function usePullRequestDetails(pullRequestPlace: PullRequestPlace, enabled: boolean) {
  const client = useQueryClient();
  const query = useQuery({
    queryKey: detailsKey(pullRequestPlace),
    queryFn: ({ signal }) => readDetails(pullRequestPlace, signal),
    enabled,
    refetchOnWindowFocus: 'always',
    refetchInterval(read) {
      const retryInterval = getFailureRetryInterval(read);
      if (retryInterval) return retryInterval;
      return isWaiting(read.state.data) ? RETRY_INTERVAL_MS : false;
    },
  });
  useRefetchOnFocus(query.refetch, enabled);
  return {
    details: query.data ?? null,
    error: query.error && getFailureMessage(query.error, NO_DETAILS),
    isFresh: query.isSuccess,
    refresh: () => void query.refetch(),
    markMerged: () =>
      client.setQueryData<PullRequestDetails>(
        detailsKey(pullRequestPlace),
        (known) => known && { ...known, state: 'Merged' },
      ),
  };
}

interface PullRequestFiles {
  files: RepositoryPullRequestFile[];
  warning: string | null;
  error: string | null;
  isLoading: boolean;
  retry(): void;
}

/** Reads the changed files of a pull request, once for each head commit. */
export function usePullRequestFiles(
  { conversationId, number }: PullRequestPlace,
  headSha: string | null,
): PullRequestFiles {
  const { data, error, isPending, refetch } = useQuery({
    queryKey: ['pull-request-files', conversationId, number, headSha],
    queryFn: async ({ signal }) => {
      const response = await timeChangesLoad(
        { scenario: 'github-pr-diff', phase: 'github', source: `${conversationId}:${number}` },
        () => hostPullRequests.getRepositoryPullRequestFiles(conversationId, number, signal),
      );
      signal.throwIfAborted();
      const failure = response.success ? response.filesError : response.error || NO_FILES;
      if (failure) throw new Error(failure);
      return response;
    },
    staleTime: headSha ? Number.POSITIVE_INFINITY : 0,
    // Removes the files of an earlier commit from the cache soon, because they can be large.
    gcTime: 60_000,
    refetchOnWindowFocus: false,
    refetchInterval: false,
  });
  return {
    files: data?.files ?? [],
    warning: data?.filesWarning ?? null,
    error: error && getFailureMessage(error, NO_FILES),
    isLoading: isPending,
    retry: () => void refetch(),
  };
}
