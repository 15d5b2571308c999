import { useQuery } from '@tanstack/react-query';
import { useEffect } from 'react';
import { codeBackups } from '../../services/platform/main-process';

const NOT_LOADED = 'Could not load code backup settings.';

async function readStatus() {
  const answer = await codeBackups()?.githubIntegration.status();
  if (!answer?.success) throw new Error(answer?.error || NOT_LOADED);
  return answer.status;
}

/** Where code can be kept, read anew whenever the user comes to look. */
export function useCodeBackupStatus(active: boolean) {
  const isOffered = codeBackups()?.githubIntegration !== undefined;
  const { data, error, refetch } = useQuery({
    queryKey: ['code-backup-status'],
    queryFn: readStatus,
    enabled: active && isOffered,
    staleTime: 0,
  });
  useEffect(() => {
    if (!active || !isOffered) return;
    const read = () => void refetch({ cancelRefetch: false });
    window.addEventListener('focus', read);
    return () => window.removeEventListener('focus', read);
  }, [active, isOffered, refetch]);
  return {
    isOffered,
    status: data,
    error: error && (error.message || NOT_LOADED),
    retry: () => void refetch(),
  };
}
