/*
 * Checks that an address leads to the right page and that its ID or token is decoded only once.
 */
import { expect, it } from 'vitest';
import { parseAppRoute } from './app-route';

const home = (conversationId: string | null = null) => ({ page: 'home', conversationId });
const invite = (inviteToken: string | null) => ({
  page: 'invite',
  conversationId: null,
  inviteToken,
});

// `a%2525` decodes to `a%25`, which the pattern for chat IDs rejects, so it stays encoded. Tokens
// aren't checked, so `a%20b%2Fc` becomes `a b/c`.
it.each([
  ['/', home()],
  ['/chat/', home()],
  ['/chat/c1?prompt=p1#end', home('c1')],
  ['/chat/team%3Ac1', home('team:c1')],
  ['/chat/a%2Fb', home('a%2Fb')],
  ['/chat/a%2525', home('a%2525')],
  ['/chat/%E0%A4%A', home('%E0%A4%A')],
  ['/settings?tab=a', { page: 'settings', conversationId: null }],
  ['/agents#x', { page: 'agents', conversationId: null }],
  ['/agents/more', home()],
  ['/invite/', invite(null)],
  ['/invite/a%20b%2Fc?x#y', invite('a b/c')],
  ['/invite/100%', invite('100%')],
])('parseAppRoute recognizes the page, and the ID or token, in %s', (path, route) => {
  expect(parseAppRoute(path)).toEqual(route);
});
