import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, expect, it, vi } from 'vitest';
import { useAccountAvatar } from './account-avatar';

const service = vi.hoisted(() => ({ apiFetch: vi.fn() }));
vi.mock('../services/session/api-fetch', () => service);

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

const forge = (person: number) => `https://avatars.githubusercontent.com/u/${person}`;

it('asks the cloud service for pictures of known hosts, and lets each go with its address', async () => {
  const sources = new Set<string>();
  Object.assign(URL, {
    createObjectURL: () => {
      const source = `blob:${crypto.randomUUID()}`;
      sources.add(source);
      return source;
    },
    revokeObjectURL: (source: string) => sources.delete(source),
  });
  const answers: ((response: Response) => void)[] = [];
  service.apiFetch.mockImplementation(() => new Promise((answer) => answers.push(answer)));
  const answer = (index: number, status = 200) =>
    act(async () => answers[index]?.(new Response('picture', { status })));

  const { result, rerender, unmount } = renderHook(useAccountAvatar, { initialProps: forge(1) });
  expect(result.current).toBeUndefined();
  await answer(0);
  expect([...sources]).toEqual([result.current]);

  // The second one's picture comes after the third one was asked for.
  rerender(forge(2));
  rerender(forge(3));
  expect(result.current).toBeUndefined();
  await answer(1);
  await answer(2, 500);
  expect(result.current).toBeUndefined();
  expect(sources.size).toBe(0);

  rerender('https://example.com/ada.png');
  expect(result.current).toBe('https://example.com/ada.png');
  expect(service.apiFetch).toHaveBeenCalledTimes(3);

  rerender(forge(4));
  await answer(3);
  expect(sources.size).toBe(1);
  unmount();
  expect(sources.size).toBe(0);
});
