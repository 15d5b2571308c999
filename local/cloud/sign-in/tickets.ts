import { createHash } from 'node:crypto';
import { isSameSecret } from '../../../base/node/same-secret';
import { CloudError } from '../service-module';
import { createExpiringStore } from './expiring-store';

const TICKET_MS = 2 * 60 * 1000;

/**
 * Identifies the desktop application that has started a sign-in. The browser returns a ticket for the finished sign-in,
 * which only this application can redeem.
 */
export interface DesktopKeys {
  clientSessionId: string;
  challenge: string;
}

interface Ticket extends DesktopKeys {
  accountId: string;
}

/**
 * Manages the tickets for signing in to the desktop application. When the user has signed in on a web page, the page
 * passes a ticket to the application, which exchanges it for a session.
 */
export function createSignInTicketStore(now: () => number) {
  const tickets = createExpiringStore<Ticket>(TICKET_MS, now);

  return {
    issue: (accountId: string, desktop: DesktopKeys) => tickets.add({ accountId, ...desktop }),

    /** Returns the account for which a ticket was issued. Each ticket can be redeemed only once. */
    redeem(id: string, clientSessionId: string, verifier: string): string {
      const ticket = tickets.take(id);
      const challenge = createHash('sha256').update(verifier).digest('base64url');
      const isValid =
        ticket !== null &&
        isSameSecret(clientSessionId, ticket.clientSessionId) &&
        isSameSecret(challenge, ticket.challenge);
      if (!isValid) {
        throw new CloudError(400, 'invalid_ticket', 'This sign-in has expired. Sign in again.');
      }
      return ticket.accountId;
    },
  };
}

export type SignInTicketStore = ReturnType<typeof createSignInTicketStore>;
