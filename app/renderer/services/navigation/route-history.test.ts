import { beforeEach, describe, expect, it, vi } from 'vitest';

type RouteHistory = typeof import('./route-history');

/** As after a reload: the module reads the history that the page was loaded in. */
async function loadPage(): Promise<RouteHistory> {
  vi.resetModules();
  return import('./route-history');
}

const moveBy = (steps: number) =>
  new Promise((resolve) => {
    window.addEventListener('popstate', resolve, { once: true });
    window.history.go(steps);
  });

let page: RouteHistory;

beforeEach(async () => {
  window.history.replaceState(null, '', '/');
  page = await loadPage();
});

describe('back and forward', () => {
  const controls = () => Object.values(page.readHistoryControls());

  it('follow the user, and a reload', async () => {
    expect(controls()).toEqual([false, false]);
    for (const route of ['/chat/b', '/chat/c']) page.navigateTo(route);
    expect(controls()).toEqual([true, false]);
    await moveBy(-2);
    page.syncHistoryIndex();
    expect(controls()).toEqual([false, true]);
    page.navigateTo('/chat/d');
    expect(controls()).toEqual([true, false]);
    page = await loadPage();
    expect(controls()).toEqual([true, false]);
  });

  it('keep what others have stored with an entry', () => {
    window.history.replaceState({ scroll: 7 }, '', '/');
    page.ensureHistoryIndex();
    page.navigateTo('/agents');
    expect(window.history.state).toEqual({ scroll: 7, __vostrelHistoryIndex: 1 });
  });
});

it('tells of each change of route, and of no other', () => {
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
])('reads the prompt %s', (value, id) => {
  page.navigateTo(`/chat/c1?prompt=${encodeURIComponent(value)}`);
  expect(page.readRoutePromptId('c1')).toBe(id);
  expect(page.readRoutePromptId(null)).toBeNull();
});

it('knows an invitation', () => {
  page.navigateTo('/invite/t%201');
  expect(page.routeInviteToken()).toBe('t 1');
  page.navigateTo('/invite/');
  expect(page.isInviteRoute()).toBe(false);
});
