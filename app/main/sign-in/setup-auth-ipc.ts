import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import { CleanUps } from '../../../base/common/clean-ups';
import { messageOf } from '../../../base/common/message-of';
import { sendToCloud } from '../../../base/node/cloud-request';
import type {
  AuthErrorProvider,
  AuthLoginError,
  LoginErrorEnvelope,
} from '../../shared/auth-error';
import { authChannels, loginErrorChannels } from '../../shared/channels/auth';
import type { DesktopShell, Unsubscribe } from '../../shell';
import { redactUrl, resolveAppProtocolScheme } from '../release-configuration';
import type { OAuthTicketPayload } from '../session/desktop-session-supervisor';
import { serviceAway } from '../session/service-away';
import { sendToRenderer, type WindowGetter } from '../window/send-to-renderer';
import { parseDeepLink } from './deep-link';
import { type OAuthLoopbackServer, startOAuthLoopbackServer } from './oauth-loopback-server';
import type { OpeningLinks } from './opening-links';
import { createPendingLink } from './pending-link';
import { pkceChallenge, randomToken } from './pkce';

/** The keys of one sign-in; attempts are told apart by being this very record. */
interface LoginAttempt {
  clientSessionId: string;
  ticketCodeVerifier: string;
}

export interface AuthIpcOptions {
  shell: Pick<DesktopShell, 'application' | 'channels' | 'opener'>;
  apiBaseUrl: string;
  getMainWindow: WindowGetter;
  focusMainWindow: () => void;
  /** Only for linking a further login method. */
  getAccessToken: () => Promise<string | null>;
  onOAuthTicket: (payload: OAuthTicketPayload) => Promise<unknown>;
  openingLinks: OpeningLinks;
  fetchImpl?: typeof fetch;
  /** This process's own command line. */
  commandLine?: string[];
  /** How long a sign-in in the browser is waited for. */
  listenTimeoutMs?: number;
}

const REQUEST_TIMEOUT_MS = 15_000;
const SIGN_IN_CONTRACT = 2;
const LINK_CONTRACT = 3;

/** Unpackaged, the system has to start the same executable with the same script. */
export function resolveDevProtocolClientArgs(
  commandLine: string[],
  scheme: string,
): string[] | null {
  const script = commandLine[1];
  return script && !script.startsWith(`${scheme}://`) ? [resolve(script)] : null;
}

/**
 * Signs in through the system browser, and takes the links that open the application. What the
 * window must hear waits here until it asks.
 */
export function setupAuthIpc({
  shell: { application, channels, opener },
  apiBaseUrl,
  getMainWindow,
  focusMainWindow,
  getAccessToken,
  onOAuthTicket,
  openingLinks,
  fetchImpl = fetch,
  commandLine = process.argv,
  listenTimeoutMs,
}: AuthIpcOptions): Unsubscribe {
  const apiBase = apiBaseUrl.replace(/\/+$/, '');
  const scheme = resolveAppProtocolScheme();
  const { isPackaged } = application;
  let pendingLogin: LoginAttempt | null = null;
  let activeServer: OAuthLoopbackServer | null = null;
  let pendingLoginError: LoginErrorEnvelope | null = null;
  const inviteLink = createPendingLink(getMainWindow, authChannels.onInviteLink, {
    noWindow: '[auth-deeplink] deliverInviteToRenderer: no main window',
    noPage: '[auth-deeplink] deliverInviteToRenderer: renderer is unavailable',
    queued: '[auth-deeplink] queued invite link until renderer is ready',
    delivered: '[auth-deeplink] delivering invite link to renderer',
  });
  const promptLink = createPendingLink(getMainWindow, authChannels.onPromptLink);
  const cleanUps = new CleanUps();
  cleanUps.add(() => {
    closeActiveServer();
    pendingLogin = null;
    pendingLoginError = null;
    inviteLink.forget();
    promptLink.forget();
  });

  const closeActiveServer = () => {
    activeServer?.close();
    activeServer = null;
  };

  const publishLoginError = (error: AuthLoginError) => {
    pendingLoginError = { id: randomUUID(), error };
    const window = getMainWindow();
    if (!window) {
      console.warn('[auth-loopback] deliverLoginErrorToRenderer: no main window');
      return;
    }
    console.info('[auth-loopback] delivering login error to renderer', { code: error.code });
    if (!sendToRenderer(window, loginErrorChannels.raised, pendingLoginError)) {
      console.warn('[auth-loopback] renderer unavailable; retaining login error for replay');
    }
  };

  const deliverTicket = (ticket: string) => {
    const attempt = pendingLogin;
    if (!attempt) {
      console.warn(
        '[auth-deeplink] deliverTicketToSessionSupervisor: no pendingLogin — was begin-login called?',
      );
      return;
    }
    // A ticket is good for one exchange.
    pendingLogin = null;
    console.info('[auth-deeplink] delivering ticket to desktop session supervisor');
    onOAuthTicket({ ticket, ...attempt }).catch((error) => {
      console.error('[auth-deeplink] desktop session exchange failed', messageOf(error));
      publishLoginError({ code: 'auth_failed' });
    });
  };

  const listenForBrowser = (attempt: LoginAttempt) => {
    const isPending = () => pendingLogin === attempt;
    return startOAuthLoopbackServer(
      {
        onTicket: (ticket) => {
          if (!isPending()) {
            console.info('[auth-loopback] ignoring ticket for a superseded login');
            return;
          }
          activeServer = null;
          deliverTicket(ticket);
          focusMainWindow();
        },
        onError: (error) => {
          if (!isPending()) {
            console.info('[auth-loopback] ignoring error for a superseded login');
            return;
          }
          activeServer = null;
          pendingLogin = null;
          publishLoginError(error);
          focusMainWindow();
        },
        onTimeout: () => {
          if (isPending()) {
            pendingLogin = null;
            activeServer = null;
          }
          console.warn('[auth-loopback] login callback listener timed out');
        },
      },
      listenTimeoutMs,
    );
  };

  const callOAuthStart = async (
    provider: AuthErrorProvider,
    attempt: LoginAttempt,
    callbackUrl: string,
    accessToken: string | null,
  ): Promise<string> => {
    const path = accessToken ? '/auth/oauth/link/start' : '/auth/oauth/start';
    const loggedBase = redactUrl(apiBase);
    console.info('[auth] begin-login backend target', {
      isPackaged,
      provider,
      apiBase: loggedBase,
      requestUrl: redactUrl(apiBase + path),
    });
    try {
      const body = {
        provider,
        client_kind: 'electron',
        auth_error_contract_version: accessToken ? LINK_CONTRACT : SIGN_IN_CONTRACT,
        client_session_id: attempt.clientSessionId,
        ticket_code_challenge: pkceChallenge(attempt.ticketCodeVerifier),
        electron_callback_url: callbackUrl,
      };
      const response = await sendToCloud(
        apiBase,
        path,
        { method: 'POST', body, accessToken, timeoutMs: REQUEST_TIMEOUT_MS },
        fetchImpl,
      ).catch(serviceAway);
      if (!response.ok) {
        console.error('[auth] begin-login failed', {
          apiBase: loggedBase,
          status: response.status,
        });
        throw new Error(`${path} failed: ${response.status} ${await response.text()}`);
      }
      const { authorization_url: address } = (await response.json()) as {
        authorization_url: string;
      };
      const host = URL.canParse(address) ? new URL(address).host : null;
      console.info('[auth] begin-login success', { provider, apiBase: loggedBase, host });
      return address;
    } catch (error) {
      console.error('[auth] begin-login error', { apiBase: loggedBase, error: messageOf(error) });
      throw error;
    }
  };

  const begin = async (provider: AuthErrorProvider, accessToken: string | null) => {
    closeActiveServer();
    pendingLoginError = null;
    const attempt: LoginAttempt = {
      clientSessionId: randomToken(16),
      ticketCodeVerifier: randomToken(),
    };
    pendingLogin = attempt;
    let server: OAuthLoopbackServer | null = null;
    // The user may press the button again at any moment; the newest attempt alone goes on.
    const isSuperseded = () => {
      if (pendingLogin === attempt) return false;
      server?.close();
      return true;
    };
    try {
      server = await listenForBrowser(attempt);
      if (isSuperseded()) return;
      activeServer = server;
      const address = await callOAuthStart(provider, attempt, server.callbackUrl, accessToken);
      if (isSuperseded()) return;
      await opener.openUrl(address);
    } catch (error) {
      if (isSuperseded()) return;
      closeActiveServer();
      pendingLogin = null;
      throw error;
    }
  };

  const handleDeepLink = (address: string) => {
    console.info('[auth-deeplink] handleDeepLink called');
    let url: URL;
    try {
      url = new URL(address);
    } catch (error) {
      // Only the message: the error itself carries the link, and with it perhaps a ticket.
      console.warn('[auth-deeplink] URL parse failed:', messageOf(error));
      return;
    }
    if (url.protocol !== `${scheme}:`) {
      console.warn('[auth-deeplink] wrong protocol, expected', `${scheme}:`, 'got', url.protocol);
      return;
    }
    const link = parseDeepLink(url);
    if (!link || (link.kind === 'ticket' && !isPackaged)) return;
    if (link.kind === 'invite') inviteLink.deliver({ token: link.token });
    if (link.kind === 'prompt') promptLink.deliver(link.link);
    if (link.kind === 'ticket') {
      if (!link.ticket) {
        console.warn('[auth-deeplink] no ticket in URL');
        return;
      }
      deliverTicket(link.ticket);
    }
    focusMainWindow();
  };

  const registerScheme = async () => {
    const launchArguments = isPackaged ? null : resolveDevProtocolClientArgs(commandLine, scheme);
    if (!isPackaged && !launchArguments) return;
    const launch = launchArguments
      ? { executable: process.execPath, arguments: launchArguments }
      : undefined;
    const registered = await application.registerLinkScheme(scheme, launch);
    console.info('[auth-deeplink] registered link scheme', {
      mode: isPackaged ? 'packaged' : 'development',
      registered,
      scheme,
      launchArguments: launchArguments !== null,
    });
    const isDefault = await application.isLinkSchemeHandler(scheme);
    console.info('[auth-deeplink] default link handler', isDefault);
  };
  registerScheme().catch((error) => {
    console.warn('[auth-deeplink] could not register the link scheme', messageOf(error));
  });

  cleanUps.add(
    channels.handle(authChannels.beginLogin, (_sender, provider) => begin(provider, null)),
    channels.handle(authChannels.beginLink, async (_sender, provider) => {
      const accessToken = await getAccessToken();
      if (!accessToken) throw new Error('Sign in before connecting a login method.');
      await begin(provider, accessToken);
    }),
    channels.handle(loginErrorChannels.getPending, () => pendingLoginError),
    channels.handle(loginErrorChannels.acknowledge, (_sender, id) => {
      if (!pendingLoginError || pendingLoginError.id !== id) return false;
      pendingLoginError = null;
      return true;
    }),
    channels.handle(
      authChannels.consumePendingInviteLink,
      (_sender, expected) =>
        inviteLink.consume(({ token }) => !expected || token === expected)?.token ?? null,
    ),
    channels.handle(authChannels.consumePendingPromptLink, (_sender, expected) =>
      promptLink.consume(
        (link) =>
          !expected ||
          (link.conversationId === expected.conversationId && link.promptId === expected.promptId),
      ),
    ),
  );
  cleanUps.add(openingLinks.take(handleDeepLink));

  return cleanUps.run;
}
