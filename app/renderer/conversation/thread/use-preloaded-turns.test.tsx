/*
 * Checks that `usePreloadTurns` returns a promise that ends when the turns are cached, when
 * reading fails or when the time limit passes, and null when they are cached already.
 */
import { QueryClientProvider } from '@tanstack/react-query';
import { cleanup, renderHook } from '@testing-library/react';
import type { ReactNode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { createAccountQueryClient } from '../../services/cloud/account-query-client';
import { createServiceResponse, stubCloudService } from '../../services/cloud/service-fixture';
import { projection } from '../actor/actor-records-fixture';
import { getConversationBootstrapCache } from './bootstrap-cache';
import { usePreloadTurns } from './use-preloaded-turns';

afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * `answer` supplies only the response for the projection, and any other request gets the plain
 * conversation. Hook and `isKnown` use the same client, so the test sees the cache that the hook
 * fills.
 */
function open(answer: () => unknown) {
  const client = createAccountQueryClient('ada');
  stubCloudService(({ path }) => (path.includes('/projection') ? answer() : { id: 'c1' }));
  const wrapper = ({ children }: { children: ReactNode }) => (
    <QueryClientProvider client={client}>{children}</QueryClientProvider>
  );
  const render = (page: string) =>
    renderHook(() => usePreloadTurns(page, 'c1'), { wrapper }).result.current;
  return { render, isKnown: () => getConversationBootstrapCache(client).get('c1') !== null };
}

it('delays the opening of a chat until its newest turns are loaded, but not when it is opened again', async () => {
  const { render, isKnown } = open(() => projection(1, []));
  const turns = render('first');
  // Loading starts after the render, so nothing can be cached yet.
  expect(isKnown()).toBe(false);
  await turns;
  expect(isKnown()).toBe(true);
  expect(render('second')).toBeNull();
});

// The second request never settles, so only the time limit can end that wait.
it.each([
  ['cannot be read', () => createServiceResponse({}, 500)],
  ['take too long', () => new Promise(() => {})],
])('stops waiting if the newest turns %s', async (_what, answer) => {
  const { render, isKnown } = open(answer);
  await render('first');
  expect(isKnown()).toBe(false);
});
