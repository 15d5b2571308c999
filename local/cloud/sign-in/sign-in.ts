import { z } from 'zod';
import { isSameSecret } from '../../../base/node/same-secret';
import { signWithLocalCloudKey } from '../../../base/node/sign-as-owner';
import { readBody } from '../request-body';
import { refuseOtherOsUsers, requireRequestFromCurrentOsUser } from '../request-checks';
import { CloudError, type CloudServiceModule } from '../service-module';
import type { AccountStore } from './accounts';
import { createExpiringStore } from './expiring-store';
import { readOwnProfile, registerOwnProfileRoutes } from './own-profile';
import { readRefreshCookie, writeRefreshCookie } from './refresh-cookie';
import type { SessionManager, SessionTokens } from './sessions';
import { type Login, registerSignInPage } from './sign-in-page';
import { createSignInTicketStore } from './tickets';

const LOGIN_MS = 10 * 60 * 1000;

const provider = z.enum(['github', 'google']);

const startSchema = z.discriminatedUnion('client_kind', [
  z.object({
    client_kind: z.literal('electron'),
    provider,
    auth_error_contract_version: z.union([z.literal(2), z.literal(3)]),
    client_session_id: z.string().min(16).max(200),
    ticket_code_challenge: z.string().length(43),
    electron_callback_url: z.string().max(500),
  }),
  z.object({ client_kind: z.literal('web'), provider, return_to: z.string().max(2000) }),
]);

const exchangeSchema = z.object({
  ticket: z.string().min(1),
  client_session_id: z.string().min(1),
  ticket_code_verifier: z.string().min(1),
});

const refreshSchema = z.object({ refresh_token: z.string().min(1).optional() });
const devLoginSchema = z.object({ profile: z.enum(['host', 'collaborator']) });

const parseAddress = (text: string, page?: string) =>
  URL.canParse(text, page) ? new URL(text, page) : null;

/**
 * Parses the address to which the browser returns after the sign-in. Returns null unless it belongs to a program on
 * this computer.
 */
export function parseDesktopCallback(address: string): URL | null {
  const url = parseAddress(address);
  if (!url) return null;
  const isOnThisComputer =
    url.protocol === 'http:' && url.hostname === '127.0.0.1' && url.port !== '';
  const isCallbackPath = url.pathname.startsWith('/auth/callback/');
  const hasOtherParts = [url.username, url.password, url.search, url.hash].some(Boolean);
  return isOnThisComputer && isCallbackPath && !hasOtherParts ? url : null;
}

export interface SignInOptions {
  accounts: AccountStore;
  sessions: SessionManager;
  now(): number;
  address(): string;
  /** The path of the key with which the desktop application signs its requests. */
  keyFile: string;
  /** The origins of web pages that may sign in with a cookie. */
  browserOrigins: string[];
  /**
   * Whether a request can sign in to any profile by its name, without the sign-in page. For development and tests only.
   */
  developmentLogin: boolean;
  onSignedOut(sessionId: string): void;
}

export function createSignInModule(options: SignInOptions): CloudServiceModule {
  const { accounts, sessions, now } = options;
  const logins = createExpiringStore<Login>(LOGIN_MS, now);
  const tickets = createSignInTicketStore(now);

  /**
   * Starts a sign-in, and returns the address of its page. If a web page starts it, `returnTo` is only a path, because
   * the origin is known from the request.
   */
  function startSignIn(
    body: z.output<typeof startSchema>,
    linkTo: string | null,
    page: string | undefined,
  ) {
    const desktop = body.client_kind === 'electron';
    const returnTo = desktop
      ? parseDesktopCallback(body.electron_callback_url)
      : parseAddress(body.return_to, page);
    if (!returnTo || (!desktop && !options.browserOrigins.includes(returnTo.origin))) {
      throw new CloudError(
        400,
        'invalid_callback',
        'Sign-in failed, because it was not started in the Vostrel app. Open Vostrel on your computer, and sign in there.',
      );
    }
    const id = logins.add({
      provider: body.provider,
      linkTo,
      desktop: desktop
        ? { clientSessionId: body.client_session_id, challenge: body.ticket_code_challenge }
        : null,
      returnTo,
    });
    return { authorization_url: `${options.address()}/auth/sign-in/${id}` };
  }

  /**
   * Refuses requests that aren't signed with the user's key. Otherwise, any program could pretend to be the desktop
   * application, and get access to the user's account.
   */
  async function requireOwnerSignature(challenge: string, signature = '') {
    const expected = await signWithLocalCloudKey(options.keyFile, challenge);
    if (isSameSecret(signature, expected)) return;
    throw new CloudError(
      403,
      'forbidden',
      'Sign-in failed, because Vostrel could not verify that you are the user who started it. Restart Vostrel, then try again.',
    );
  }

  const sessionAnswer = (accountId: string, tokens: SessionTokens) => ({
    user: readOwnProfile(accounts, accountId),
    ...tokens,
  });

  return {
    name: 'sign-in',

    openRoutes(app) {
      app.get('/auth/providers', (c) => c.json({ google: true, github: true }));

      // Refuses requests from other users of this computer. If another user started a sign-in and the current user
      // confirmed it, the other user would get access to the current user's account.
      app.post('/auth/oauth/start', refuseOtherOsUsers, async (c) => {
        const body = readBody(c, startSchema);
        // A web page has no access to the key, so it can't sign its request. Instead, the operating system must confirm
        // that the request comes from this user.
        if (body.client_kind === 'web') await requireRequestFromCurrentOsUser(c);
        else
          await requireOwnerSignature(body.ticket_code_challenge, c.req.header('X-Vostrel-Owner'));
        return c.json(startSignIn(body, null, c.req.header('Origin')));
      });

      registerSignInPage(app, { accounts, sessions, logins, tickets });

      app.post('/auth/session/exchange', async (c) => {
        const body = readBody(c, exchangeSchema);
        const accountId = tickets.redeem(
          body.ticket,
          body.client_session_id,
          body.ticket_code_verifier,
        );
        return c.json(sessionAnswer(accountId, await sessions.start(accountId)));
      });

      if (options.developmentLogin) {
        app.post('/auth/dev-login', refuseOtherOsUsers, async (c) => {
          await requireRequestFromCurrentOsUser(c);
          const { profile } = readBody(c, devLoginSchema);
          const { id } = accounts.byProfile(profile);
          return c.json(sessionAnswer(id, await sessions.start(id)));
        });
      }

      app.post('/auth/refresh', async (c) => {
        const given = readBody(c, refreshSchema).refresh_token;
        const cookie = readRefreshCookie(c);
        const tokens = await sessions.refresh(given ?? cookie ?? '');
        if (!tokens) {
          throw new CloudError(401, 'session_ended', 'Your session has ended. Sign in again.');
        }
        if (given) return c.json(tokens);
        writeRefreshCookie(c, tokens.refresh_token);
        return c.json({ access_token: tokens.access_token, expires_in: tokens.expires_in });
      });

      app.post('/auth/logout', (c) => {
        const refreshToken = readBody(c, refreshSchema).refresh_token;
        const endedSessionId = sessions.end(refreshToken ?? readRefreshCookie(c) ?? '');
        if (endedSessionId) options.onSignedOut(endedSessionId);
        return c.body(null, 204);
      });
    },

    routes(app) {
      registerOwnProfileRoutes(app, accounts);

      app.post('/auth/oauth/link/start', (c) =>
        c.json(
          startSignIn(readBody(c, startSchema), c.get('caller').userId, c.req.header('Origin')),
        ),
      );
    },
  };
}
