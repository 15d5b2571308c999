import { createHash } from 'node:crypto';
import { isSameSecret } from '../../../base/node/same-secret';
import { CloudError } from '../service-module';
import { createExpiringStore } from './expiring-store';

const TICKET_MS = 2 * 60 * 1000;

/** What a desktop kept of its request to sign in: only it can redeem the ticket. */
export interface DesktopKeys {
  clientSessionId: string;
  challenge: string;
}

interface Ticket extends DesktopKeys {
  accountId: string;
}

/** The way of a finished sign-in from the browser to the desktop that asked for it. */
export function createSignInTickets(now: () => number) {
  const tickets = createExpiringStore<Ticket>(TICKET_MS, now);

  return {
    issue: (accountId: string, desktop: DesktopKeys) => tickets.add({ accountId, ...desktop }),

    /** Answers the account; a ticket counts once. */
    redeem(id: string, clientSessionId: string, verifier: string): string {
      const ticket = tickets.take(id);
      const challenge = createHash('sha256').update(verifier).digest('base64url');
      if (
        !ticket ||
        !isSameSecret(clientSessionId, ticket.clientSessionId) ||
        !isSameSecret(challenge, ticket.challenge)
      ) {
        throw new CloudError(
          400,
          'invalid_ticket',
          'This sign-in has expired. Please sign in again.',
        );
      }
      return ticket.accountId;
    },
  };
}

export type SignInTickets = ReturnType<typeof createSignInTickets>;
