import type { CaptureResult } from 'posthog-js/dist/module.full.no-external';

const APPLICATION_HOST = 'app.vostrel.localhost';

export interface TrackedScreen {
  path: string;
  url: string;
}

/** Creates the screen that is reported for a path. The path has no query, no fragment and no slash at its end. */
export function createTrackedScreen(path: string): TrackedScreen {
  const [pathname = ''] = path.split(/[?#]/);
  const normalized = `/${pathname.replace(/^\/+|\/+$/g, '')}`;
  return { path: normalized, url: `https://${APPLICATION_HOST}${normalized}` };
}

/**
 * Removes the page's real address from an analytics event, because it may contain IDs or local paths. The event
 * contains the screen's address instead.
 */
export function removePrivateUrls(
  event: CaptureResult | null,
  { path, url }: TrackedScreen,
): CaptureResult | null {
  if (!event) return null;
  const properties: CaptureResult['properties'] = {
    ...event.properties,
    $current_url: url,
    $pathname: path,
    $host: APPLICATION_HOST,
  };
  for (const name of ['$referrer', '$referring_domain']) {
    if (String(properties[name]).startsWith('file:')) delete properties[name];
  }
  return { ...event, properties };
}
