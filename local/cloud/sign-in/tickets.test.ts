import { expect, it } from 'vitest';
import { createSignInTickets } from './tickets';

it('refuse keys of the same length in other characters like any wrong ones', () => {
  const tickets = createSignInTickets(Date.now);
  const id = tickets.issue('ann', { clientSessionId: 'desktop-session-1', challenge: 'c' });
  expect(() => tickets.redeem(id, 'désktop-session-1', 'v')).toThrow('Please sign in again.');
});
