import { expect, it } from 'vitest';
import { createSignInTicketStore } from './tickets';

it('a sign-in ticket cannot be redeemed with a wrong key of the same length', () => {
  const tickets = createSignInTicketStore(Date.now);
  const id = tickets.issue('ann', { clientSessionId: 'desktop-session-1', challenge: 'c' });
  expect(() => tickets.redeem(id, 'désktop-session-1', 'v')).toThrow('Sign in again.');
});
