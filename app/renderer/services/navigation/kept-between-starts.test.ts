/*
 * Covers the state that outlives a start of the application, along with chat session keys and
 * invitation links. The route test depends on its order of calls: the bridge is stubbed partway
 * through, and `localStorage` is emptied between remembering and restoring.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { stubBridge } from '../session/session-fixture';
import {
  chooseChatSessionKey,
  draftSessionProjectId,
  newDraftSessionKey,
} from './chat-session-key';
import { formerRouteKey, rememberDesktopRoute, restoreDesktopRoute } from './desktop-route';
import { deepLinkScheme, inviteDeepLinkUrl } from './invite-deep-link';

afterEach(() => {
  vi.unstubAllGlobals();
  localStorage.clear();
  sessionStorage.clear();
});

it('opens the application where its user left it', () => {
  // Runs before the bridge is stubbed, so nothing is remembered and the first restore gives `/`.
  rememberDesktopRoute('ada', '/chat/in-a-browser');
  stubBridge();
  expect(restoreDesktopRoute('ada', '/')).toBe('/');
  rememberDesktopRoute('ada', '/chat/c1?prompt=p');
  // This path fails the pattern for rememberable routes, so it leaves `/chat/c1` in place.
  rememberDesktopRoute('ada', '/settings');
  // The browser writes its storage late: a crash takes what is new in it.
  localStorage.clear();
  expect(restoreDesktopRoute('ada', '/')).toBe('/chat/c1');
  expect(restoreDesktopRoute('ada', '/agents')).toBe('/agents');
  expect(restoreDesktopRoute('bob', '/')).toBe('/');
  localStorage.setItem(formerRouteKey('bob'), '/chat/of-an-earlier-version');
  expect(restoreDesktopRoute('bob', '/')).toBe('/chat/of-an-earlier-version');
});

it.each([
  ['a conversation', 'c1', null, 'conversation:c0', 'conversation:c1'],
  ['a draft that has just become one', 'c1', 'c1', 'draft:p:1', 'draft:p:1'],
  ['the draft that is open', null, null, 'draft:p:1', 'draft:p:1'],
  ['a new chat', null, 'c1', 'draft:p:1', 'draft:fresh:2'],
])('shows %s', (_case, route, active, current, key) => {
  // With `c1` both in the route and active, the key `draft:p:1` stays, although a conversation now
  // exists. With no route but `c1` active, the fresh key is taken.
  expect(chooseChatSessionKey(route, active, current, 'draft:fresh:2')).toBe(key);
});

it('reads the project of a draft', () => {
  expect(draftSessionProjectId(newDraftSessionKey('p1'))).toBe('p1');
  expect(draftSessionProjectId(newDraftSessionKey(null))).toBeNull();
  // Undefined marks a key from which no project can be read, whereas null means a draft without a
  // project.
  expect(draftSessionProjectId('draft:cut')).toBeUndefined();
});

it('links an invitation to the application of its release', () => {
  expect([' Staging ', 'dev', 'local', 'production', ''].map(deepLinkScheme)).toEqual([
    'vostrel-staging',
    'vostrel-dev',
    'vostrel-dev',
    'vostrel',
    'vostrel',
  ]);
  // The slash must become `%2F`, or the token would split into two path segments.
  expect(inviteDeepLinkUrl('a b/c')).toBe('vostrel://invite/a%20b%2Fc');
});
