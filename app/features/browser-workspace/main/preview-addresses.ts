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
 * Returns a function that tells whether a URL has an address of the workspace's development server. While the server
 * isn't running, such a URL may belong to another program that uses the same address.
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

/** Returns whether the server of another workspace uses the address of this workspace's stopped server. */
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
