/*
 * Checks the navigation state that is stored or encoded as text: the last route of each user, the
 * session keys of chats and drafts, and the links for invitations. Restoring a route looks first
 * in the user's unsent texts and then under the legacy `localStorage` key, and the first test goes
 * through both sources.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { stubMainProcessBridge } from '../session/session-fixture';
import {
  chooseChatSessionKey,
  draftSessionProjectId,
  newDraftSessionKey,
} from './chat-session-key';
import {
  getLegacyRouteStorageKey,
  rememberDesktopRoute,
  restoreDesktopRoute,
} from './desktop-route';
import { deepLinkScheme, inviteDeepLinkUrl } from './invite-deep-link';

afterEach(() => {
  // Stubbed globals and stored entries would otherwise leak into the next test.
  vi.unstubAllGlobals();
  localStorage.clear();
  sessionStorage.clear();
});

it('after a restart, the application opens the user’s last chat', () => {
  // The main process bridge isn't stubbed yet, so this call returns without storing anything.
  rememberDesktopRoute('ada', '/chat/in-a-browser');
  stubMainProcessBridge();
  expect(restoreDesktopRoute('ada', '/')).toBe('/');
  rememberDesktopRoute('ada', '/chat/c1?prompt=p');
  rememberDesktopRoute('ada', '/settings');
  // Simulates a crash, which can lose the latest changes to the browser's storage.
  localStorage.clear();
  // `localStorage` is empty here, so the route must come from the user's unsent texts. It has lost
  // its query, and `/settings` didn't replace it.
  expect(restoreDesktopRoute('ada', '/')).toBe('/chat/c1');
  expect(restoreDesktopRoute('ada', '/agents')).toBe('/agents');
  expect(restoreDesktopRoute('bob', '/')).toBe('/');
  // Nothing was remembered for `bob`, so the restore falls back to this key, which contains the
  // user ID.
  localStorage.setItem(getLegacyRouteStorageKey('bob'), '/chat/of-an-earlier-version');
  expect(restoreDesktopRoute('bob', '/')).toBe('/chat/of-an-earlier-version');
});

it.each([
  ['the session of the chat in the route', 'c1', null, 'conversation:c0', 'conversation:c1'],
  ['the session of a draft that has just become a chat', 'c1', 'c1', 'draft:p:1', 'draft:p:1'],
  ['the open draft if no chat is open', null, null, 'draft:p:1', 'draft:p:1'],
  ['a new draft if the user leaves a chat', null, 'c1', 'draft:p:1', 'draft:fresh:2'],
])(
  'chooseChatSessionKey returns the key of the chat or draft to display: %s',
  (_case, route, active, current, key) => {
    // The arguments are the chat in the route, the active chat, the current key and the key to use
    // for a new draft.
    expect(chooseChatSessionKey(route, active, current, 'draft:fresh:2')).toBe(key);
  },
);

it('draftSessionProjectId returns the project ID from the session key of a new chat', () => {
  expect(draftSessionProjectId(newDraftSessionKey('p1'))).toBe('p1');
  expect(draftSessionProjectId(newDraftSessionKey(null))).toBeNull();
  expect(draftSessionProjectId('draft:cut')).toBeUndefined();
});

it('invitation links use the URL scheme of the application’s release channel', () => {
  // ` Staging ` shows that case and outer spaces don't matter, and `production` that an unlisted
  // name gets the plain scheme.
  expect([' Staging ', 'dev', 'local', 'production', ''].map(deepLinkScheme)).toEqual([
    'vostrel-staging',
    'vostrel-dev',
    'vostrel-dev',
    'vostrel',
    'vostrel',
  ]);
  // Uses the default environment, so it expects the test window's settings to name neither staging
  // nor development.
  expect(inviteDeepLinkUrl('a b/c')).toBe('vostrel://invite/a%20b%2Fc');
});
