/*
 * Runs the route history against the test window's real `history` object. The module under test
 * holds its current and furthest index in module variables, so each test resets the current entry
 * and loads a fresh copy. Tests must go through `page`, which always refers to the copy loaded
 * last.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest';

type RouteHistory = typeof import('./route-history');

/** Simulates a reload of the page. The module then reads its position from the browser's history. */
async function loadPage(): Promise<RouteHistory> {
  // Without the reset, the import would return the cached module with its old indexes.
  vi.resetModules();
  return import('./route-history');
}

const moveBy = (steps: number) =>
  new Promise((resolve) => {
    // `history.go` finishes later, so the listener is added first and the promise waits for
    // `popstate`.
    window.addEventListener('popstate', resolve, { once: true });
    window.history.go(steps);
  });

let page: RouteHistory;

beforeEach(async () => {
  window.history.replaceState(null, '', '/');
  page = await loadPage();
});

describe('readHistoryControls', () => {
  // The values come in the order back, forward.
  const controls = () => Object.values(page.readHistoryControls());

  it('reports whether going back and forward is possible, also after a reload', async () => {
    expect(controls()).toEqual([false, false]);
    for (const route of ['/chat/b', '/chat/c']) page.navigateTo(route);
    expect(controls()).toEqual([true, false]);
    // Moves from index 2 to 0. The furthest index stays 2 after the sync, so only going forward is
    // possible.
    await moveBy(-2);
    page.syncHistoryIndex();
    expect(controls()).toEqual([false, true]);
    // Pushing from index 0 discards the forward entries, and both indexes become 1.
    page.navigateTo('/chat/d');
    expect(controls()).toEqual([true, false]);
    page = await loadPage();
    expect(controls()).toEqual([true, false]);
  });

  it('works even if other code has stored data in the same history entry', () => {
    // `ensureHistoryIndex` adds index 0 beside `scroll`, and `navigateTo` copies that state into
    // the new entry with index 1.
    window.history.replaceState({ scroll: 7 }, '', '/');
    page.ensureHistoryIndex();
    page.navigateTo('/agents');
    expect(window.history.state).toEqual({ scroll: 7, __vostrelHistoryIndex: 1 });
  });
});

it('navigateTo notifies its listeners only if the route changes', () => {
  const listener = vi.fn();
  window.addEventListener('vostrel:navigation', listener);
  page.navigateTo('/chat/a?prompt=p');
  page.navigateTo('/chat/a?prompt=p');
  expect(listener).toHaveBeenCalledTimes(1);
  window.removeEventListener('vostrel:navigation', listener);
});

it.each([
  ['p:1', 'p:1'],
  ['x'.repeat(200), 'x'.repeat(200)],
  ['x'.repeat(201), null],
  ['a/b', null],
  ['', null],
])('readRoutePromptId accepts only a valid prompt ID: %s', (value, id) => {
  page.navigateTo(`/chat/c1?prompt=${encodeURIComponent(value)}`);
  expect(page.readRoutePromptId('c1')).toBe(id);
  // Without a conversation, even a valid prompt ID is ignored.
  expect(page.readRoutePromptId(null)).toBeNull();
});

it('routeInviteToken reads the decoded token from an invitation’s address', () => {
  page.navigateTo('/invite/t%201');
  expect(page.routeInviteToken()).toBe('t 1');
  page.navigateTo('/invite/');
  expect(page.isInviteRoute()).toBe(false);
});
