import { useQuery } from '@tanstack/react-query';
import type { Project } from '../services/cloud/projects/project';
import { isAuthRejection } from '../services/session/api-error';
import { apiJson } from '../services/session/api-fetch';

interface CustodyAnswer {
  enabled: boolean;
  push_base_url?: string | null;
}

/** Only a plain https address will do. */
export function readForgeBase({ enabled, push_base_url }: CustodyAnswer): string | null {
  const url = enabled && URL.canParse(push_base_url ?? '') ? new URL(push_base_url ?? '') : null;
  if (url?.protocol !== 'https:') return null;
  if (url.username || url.password || url.search || url.hash) return null;
  return url.origin + url.pathname.replace(/\/+$/, '');
}

async function loadForgeBase(signal: AbortSignal): Promise<string | null> {
  try {
    return readForgeBase(await apiJson<CustodyAnswer>('/forge/custody', { signal }));
  } catch (error) {
    // To whom the host is closed, it has no address.
    if (isAuthRejection(error)) return null;
    throw error;
  }
}

/** Where the managed git host keeps the project; null for projects that are kept elsewhere. */
export function useManagedForgeBase(project: Project | null): string | null {
  const { data } = useQuery({
    queryKey: ['managed-forge-base', project?.id],
    queryFn: ({ signal }) => loadForgeBase(signal),
    enabled: project?.source_provider === 'vostrel',
  });
  return (project?.source_provider === 'vostrel' && data) || null;
}
