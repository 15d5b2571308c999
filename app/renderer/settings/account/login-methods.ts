import { createFence } from '../../../../base/common/fence';
import {
  type AuthErrorProvider,
  type AuthLoginError,
  parseAuthLoginError,
} from '../../../shared/auth-error';
import { linkLoginMethodErrorMessage } from '../../../shared/auth-login-error-message';
import { getSignInApi } from '../../services/platform/main-process';
import { authApi, type LoginProviders } from '../../services/session/auth-api';
import { onSessionChanged } from '../../services/session/on-session-changed';
import { createSnapshotStore } from '../../services/snapshot-store';

export const loginMethodNames: Record<AuthErrorProvider, string> = {
  github: 'GitHub',
  google: 'Google',
};

const NOT_LOADED = 'Could not load your login methods. Please try again.';

export interface KnownMethods {
  linked: LoginProviders;
  offered: LoginProviders;
}

interface LoginMethods {
  known: KnownMethods | null;
  error: string | null;
  /** The login method that the user is currently linking in the browser. */
  connecting: AuthErrorProvider | null;
}

/**
 * If linking a login method in the browser has failed, the page's address contains an error. Removes this error from
 * the address and returns it, or returns null if the address contains no error.
 */
function takeLinkErrorFromAddress(): { error: AuthLoginError | null } | null {
  const { pathname, search } = window.location;
  const query = new URLSearchParams(search);
  const code = query.get('auth_error');
  if (code === null) return null;
  const provider = query.get('provider') ?? undefined;
  query.delete('auth_error');
  query.delete('provider');
  const remainingQuery = query.size > 0 ? `?${query}` : '';
  window.history.replaceState(window.history.state, '', pathname + remainingQuery);
  return { error: parseAuthLoginError({ code, provider }) };
}

async function beginLink(provider: AuthErrorProvider): Promise<void> {
  const auth = getSignInApi();
  if (auth) return auth.beginLink(provider);
  const { pathname, search } = window.location;
  const { authorization_url } = await authApi.startLinkOAuth({
    provider,
    client_kind: 'web',
    return_to: pathname + search,
  });
  window.location.assign(authorization_url);
}

/** Keeps track of the login methods that are linked to an account, and links additional ones. */
export function createLoginMethodStore(email: string) {
  const { getSnapshot, subscribe, publish } = createSnapshotStore<LoginMethods>({
    known: null,
    error: null,
    connecting: null,
  });
  const change = (changes: Partial<LoginMethods>) =>
    publish((current) => ({ ...current, ...changes }));
  let loads = 0;
  let isOpeningBrowser = false;

  async function load(): Promise<void> {
    loads++;
    const isNewest = createFence(() => loads);
    try {
      const [linked, offered] = await Promise.all([
        authApi.getLoginMethods(),
        authApi.getProviders(),
      ]);
      if (!isNewest()) return;
      const { error } = getSnapshot();
      const knownMethods = { linked, offered };
      change({ known: knownMethods, connecting: null, error: error === NOT_LOADED ? null : error });
    } catch {
      if (isNewest()) change({ error: NOT_LOADED });
    }
  }

  const showLinkError = (error: AuthLoginError | null) =>
    change({ connecting: null, error: linkLoginMethodErrorMessage(error, email) });

  return {
    getSnapshot,
    subscribe,

    /** Keeps the login methods up to date until the returned function is called. */
    follow(): () => void {
      const returned = takeLinkErrorFromAddress();
      if (returned) showLinkError(returned.error);
      const reload = () => {
        if (!isOpeningBrowser) void load();
      };
      reload();
      window.addEventListener('focus', reload);
      const unsubscribeSession = onSessionChanged(reload);
      const unsubscribeErrors = getSignInApi()?.onLoginError(showLinkError);
      return () => {
        window.removeEventListener('focus', reload);
        unsubscribeSession();
        unsubscribeErrors?.();
      };
    },

    retry(): void {
      change({ error: null });
      void load();
    },

    async connect(provider: AuthErrorProvider): Promise<void> {
      // Increases the counter, so that responses to earlier requests for the login methods are ignored. They don't
      // contain the new method.
      loads++;
      change({ connecting: provider, error: null });
      isOpeningBrowser = true;
      try {
        await beginLink(provider);
      } catch {
        const error = `Could not start ${loginMethodNames[provider]} connection. Please try again.`;
        change({ connecting: null, error });
      }
      isOpeningBrowser = false;
    },
  };
}
