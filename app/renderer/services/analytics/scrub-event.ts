import type { CaptureResult } from 'posthog-js/dist/module.full.no-external';

const APPLICATION_HOST = 'app.vostrel.localhost';

export interface AnalyticsScreen {
  path: string;
  url: string;
}

/** Returns the screen to report to analytics for a path, without the path's query, fragment and trailing slash. */
export function createAnalyticsScreen(routePath: string): AnalyticsScreen {
  const [pathname = ''] = routePath.split(/[?#]/);
  const normalized = `/${pathname.replace(/^\/+|\/+$/g, '')}`;
  return { path: normalized, url: `https://${APPLICATION_HOST}${normalized}` };
}

/**
 * Removes the page's URL from an analytics event, because it may contain IDs or local paths. The route pattern of the
 * current screen replaces it.
 */
export function removePrivateUrls(
  event: CaptureResult | null,
  { path, url }: AnalyticsScreen,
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
