import { describe, expect, it, vi } from 'vitest';
import { createFakeDesktopShell } from '../../../shell/fake';
import {
  loadBrowserFavicon,
  loadBrowserFaviconCandidates,
  MAX_FAVICON_BYTES,
} from './browser-favicons';

const ICON = 'data:image/png;base64,';
const { signal } = new AbortController();

/** Creates a fake source of icons. Its `fetch` returns the given number of bytes for each URL. */
function createSource(sizes: Record<string, number>) {
  const fetch = vi.fn(async (url: string, _options: RequestInit) => {
    const size = sizes[url];
    return size ? new Response(new Uint8Array(size)) : new Response(null, { status: 404 });
  });
  return { images: createFakeDesktopShell().images, fetch };
}

it('a page gets the first icon that can be loaded, and no URL is requested twice', async () => {
  const source = createSource({ 'https://a/large': MAX_FAVICON_BYTES + 1, 'https://a/good': 9 });
  const urls = ['', 'https://a/none', 'https://a/none', 'ftp://a/x', 'https://a/large'];
  const icon = await loadBrowserFaviconCandidates([...urls, 'https://a/good'], source, signal);
  expect(icon).toContain(ICON);
  expect(source.fetch.mock.calls.map(([url]) => url)).toEqual([
    'https://a/none',
    'https://a/large',
    'https://a/good',
  ]);
  expect(source.fetch.mock.calls[0]?.[1]).toMatchObject({ credentials: 'omit', redirect: 'error' });
});

it('the search for an icon stops after eight URLs or when it is canceled', async () => {
  const source = createSource({});
  const urls = Array.from({ length: 12 }, (_, index) => `https://a/${index}`);
  expect(await loadBrowserFaviconCandidates(urls, source, signal)).toBeNull();
  expect(source.fetch).toHaveBeenCalledTimes(8);
  expect(await loadBrowserFaviconCandidates(urls, source, AbortSignal.abort())).toBeNull();
  expect(source.fetch).toHaveBeenCalledTimes(8);
});

describe('loadBrowserFavicon with a data URL', () => {
  it.each([
    ['data:image/svg+xml,%3Csvg%2F%3E', true],
    ['data:IMAGE/png;charset=utf-8;base64,AAAA', true],
    [`${ICON}${'A'.repeat(349_524)}`, true],
    [`${ICON}${'A'.repeat(349_526)}`, false],
    ['data:image/svg+xml,%', false],
    ['data:text/html,x', false],
  ])('checks %.60s (accepted: %s)', async (address, isAccepted) => {
    const icon = await loadBrowserFavicon(address, createSource({}));
    expect(icon !== null).toBe(isAccepted);
  });
});
