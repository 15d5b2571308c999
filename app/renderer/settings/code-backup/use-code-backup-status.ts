import { useQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import { codeBackups } from '../../services/platform/main-process';

const NOT_LOADED = 'Could not load code backup settings.';

export const STATUS_QUERY = ['code-backup-status'];

async function readStatus() {
  const answer = await codeBackups()?.githubIntegration.status();
  if (!answer?.success) throw new Error(answer?.error || NOT_LOADED);
  return answer.status;
}

/** Where code can be kept, read anew whenever the user comes to look. */
export function useCodeBackupStatus(active: boolean, mayRead: boolean) {
  const isOffered = codeBackups()?.githubIntegration !== undefined;
  const isRead = active && isOffered && mayRead;
  const { data, error, isFetching, refetch } = useQuery({
    queryKey: STATUS_QUERY,
    queryFn: readStatus,
    enabled: active && isOffered,
    staleTime: 0,
    refetchInterval: false,
  });
  useEffect(() => {
    if (!isRead) return;
    const read = () => void refetch({ cancelRefetch: false });
    window.addEventListener('focus', read);
    return () => window.removeEventListener('focus', read);
  }, [isRead, refetch]);
  return {
    isOffered,
    status: data,
    error: error && (error.message || NOT_LOADED),
    isRefreshing: isFetching,
    refresh: () => void (isRead && refetch()),
  };
}
