/*
 * Checks that the avatar hook requests images from known hosts through the cloud service, and that
 * it leaves no object URL behind when the address changes or the component unmounts.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { useAccountAvatar } from './account-avatar';

/**
 * Calls of vi.mock are moved above the imports, so the object they use must be created with
 * vi.hoisted.
 */
const service = vi.hoisted(() => ({ apiFetch: vi.fn() }));
vi.mock('../services/session/api-fetch', () => service);

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

const githubAvatar = (person: number) => `https://avatars.githubusercontent.com/u/${person}`;

it('loads images from known hosts through the cloud service, and releases the old image when the address changes', async () => {
  // Holds the object URLs that were created and not yet revoked, so its size reveals a leak.
  const sources = new Set<string>();
  Object.assign(URL, {
    createObjectURL: () => {
      const source = `blob:${crypto.randomUUID()}`;
      sources.add(source);
      return source;
    },
    revokeObjectURL: (source: string) => sources.delete(source),
  });
  const responses: ((response: Response) => void)[] = [];
  service.apiFetch.mockImplementation(() => new Promise((answer) => responses.push(answer)));
  const respond = (index: number, status = 200) =>
    act(async () => responses[index]?.(new Response('picture', { status })));

  const { result, rerender, unmount } = renderHook(useAccountAvatar, {
    initialProps: githubAvatar(1),
  });
  expect(result.current).toBeUndefined();
  await respond(0);
  expect([...sources]).toEqual([result.current]);

  // Requests a third image before the second one has arrived.
  rerender(githubAvatar(2));
  rerender(githubAvatar(3));
  expect(result.current).toBeUndefined();
  // The second image arrives after the address has changed, so the hook drops it without creating
  // an object URL. The third request fails with 500, which also leaves no image.
  await respond(1);
  await respond(2, 500);
  expect(result.current).toBeUndefined();
  expect(sources.size).toBe(0);

  rerender('https://example.com/ada.png');
  expect(result.current).toBe('https://example.com/ada.png');
  // The address on an unknown host was returned as it is, without a fourth request.
  expect(service.apiFetch).toHaveBeenCalledTimes(3);

  rerender(githubAvatar(4));
  await respond(3);
  expect(sources.size).toBe(1);
  unmount();
  expect(sources.size).toBe(0);
});
