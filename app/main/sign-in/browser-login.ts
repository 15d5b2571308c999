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
  let activeServer: OAuthLoopbackServer | null = null;

  const closeServer = () => {
    activeServer?.close();
    activeServer = null;
  };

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
    const isPending = () => pending === attempt;
    return startOAuthLoopbackServer(
      {
        onTicket: (ticket) => {
          if (!isPending()) {
            console.info('[auth-loopback] ignoring ticket for a superseded login');
            return;
          }
          activeServer = null;
          takeTicket(ticket);
          options.onReturn();
        },
        onError: (error) => {
          if (!isPending()) {
            console.info('[auth-loopback] ignoring error for a superseded login');
            return;
          }
          activeServer = null;
          pending = null;
          options.onError(error);
          options.onReturn();
        },
        onTimeout: () => {
          if (isPending()) {
            pending = null;
            activeServer = null;
          }
          console.warn('[auth-loopback] login callback listener timed out');
        },
      },
      options.listenTimeoutMs,
    );
  };

  return {
    takeTicket,

    async begin(provider: AuthErrorProvider, accessToken: string | null): Promise<void> {
      closeServer();
      const attempt: LoginAttempt = {
        clientSessionId: randomToken(16),
        ticketCodeVerifier: randomToken(),
      };
      pending = attempt;
      let server: OAuthLoopbackServer | null = null;
      const isSuperseded = () => {
        if (pending === attempt) return false;
        server?.close();
        return true;
      };
      try {
        server = await listen(attempt);
        if (isSuperseded()) return;
        activeServer = server;
        const { callbackUrl } = server;
        const request = { provider, attempt, callbackUrl, accessToken };
        const address = await requestAuthorization(options, request);
        if (isSuperseded()) return;
        await options.openUrl(address);
      } catch (error) {
        if (isSuperseded()) return;
        closeServer();
        pending = null;
        throw error;
      }
    },

    close(): void {
      closeServer();
      pending = null;
    },
  };
}
