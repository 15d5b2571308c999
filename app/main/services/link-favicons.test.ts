/*
 * Tests how icons of links are loaded, with a fake shell for images. The first test counts calls
 * of a fake `fetch` to show what is cached and which addresses leave the computer; its steps share
 * one loader, so their order matters. The second uses a real local server, because following a
 * redirect is up to the real `fetch`.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished, vi } from 'vitest';
import { loadBrowserFavicon } from '../../features/browser-workspace/main/browser-favicons';
import { createFakeDesktopShell } from '../../shell/fake';
import { createLinkFaviconLoader } from './link-favicons';

it('icons of links are cached, and requested without sending private URLs to the icon service', async () => {
  const fetch = vi.fn(async (_url: string) => new Response(new Uint8Array(9)));
  const iconOf = createLinkFaviconLoader({ images: createFakeDesktopShell().images, fetch });
  // Both links are requested at once and differ only in their path. The loader caches the promise
  // before it settles, so the second link waits for the first request and the count stays at 1.
  const [one, other] = await Promise.all([iconOf('https://0.dev/a'), iconOf('https://0.dev/b')]);
  expect(one).toContain('data:image/png');
  expect(other).toBe(one);
  expect(fetch).toHaveBeenCalledTimes(1);
  // Checks that the public icon service receives no local addresses, and no secrets that are part of a link.
  for (const link of [
    'http://localhost:3000',
    'http://10.0.0.7',
    'http://[fd00::7]',
    'http://intra',
  ]) {
    expect(await iconOf(link)).toBeNull();
  }
  // The text has 32 characters, so its hex form has 64. A label of a host name holds at most 63,
  // which is why the key is split into labels of 63 and 1.
  const key = Buffer.from('sk-a-key-that-the-agent-has-read').toString('hex');
  await iconOf(`http://${key.slice(0, 63)}.${key.slice(63)}.0.dev:${0x736b}/${key}`);
  expect(fetch).toHaveBeenCalledTimes(1);
  expect(decodeURIComponent(String(fetch.mock.lastCall?.[0]))).toContain('=https://0.dev&');

  // Checks a website whose domain ends with two parts, such as “.co.uk”.
  await iconOf('https://news.shop.co.uk/today');
  expect(decodeURIComponent(String(fetch.mock.lastCall?.[0]))).toContain('=https://shop.co.uk&');
  fetch.mockClear();

  // The cache holds 128 icons and drops the oldest first. Sites 1 to 128 push out `0.dev`, so
  // `1.dev` is still cached and the count stays at 128, while `0.dev` has to be requested again as
  // number 129.
  for (let site = 1; site <= 128; site += 1) await iconOf(`https://${site}.dev`);
  await iconOf('https://1.dev');
  expect(fetch).toHaveBeenCalledTimes(128);
  await iconOf('https://0.dev');
  expect(fetch).toHaveBeenCalledTimes(129);
});

it('an icon of a link is loaded if the icon service redirects the request, but a page can’t redirect requests for its own icon', async () => {
  const server = createServer(({ url }, response) => {
    if (url === '/icon') response.end('icon');
    else response.writeHead(301, { location: '/icon' }).end();
  });
  // Port 0 lets the system choose a free port, which is read back below.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void server.close());
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const source = {
    images: createFakeDesktopShell().images,
    // Ignores the requested URL but keeps the options, so both loaders get the same redirect and
    // only their `redirect` option can make the results differ.
    fetch: (_url: string, options: RequestInit) => fetch(`${address}/redirected`, options),
  };
  expect(await createLinkFaviconLoader(source)('https://a.example')).toContain('data:image/png');
  expect(await loadBrowserFavicon(`${address}/redirected`, source)).toBeNull();
});
