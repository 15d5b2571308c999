import { expect, it } from 'vitest';
import { createSignInTickets } from './tickets';

it('tickets cannot be redeemed with a wrong key that has the same length but other characters', () => {
  const tickets = createSignInTickets(Date.now);
  const id = tickets.issue('ann', { clientSessionId: 'desktop-session-1', challenge: 'c' });
  expect(() => tickets.redeem(id, 'désktop-session-1', 'v')).toThrow('Sign in again.');
});
