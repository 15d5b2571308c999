import { createHash, randomBytes, timingSafeEqual } from 'node:crypto';
import { getCookie, setCookie } from 'hono/cookie';
import { z } from 'zod';
import { AVATAR } from '../account/avatars';
import { type CloudArea, CloudError } from '../area';
import { refuseOtherUsers } from '../caller-checks';
import { readBody } from '../request-body';
import { servicePageHeaders } from '../service-page';
import {
  type Account,
  type Accounts,
  type LoginProvider,
  PROFILE_NAMES,
  type Profile,
} from './accounts';
import { expiredPage, profilePage } from './profile-page';
import type { Sessions, SessionTokens } from './sessions';

const LOGIN_MS = 10 * 60 * 1000;
const TICKET_MS = 2 * 60 * 1000;
/** The settings page takes files of 350,000 bytes, which the data URL makes a third longer. */
const LARGEST_AVATAR = 500_000;
const REFRESH_COOKIE = 'vostrel_refresh';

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
const shortText = z.string().trim().max(200).nullable();
const profileSchema = z.object({
  display_name: shortText.optional(),
  profession: shortText.optional(),
  avatar_url: z.string().nullable().optional(),
});
const devLoginSchema = z.object({ profile: z.enum(['host', 'collaborator']) });

interface Login {
  provider: LoginProvider;
  /** The account that gains a login method; null for a sign-in. */
  linkTo: string | null;
  /** The desktop's keys, or null for a page in a browser. */
  desktop: { clientSessionId: string; challenge: string } | null;
  returnTo: URL;
  expiresAt: number;
}

interface Ticket {
  accountId: string;
  clientSessionId: string;
  challenge: string;
  expiresAt: number;
}

const parseAddress = (text: string, page?: string) =>
  URL.canParse(text, page) ? new URL(text, page) : null;

/** A ticket goes nowhere but to a program that listens on this computer. */
export function desktopCallback(address: string): URL | null {
  const url = parseAddress(address);
  return url &&
    url.protocol === 'http:' &&
    url.hostname === '127.0.0.1' &&
    url.port !== '' &&
    url.username === '' &&
    url.password === '' &&
    url.search === '' &&
    url.hash === '' &&
    url.pathname.startsWith('/auth/callback/')
    ? url
    : null;
}

function refuseOtherThanPictures(avatar: string) {
  if (avatar.length <= LARGEST_AVATAR && AVATAR.test(avatar)) return;
  throw new CloudError(
    422,
    'invalid_picture',
    'This file can’t be your profile picture. Choose an image under 350 KB.',
  );
}

const sameText = (a: string, b: string) =>
  a.length === b.length && timingSafeEqual(Buffer.from(a), Buffer.from(b));

const publicUser = (account: Account) => ({
  id: account.id,
  primary_email: account.primary_email,
  display_name: account.display_name,
  avatar_url: account.avatar_url,
  profession: account.profession,
});

export interface SignInOptions {
  accounts: Accounts;
  sessions: Sessions;
  now(): number;
  address(): string;
  /** Web pages that may sign in with a cookie. */
  browserOrigins: string[];
  /** Whether a named profile may sign in without a click. */
  developmentLogin: boolean;
  onSignedOut(sessionId: string): void;
}

export function createSignIn(options: SignInOptions): CloudArea {
  const { accounts, sessions, now } = options;
  const logins = new Map<string, Login>();
  const tickets = new Map<string, Ticket>();

  function forgetExpired() {
    for (const held of [logins, tickets] as Map<string, { expiresAt: number }>[]) {
      for (const [id, { expiresAt }] of held) if (expiresAt <= now()) held.delete(id);
    }
  }

  /** A page names the place to return to by its path; the browser has told whose path it is. */
  function begin(
    body: z.output<typeof startSchema>,
    linkTo: string | null,
    page: string | undefined,
  ) {
    forgetExpired();
    const desktop = body.client_kind === 'electron';
    const returnTo = desktop
      ? desktopCallback(body.electron_callback_url)
      : parseAddress(body.return_to, page);
    if (!returnTo || (!desktop && !options.browserOrigins.includes(returnTo.origin))) {
      throw new CloudError(
        400,
        'invalid_callback',
        'The sign-in can only return to this computer.',
      );
    }
    const id = randomBytes(32).toString('base64url');
    logins.set(id, {
      provider: body.provider,
      linkTo,
      desktop: desktop
        ? { clientSessionId: body.client_session_id, challenge: body.ticket_code_challenge }
        : null,
      returnTo,
      expiresAt: now() + LOGIN_MS,
    });
    return { authorization_url: `${options.address()}/auth/sign-in/${id}` };
  }

  const openLogin = (id: string) => {
    forgetExpired();
    return logins.get(id) ?? null;
  };

  function choices(login: Login) {
    const linked = login.linkTo ? accounts.byId(login.linkTo) : null;
    const profiles = login.linkTo ? [linked?.profile] : PROFILE_NAMES;
    return profiles
      .filter((profile) => profile !== undefined)
      .map((profile) => accounts.byProfile(profile))
      .map((account) => ({
        profile: account.profile,
        name: account.display_name ?? account.primary_email,
        email: account.primary_email,
      }));
  }

  function newTicket(accountId: string, desktop: NonNullable<Login['desktop']>): string {
    const ticket = randomBytes(32).toString('base64url');
    tickets.set(ticket, { accountId, ...desktop, expiresAt: now() + TICKET_MS });
    return ticket;
  }

  function redeem(body: z.output<typeof exchangeSchema>): string {
    forgetExpired();
    const ticket = tickets.get(body.ticket);
    tickets.delete(body.ticket);
    const challenge = createHash('sha256').update(body.ticket_code_verifier).digest('base64url');
    if (
      !ticket ||
      !sameText(ticket.clientSessionId, body.client_session_id) ||
      !sameText(ticket.challenge, challenge)
    ) {
      throw new CloudError(
        400,
        'invalid_ticket',
        'This sign-in has expired. Please sign in again.',
      );
    }
    return ticket.accountId;
  }

  function userOf(accountId: string) {
    const account = accounts.byId(accountId);
    if (!account) throw new CloudError(401, 'not_signed_in', 'Sign in to continue.');
    return publicUser(account);
  }

  const sessionAnswer = (accountId: string, tokens: SessionTokens) => ({
    user: userOf(accountId),
    ...tokens,
  });

  return {
    name: 'sign-in',

    openRoutes(app) {
      app.get('/auth/providers', (c) => c.json({ google: true, github: true }));

      app.post('/auth/oauth/start', (c) =>
        c.json(begin(readBody(c, startSchema), null, c.req.header('Origin'))),
      );

      app.get('/auth/sign-in/:login', (c) => {
        const login = openLogin(c.req.param('login'));
        const headers = servicePageHeaders(login?.returnTo.origin);
        return login
          ? c.html(
              profilePage(c.req.path, choices(login), login.linkTo ? login.provider : null),
              200,
              headers,
            )
          : c.html(expiredPage(), 410, headers);
      });

      app.post('/auth/sign-in/:login', refuseOtherUsers, async (c) => {
        // A browser names the page that a form stands on: only ours may choose.
        if (c.req.header('Origin') !== new URL(c.req.url).origin) {
          throw new CloudError(403, 'origin_refused', 'Choose the profile on the sign-in page.');
        }
        const form = await c.req.parseBody().catch(() => {
          throw new CloudError(400, 'invalid_form', 'The form is not valid.');
        });
        const id = c.req.param('login');
        const login = openLogin(id);
        if (!login) return c.html(expiredPage(), 410, servicePageHeaders());
        const choice = choices(login).find(({ profile }) => profile === form.profile);
        logins.delete(id);
        const target = new URL(login.returnTo);
        if (!choice) {
          if (login.desktop) target.searchParams.set('auth_error', 'auth_cancelled');
          return c.redirect(target.href, 303);
        }
        const account = accounts.byProfile(choice.profile as Profile);
        accounts.linkMethod(account.id, login.provider);
        if (login.desktop) {
          target.searchParams.set('ticket', newTicket(account.id, login.desktop));
        } else {
          const tokens = await sessions.start(account.id);
          setCookie(c, REFRESH_COOKIE, tokens.refresh_token, {
            httpOnly: true,
            sameSite: 'Strict',
            path: '/auth',
          });
          target.hash = new URLSearchParams({
            access_token: tokens.access_token,
            expires_in: String(tokens.expires_in),
          }).toString();
        }
        return c.redirect(target.href, 303);
      });

      app.post('/auth/session/exchange', async (c) => {
        const accountId = redeem(readBody(c, exchangeSchema));
        return c.json(sessionAnswer(accountId, await sessions.start(accountId)));
      });

      if (options.developmentLogin) {
        app.post('/auth/dev-login', refuseOtherUsers, async (c) => {
          const { profile } = readBody(c, devLoginSchema);
          const { id } = accounts.byProfile(profile);
          return c.json(sessionAnswer(id, await sessions.start(id)));
        });
      }

      app.post('/auth/refresh', async (c) => {
        const given = readBody(c, refreshSchema).refresh_token;
        const cookie = getCookie(c, REFRESH_COOKIE);
        const tokens = await sessions.refresh(given ?? cookie ?? '');
        if (!tokens) {
          throw new CloudError(
            401,
            'session_ended',
            'Your session has ended. Please sign in again.',
          );
        }
        if (given) return c.json(tokens);
        setCookie(c, REFRESH_COOKIE, tokens.refresh_token, {
          httpOnly: true,
          sameSite: 'Strict',
          path: '/auth',
        });
        return c.json({ access_token: tokens.access_token, expires_in: tokens.expires_in });
      });

      app.post('/auth/logout', (c) => {
        const given = readBody(c, refreshSchema).refresh_token;
        const ended = sessions.end(given ?? getCookie(c, REFRESH_COOKIE) ?? '');
        if (ended) options.onSignedOut(ended);
        // An unknown token has no session left to end: signed out all the same.
        return c.body(null, 204);
      });
    },

    routes(app) {
      app.post('/auth/oauth/link/start', (c) =>
        c.json(begin(readBody(c, startSchema), c.get('caller').userId, c.req.header('Origin'))),
      );

      app.get('/auth/me', (c) => c.json({ user: userOf(c.get('caller').userId) }));

      app.patch('/auth/me', (c) => {
        const { userId } = c.get('caller');
        const changes = readBody(c, profileSchema);
        if (changes.avatar_url) refuseOtherThanPictures(changes.avatar_url);
        accounts.update(userId, changes);
        return c.json({ user: userOf(userId) });
      });

      app.get('/auth/me/login-methods', (c) => {
        const linked = accounts.loginMethods(c.get('caller').userId);
        return c.json({ github: linked.includes('github'), google: linked.includes('google') });
      });
    },
  };
}
