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
 * Tells which addresses are those of the workspace's dev server. When it doesn't run, another program
 * may answer there.
 */
export function previewAddressesOf({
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

/** Whether another workspace's dev server answers where that of this one did, which does not run. */
export function isPreviewReplaced(
  workspace: BrowserWorkspaceRecord,
  all: Iterable<BrowserWorkspaceRecord>,
): boolean {
  const { phase } = workspace.previewRuntime;
  if (!workspace.previewConfig || phase === 'running' || phase === 'starting') return false;
  const isOfPreview = previewAddressesOf(workspace);
  for (const { previewRuntime: other } of all) {
    if (other.phase === 'running' && isOfPreview(other.expectedUrl ?? '')) return true;
  }
  return false;
}
