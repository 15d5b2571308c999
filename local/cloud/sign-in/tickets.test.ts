/*
 * Checks that a mismatched session ID ends in the ordinary ticket error.
 */
import { expect, it } from 'vitest';
import { createSignInTicketStore } from './tickets';

it('redeeming a sign-in ticket with a wrong session ID fails, even if the ID has the right length', () => {
  const tickets = createSignInTicketStore(Date.now);
  const id = tickets.issue('ann', { clientSessionId: 'desktop-session-1', challenge: 'c' });
  // Both IDs have 17 characters, but “é” takes two bytes in UTF-8, so their byte lengths differ.
  expect(() => tickets.redeem(id, 'désktop-session-1', 'v')).toThrow('Sign in again.');
});
