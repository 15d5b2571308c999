import type { AuthErrorProvider, AuthLoginError } from '../../shared/auth-error';
import type { OAuthTicketPayload } from '../session/desktop-session-supervisor';
import { type OAuthLoopbackServer, startOAuthLoopbackServer } from './oauth-loopback-server';
import { createRandomToken } from './pkce';
import {
  type AuthorizationTarget,
  type LoginAttempt,
  requestAuthorizationUrl,
} from './request-authorization';

export interface BrowserLoginOptions extends AuthorizationTarget {
  openUrl: (address: string) => Promise<void>;
  /** The time limit for signing in through the browser. */
  listenTimeoutMs?: number;
  onTicket: (payload: OAuthTicketPayload) => void;
  onError: (error: AuthLoginError) => void;
  /** Called when the sign-in in the browser has succeeded or failed, to bring the application to the front. */
  onReturn: () => void;
}

/** Manages signing in with the system browser. If the user starts again, only the latest sign-in counts. */
export function createBrowserLogin(options: BrowserLoginOptions) {
  let pending: LoginAttempt | null = null;
  /**
   * The local servers for the browser's callbacks. Those of earlier sign-ins keep running, so that their pages can say
   * that a newer sign-in has replaced them.
   */
  const servers = new Set<OAuthLoopbackServer>();

  const takeTicket = (ticket: string) => {
    const attempt = pending;
    if (!attempt) {
      console.warn(
        '[auth-deeplink] deliverTicketToSessionSupervisor: no pendingLogin — was begin-login called?',
      );
      return;
    }
    // The sign-in's ticket can be exchanged only once, so the pending sign-in is no longer needed.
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
        clientSessionId: createRandomToken(16),
        ticketCodeVerifier: createRandomToken(),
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
        address = await requestAuthorizationUrl(options, request);
        if (isSuperseded()) return;
        await options.openUrl(address);
      } catch (error) {
        if (isSuperseded()) return;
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
