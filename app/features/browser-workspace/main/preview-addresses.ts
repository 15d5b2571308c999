import { normalizeAndValidateLoopbackUrl } from '../contract/browser-url';
import type { BrowserWorkspaceRecord } from './browser-workspace-types';

const NAMES_OF_LOCALHOST = ['localhost', '127.0.0.1', '[::1]'];

const loopbackUrl = (address: unknown): URL | null => {
  const { url } = normalizeAndValidateLoopbackUrl(String(address ?? ''));
  return url ? new URL(url) : null;
};

function originsOf(address: string | null | undefined): string[] {
  const url = loopbackUrl(address);
  if (!url) return [];
  if (url.hostname !== 'localhost') return [url.origin];
  return NAMES_OF_LOCALHOST.map((host) => url.origin.replace('localhost', host));
}

/**
 * Returns a function that checks whether a URL has an address of the workspace's development server. The function also
 * accepts these addresses while the server isn't running, although another program may then use them.
 */
export function createPreviewUrlMatcher({
  previewConfig,
  previewRuntime,
  previewAddress,
}: Pick<BrowserWorkspaceRecord, 'previewConfig' | 'previewRuntime' | 'previewAddress'>): (
  url: string,
) => boolean {
  const addresses = [previewConfig?.expectedUrl, previewRuntime.expectedUrl, previewAddress];
  const origins = new Set(addresses.flatMap(originsOf));
  return (url) => origins.has(loopbackUrl(url)?.origin ?? '');
}

/**
 * Returns whether another workspace's server now uses the address that this workspace's server had before it stopped.
 */
export function isPreviewAddressTaken(
  workspace: BrowserWorkspaceRecord,
  allWorkspaces: Iterable<BrowserWorkspaceRecord>,
): boolean {
  const { phase } = workspace.previewRuntime;
  if (!workspace.previewConfig || phase === 'running' || phase === 'starting') return false;
  const isOfPreview = createPreviewUrlMatcher(workspace);
  for (const { previewRuntime: other } of allWorkspaces) {
    if (other.phase === 'running' && isOfPreview(other.expectedUrl ?? '')) return true;
  }
  return false;
}
