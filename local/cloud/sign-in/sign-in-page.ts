import { once } from 'node:events';
import { connect } from 'node:net';
import type { Hono } from 'hono';
import { succeeds } from '../../../base/common/succeeds';
import { refuseOtherOsUsers } from '../request-checks';
import { type CloudEnvironment, CloudError } from '../service-module';
import { createServicePageHeaders } from '../service-page';
import { type AccountStore, type LoginProvider, PROFILE_NAMES } from './accounts';
import type { ExpiringStore } from './expiring-store';
import {
  type ProfileChoice,
  renderExpiredSignInPage,
  renderProfileChoicePage,
} from './profile-page';
import { writeRefreshCookie } from './refresh-cookie';
import type { SessionManager } from './sessions';
import type { DesktopKeys, SignInTicketStore } from './tickets';

/** A sign-in that was started and is waiting for the user to choose a profile. */
export interface Login {
  provider: LoginProvider;
  /** The account to which the user wants to add a login method. Null for a normal sign-in. */
  linkTo: string | null;
  /**
   * Values that prove later that this desktop application has started the sign-in. Null if the user signs in to a web
   * page.
   */
  desktop: DesktopKeys | null;
  returnTo: URL;
}

export interface SignInPageServices {
  accounts: AccountStore;
  sessions: SessionManager;
  logins: ExpiringStore<Login>;
  tickets: SignInTicketStore;
}

/**
 * Returns whether the desktop application is still waiting for this sign-in. The application may have ended, or may
 * have started a newer sign-in.
 */
async function isDesktopWaiting({ desktop, returnTo }: Login): Promise<boolean> {
  if (!desktop) return true;
  const socket = connect(Number(returnTo.port), returnTo.hostname);
  const isHeard = await succeeds(once(socket, 'connect'));
  socket.destroy();
  return isHeard;
}

function choicesFor(accounts: AccountStore, linkTo: string | null): ProfileChoice[] {
  const profiles = linkTo ? [accounts.byId(linkTo)?.profile] : PROFILE_NAMES;
  return profiles
    .filter((profile) => profile !== undefined)
    .map((profile) => accounts.byProfile(profile))
    .map((account) => ({
      profile: account.profile,
      name: account.display_name ?? account.primary_email,
      email: account.primary_email,
    }));
}

/**
 * Registers the sign-in page, on which the user chooses a profile. After the user has chosen one, the browser returns
 * to the application.
 */
export function registerSignInPage(
  app: Hono<CloudEnvironment>,
  { accounts, sessions, logins, tickets }: SignInPageServices,
): void {
  app.get('/auth/sign-in/:login', (c) => {
    const login = logins.read(c.req.param('login'));
    const headers = createServicePageHeaders(login?.returnTo.origin);
    if (!login) return c.html(renderExpiredSignInPage(), 410, headers);
    const choices = choicesFor(accounts, login.linkTo);
    const linking = login.linkTo ? login.provider : null;
    return c.html(renderProfileChoicePage(c.req.path, choices, linking), 200, headers);
  });

  app.post('/auth/sign-in/:login', refuseOtherOsUsers, async (c) => {
    // Prevents CSRF: accepts the form only if it was sent from the service's own page.
    if (c.req.header('Origin') !== new URL(c.req.url).origin) {
      throw new CloudError(
        403,
        'origin_refused',
        'Vostrel blocked a sign-in request from another web page. Return to Vostrel and sign in again.',
      );
    }
    const form = new URLSearchParams(c.get('body').toString());
    const login = logins.take(c.req.param('login'));
    if (!login || !(await isDesktopWaiting(login))) {
      return c.html(renderExpiredSignInPage(), 410, createServicePageHeaders());
    }
    const choices = choicesFor(accounts, login.linkTo);
    const choice = choices.find(({ profile }) => profile === form.get('profile'));
    const target = new URL(login.returnTo);
    if (!choice) {
      if (login.desktop) target.searchParams.set('auth_error', 'auth_cancelled');
      return c.redirect(target.href, 303);
    }
    const account = accounts.byProfile(choice.profile);
    accounts.linkMethod(account.id, login.provider);
    if (login.desktop) {
      target.searchParams.set('ticket', tickets.issue(account.id, login.desktop));
    } else {
      const tokens = await sessions.start(account.id);
      writeRefreshCookie(c, tokens.refresh_token);
      target.hash = new URLSearchParams({
        access_token: tokens.access_token,
        expires_in: String(tokens.expires_in),
      }).toString();
    }
    return c.redirect(target.href, 303);
  });
}
