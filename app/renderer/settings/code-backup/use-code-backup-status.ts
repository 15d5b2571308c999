import { useQuery } from '@tanstack/react-query';
import { useRefetchOnFocus } from '../../services/cloud/use-refetch-on-focus';
import { getCodeBackupsApi } from '../../services/platform/main-process';

const NOT_LOADED = 'Could not load code backup settings.';

export const STATUS_QUERY = ['code-backup-status'];

async function readStatus() {
  const answer = await getCodeBackupsApi()?.githubIntegration.status();
  if (!answer?.success) throw new Error(answer?.error || NOT_LOADED);
  return answer.status;
}

/**
 * Returns the status of the connections for code backup. The status is requested when the section opens, and when the
 * window gets the focus.
 */
export function useCodeBackupStatus(isSectionOpen: boolean, mayRefresh: boolean) {
  const isOffered = getCodeBackupsApi()?.githubIntegration !== undefined;
  const canRead = isSectionOpen && isOffered && mayRefresh;
  const { data, error, isFetching, refetch } = useQuery({
    queryKey: STATUS_QUERY,
    queryFn: readStatus,
    enabled: isSectionOpen && isOffered,
    staleTime: 0,
    refetchInterval: false,
  });
  useRefetchOnFocus(refetch, canRead);
  return {
    isOffered,
    status: data,
    error: error && (error.message || NOT_LOADED),
    isRefreshing: isFetching,
    refresh() {
      if (canRead) void refetch();
    },
  };
}
