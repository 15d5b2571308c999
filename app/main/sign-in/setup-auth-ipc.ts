/*
 * Connects sign-in to the window: IPC calls start a browser login, and its ticket goes to
 * `onOAuthTicket` while its errors go to a store that the window reads. Links that open the
 * application take a second path through `handleDeepLink`, which sorts them into invitations,
 * prompts, tickets and plain returns. Errors, invitations and prompts each have their own store
 * holding the latest value, so one kind doesn't displace another. The returned function removes
 * the registrations and empties the stores.
 */
import { CleanUps } from '../../../base/common/clean-ups';
import { getErrorMessage } from '../../../base/common/message-of';
import type { AuthErrorCode, AuthErrorProvider } from '../../shared/auth-error';
import { authChannels, loginErrorChannels } from '../../shared/channels/auth';
import type { DesktopShell, Unsubscribe } from '../../shell';
import { resolveAppProtocolScheme } from '../release-configuration';
import type { OAuthTicketPayload } from '../session/desktop-session-supervisor';
import type { WindowGetter } from '../window/send-to-renderer';
import { createBrowserLogin } from './browser-login';
import { parseDeepLink } from './deep-link';
import type { LaunchLinks } from './launch-links';
import { registerLinkScheme } from './link-scheme';
import { createDeepLinkDelivery } from './pending-link';
import { createUnshownLoginErrorStore } from './pending-login-error';

export interface AuthIpcOptions {
  shell: Pick<DesktopShell, 'application' | 'channels' | 'opener'>;
  apiBaseUrl: string;
  /** The file with the key that identifies the user to the local cloud service. */
  keyFile?: string;
  getMainWindow: WindowGetter;
  focusMainWindow: () => void;
  /**
   * Called for each request to add a login method, so the token is the one valid at that moment.
   */
  getAccessToken: () => Promise<string | null>;
  /**
   * A rejection is shown to the window as a login error; the resolved value is ignored.
   */
  onOAuthTicket: (payload: OAuthTicketPayload) => Promise<unknown>;
  openingLinks: LaunchLinks;
  fetchImpl?: typeof fetch;
  /** The command line of this process. */
  commandLine?: string[];
  /** The time limit for signing in through the browser. */
  listenTimeoutMs?: number;
}

/** The errors on this computer that can prevent a sign-in, and the error codes that the window receives for them. */
const LOCAL_ERROR_CODES = new Map<unknown, AuthErrorCode>([
  ['ENOSPC', 'disk_full'],
  ['key_store_away', 'key_store_away'],
]);

/**
 * Registers the IPC channels for signing in through the system browser, and handles links that open the application.
 * Errors and links are kept until the window asks for them.
 */
export function setupAuthIpc({
  shell: { application, channels, opener },
  apiBaseUrl,
  keyFile,
  getMainWindow,
  focusMainWindow,
  getAccessToken,
  onOAuthTicket,
  openingLinks,
  fetchImpl,
  commandLine = process.argv,
  listenTimeoutMs,
}: AuthIpcOptions): Unsubscribe {
  const scheme = resolveAppProtocolScheme();
  const { isPackaged } = application;
  // Its methods use a closure and not `this`, so `publish` and `current` can be passed on below
  // without binding.
  const loginError = createUnshownLoginErrorStore(getMainWindow);
  const login = createBrowserLogin({
    apiBaseUrl: apiBaseUrl.replace(/\/+$/, ''),
    isPackaged,
    keyFile,
    fetchImpl,
    listenTimeoutMs,
    openUrl: (address) => opener.openUrl(address),
    onTicket(payload) {
      console.info('[auth-deeplink] delivering ticket to desktop session supervisor');
      // Isn't awaited, so this `catch` is where a failed exchange is handled.
      onOAuthTicket(payload).catch((error) => {
        console.error('[auth-deeplink] desktop session exchange failed', getErrorMessage(error));
        // `error?.code` also copes with a rejection without a value. A code that isn't in the map
        // becomes `auth_failed`.
        loginError.publish({ code: LOCAL_ERROR_CODES.get(error?.code) ?? 'auth_failed' });
      });
    },
    onError: loginError.publish,
    onReturn: focusMainWindow,
  });
  const inviteLink = createDeepLinkDelivery(getMainWindow, authChannels.onInviteLink, {
    noWindow: '[auth-deeplink] deliverInviteToRenderer: no main window',
    noPage: '[auth-deeplink] deliverInviteToRenderer: renderer is unavailable',
    queued: '[auth-deeplink] queued invite link until renderer is ready',
    delivered: '[auth-deeplink] delivering invite link to renderer',
  });
  // Has no log messages, so its deliveries are silent.
  const promptLink = createDeepLinkDelivery(getMainWindow, authChannels.onPromptLink);
  const cleanUps = new CleanUps();
  cleanUps.add(() => {
    login.close();
    loginError.forget();
    inviteLink.forget();
    promptLink.forget();
  });

  const begin = async (provider: AuthErrorProvider, accessToken: string | null) => {
    // Drops the error of the previous attempt, so that `getPending` doesn't return it during the
    // new one.
    loginError.forget();
    await login.begin(provider, accessToken);
  };

  const handleDeepLink = (address: string) => {
    console.info('[auth-deeplink] handleDeepLink called');
    let url: URL;
    try {
      url = new URL(address);
    } catch (error) {
      // Logs only the message, because the error itself contains the link, which may include a ticket.
      console.warn('[auth-deeplink] URL parse failed:', getErrorMessage(error));
      return;
    }
    // `url.protocol` includes the colon, so the scheme is compared with one added, such as
    // `vostrel-dev:`.
    if (url.protocol !== `${scheme}:`) {
      console.warn('[auth-deeplink] wrong protocol, expected', `${scheme}:`, 'got', url.protocol);
      return;
    }
    const link = parseDeepLink(url);
    // Unknown links, and tickets outside a packaged application, end here without bringing the
    // window forward.
    if (!link || (link.kind === 'ticket' && !isPackaged)) return;
    if (link.kind === 'invite') inviteLink.deliver({ token: link.token });
    if (link.kind === 'prompt') promptLink.deliver(link.link);
    if (link.kind === 'ticket') {
      if (!link.ticket) {
        console.warn('[auth-deeplink] no ticket in URL');
        return;
      }
      login.takeTicket(link.ticket);
    }
    // A link of kind `return` matches no branch above; focusing the window is its whole effect.
    focusMainWindow();
  };

  // Setup doesn't wait for this. If it fails, a warning is logged and the channels work all the
  // same.
  registerLinkScheme(application, scheme, commandLine).catch((error) => {
    console.warn('[auth-deeplink] could not register the link scheme', getErrorMessage(error));
  });

  // Each `handle` call returns its own removal, collected here. For the two consume channels, a
  // call without an expected value takes whatever waits, while a mismatch returns null and keeps
  // the link.
  cleanUps.add(
    channels.handle(authChannels.beginLogin, (_sender, provider) => begin(provider, null)),
    channels.handle(authChannels.beginLink, async (_sender, provider) => {
      const accessToken = await getAccessToken();
      // Thrown before `begin`, so an earlier login error stays available.
      if (!accessToken) throw new Error('Sign in before connecting a login method.');
      await begin(provider, accessToken);
    }),
    channels.handle(loginErrorChannels.getPending, loginError.current),
    channels.handle(loginErrorChannels.acknowledge, (_sender, id) => loginError.acknowledge(id)),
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
  // Comes after the stores and channels exist, because links that were already waiting may be
  // handled during this call.
  cleanUps.add(openingLinks.take(handleDeepLink));

  return cleanUps.run;
}
