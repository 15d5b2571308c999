import { useQuery } from '@tanstack/react-query';
import type { Project } from '../services/cloud/projects/project';
import { isAuthRejection } from '../services/session/api-error';
import { apiJson } from '../services/session/api-fetch';

interface VostrelGitSettingsResponse {
  enabled: boolean;
  push_base_url?: string | null;
}

/**
 * Returns the base address of Vostrel Git. Returns null if it is disabled or its address isn't a plain HTTPS address.
 */
export function getVostrelGitBaseUrl({
  enabled,
  push_base_url,
}: VostrelGitSettingsResponse): string | null {
  const url = enabled && URL.canParse(push_base_url ?? '') ? new URL(push_base_url ?? '') : null;
  if (url?.protocol !== 'https:') return null;
  if (url.username || url.password || url.search || url.hash) return null;
  return url.origin + url.pathname.replace(/\/+$/, '');
}

async function loadForgeBase(signal: AbortSignal): Promise<string | null> {
  try {
    return getVostrelGitBaseUrl(
      await apiJson<VostrelGitSettingsResponse>('/forge/custody', { signal }),
    );
  } catch (error) {
    // If the user has no access to Vostrel Git, treats links to it like all other links.
    if (isAuthRejection(error)) return null;
    throw error;
  }
}

/** Returns the base address of Vostrel Git if it hosts the project, else null. */
export function useManagedForgeBase(project: Project | null): string | null {
  const { data } = useQuery({
    queryKey: ['managed-forge-base', project?.id],
    queryFn: ({ signal }) => loadForgeBase(signal),
    enabled: project?.source_provider === 'vostrel',
  });
  return (project?.source_provider === 'vostrel' && data) || null;
}
