import type { AuthErrorProvider, AuthLoginError } from '../../shared/auth-error';
import type { OAuthTicketPayload } from '../session/desktop-session-supervisor';
import { type OAuthLoopbackServer, startOAuthLoopbackServer } from './oauth-loopback-server';
import { randomToken } from './pkce';
import {
  type AuthorizationTarget,
  type LoginAttempt,
  requestAuthorization,
} from './request-authorization';

export interface BrowserLoginOptions extends AuthorizationTarget {
  openUrl: (address: string) => Promise<void>;
  /** How long a sign-in in the browser is waited for. */
  listenTimeoutMs?: number;
  onTicket: (payload: OAuthTicketPayload) => void;
  onError: (error: AuthLoginError) => void;
  /** The browser has brought a result: the user goes on in the application. */
  onReturn: () => void;
}

/** The sign-in under way in the system browser. The user may begin anew at any moment: the newest one counts. */
export function createBrowserLogin(options: BrowserLoginOptions) {
  let pending: LoginAttempt | null = null;
  /** Those of earlier attempts, too: their pages in the browser say what became of them. */
  const servers = new Set<OAuthLoopbackServer>();

  const takeTicket = (ticket: string) => {
    const attempt = pending;
    if (!attempt) {
      console.warn(
        '[auth-deeplink] deliverTicketToSessionSupervisor: no pendingLogin — was begin-login called?',
      );
      return;
    }
    // A ticket is good for one exchange.
    pending = null;
    options.onTicket({ ticket, ...attempt });
  };

  const listen = (attempt: LoginAttempt) => {
    const isCurrent = () => pending === attempt;
    return startOAuthLoopbackServer(
      {
        isCurrent,
        onTicket: (ticket) => {
          takeTicket(ticket);
          options.onReturn();
        },
        onError: (error) => {
          pending = null;
          options.onError(error);
          options.onReturn();
        },
        onTimeout: () => {
          if (isCurrent()) pending = null;
          console.warn('[auth-loopback] login callback listener timed out');
        },
      },
      options.listenTimeoutMs,
    );
  };

  return {
    takeTicket,

    async begin(provider: AuthErrorProvider, accessToken: string | null): Promise<void> {
      const attempt: LoginAttempt = {
        clientSessionId: randomToken(16),
        ticketCodeVerifier: randomToken(),
      };
      pending = attempt;
      let server: OAuthLoopbackServer | null = null;
      let address = '';
      const isSuperseded = () => {
        if (pending === attempt) return false;
        server?.close();
        return true;
      };
      try {
        server = await listen(attempt);
        if (isSuperseded()) return;
        servers.add(server);
        const { callbackUrl } = server;
        const request = { provider, attempt, callbackUrl, accessToken };
        address = await requestAuthorization(options, request);
        if (isSuperseded()) return;
        await options.openUrl(address);
      } catch (error) {
        if (isSuperseded()) return;
        // Where no browser opens, the user can still bring the page to one by hand.
        if (!address) {
          server?.close();
          pending = null;
        }
        throw error;
      }
    },

    close(): void {
      for (const server of servers) server.close();
      pending = null;
    },
  };
}
