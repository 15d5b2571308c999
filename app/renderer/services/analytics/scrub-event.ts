import type { CaptureResult } from 'posthog-js/dist/module.full.no-external';

const APPLICATION_HOST = 'app.vostrel.localhost';

export interface TrackedScreen {
  path: string;
  url: string;
}

/** One slash at the beginning, none at the end, and neither query nor fragment. */
export function trackedScreen(path: string): TrackedScreen {
  const [plain = ''] = path.split(/[?#]/);
  const normalised = `/${plain.replace(/^\/+|\/+$/g, '')}`;
  return { path: normalised, url: `https://${APPLICATION_HOST}${normalised}` };
}

/** An event names the screen, never the document: its address has ids, and perhaps a path. */
export function scrubEvent(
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
