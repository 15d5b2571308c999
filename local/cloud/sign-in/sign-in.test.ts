/*
 * Tests the whole sign-in over HTTP against a real service with a temporary data folder. The
 * helpers play the parts of the desktop application and the browser: start a login, submit the
 * profile form, take the ticket from the redirect and exchange it for tokens. Most tests share one
 * service in production mode, and therefore its accounts, while each begins its own login. The
 * last group starts a second service in development mode to cover web pages, which get a fragment
 * and a cookie instead of a ticket.
 */
import { execFile } from 'node:child_process';
import { createHash, randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdtemp, rm } from 'node:fs/promises';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { signWithLocalCloudKey } from '../../../base/node/sign-as-owner';
import { type CloudService, startCloudService } from '../cloud-service';
import { getSigningKeyFilePath } from '../data-folder';
import { parseDesktopCallback } from './sign-in';

/**
 * Stands in for the desktop application. It only has to accept connections, because the service
 * checks that something listens on the callback's port before it completes a sign-in.
 */
const desktop = createServer();
let callback: string;
let folder: string;
let service: CloudService;

beforeAll(async () => {
  // Port 0 lets the system pick a free port, which is known only after the server listens. The
  // callback URL is therefore built afterwards.
  await once(desktop.listen(0, '127.0.0.1'), 'listening');
  const { port } = desktop.address() as AddressInfo;
  callback = `http://127.0.0.1:${port}/auth/callback/${'a'.repeat(43)}`;
  folder = await mkdtemp(join(tmpdir(), 'cloud-'));
  service = await startCloudService({ dataFolder: folder, runMode: 'production' });
});
afterAll(async () => {
  desktop.close();
  // The service is closed before its data folder is deleted, so that it no longer uses the files.
  await service.close();
  await rm(folder, { recursive: true, force: true });
});

const post = (path: string, body: unknown, headers: Record<string, string> = {}) =>
  fetch(`${service.address}${path}`, {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
  });

/**
 * Submits the form as a browser would. Redirects aren't followed, because the tests read the
 * ticket or the error from the `Location` header.
 */
const choose = (url: string, profile: string, origin = service.address) =>
  fetch(url, {
    method: 'POST',
    headers: { Origin: origin },
    body: new URLSearchParams({ profile }),
    redirect: 'manual',
  });

/**
 * Starts a login as the desktop application does. The service receives only the hash of the
 * verifier, and the verifier itself stays with the caller until the exchange. The given headers
 * are applied last, so a test can replace the valid signature. If the service refuses the request,
 * `url` is undefined.
 */
async function beginLogin(path = '/auth/oauth/start', headers = {}, returnTo = callback) {
  const keys = {
    clientSessionId: randomBytes(16).toString('base64url'),
    verifier: randomBytes(32).toString('base64url'),
  };
  const ticket_code_challenge = createHash('sha256').update(keys.verifier).digest('base64url');
  const answer = await post(
    path,
    {
      provider: 'github',
      client_kind: 'electron',
      auth_error_contract_version: 2,
      client_session_id: keys.clientSessionId,
      ticket_code_challenge,
      electron_callback_url: returnTo,
    },
    {
      'X-Vostrel-Owner': await signWithLocalCloudKey(
        getSigningKeyFilePath(folder),
        ticket_code_challenge,
      ),
      ...headers,
    },
  );
  const { authorization_url } = (await answer.json()) as { authorization_url: string };
  return { ...keys, url: authorization_url };
}

const exchange = (login: { clientSessionId: string; verifier: string }, ticket: string) =>
  post('/auth/session/exchange', {
    ticket,
    client_session_id: login.clientSessionId,
    ticket_code_verifier: login.verifier,
  });

/**
 * Runs the complete flow. Each call creates a new session, but the account of a profile stays the
 * same.
 */
async function signIn(profile: string) {
  const login = await beginLogin();
  const target = new URL((await choose(login.url, profile)).headers.get('location') ?? '');
  const answer = await exchange(login, target.searchParams.get('ticket') ?? '');
  return (await answer.json()) as {
    user: { id: string; display_name: string };
    access_token: string;
    refresh_token: string;
  };
}

const refresh = async (token: string) => {
  const answer = await post('/auth/refresh', { refresh_token: token });
  const body = (await answer.json()) as { refresh_token: string; detail: string };
  return { status: answer.status, ...body };
};

describe('signing in through the system browser', () => {
  it('creates one session for the chosen profile, and only for the application that started the sign-in', async () => {
    const login = await beginLogin();
    const page = await (await fetch(login.url)).text();
    expect(page).toContain('host@vostrel.localhost');
    expect(page).toContain('collaborator@vostrel.localhost');

    const target = new URL((await choose(login.url, 'collaborator')).headers.get('location') ?? '');
    expect(target.origin + target.pathname).toBe(callback);
    expect([...target.searchParams.keys()]).toEqual(['ticket']);
    const ticket = target.searchParams.get('ticket') ?? '';

    const answer = await exchange(login, ticket);
    expect(answer.status).toBe(200);
    expect(await answer.json()).toMatchObject({
      user: { id: expect.any(String), primary_email: 'collaborator@vostrel.localhost' },
      access_token: expect.any(String),
      refresh_token: expect.any(String),
    });
    // A ticket works only once, even with the right verifier.
    expect((await exchange(login, ticket)).status).toBe(400);

    // A ticket from one login is presented with the session ID and verifier of another, which must
    // fail although the ticket itself is unused.
    const other = await beginLogin();
    const stolen = new URL((await choose(other.url, 'host')).headers.get('location') ?? '');
    const thief = await beginLogin();
    expect((await exchange(thief, stolen.searchParams.get('ticket') ?? '')).status).toBe(400);
  });

  it('tells the application if the user clicks “Cancel”', async () => {
    const login = await beginLogin();
    // An empty value matches no profile, just like the page's “Cancel” button.
    const target = new URL((await choose(login.url, '')).headers.get('location') ?? '');
    expect(Object.fromEntries(target.searchParams)).toEqual({ auth_error: 'auth_cancelled' });
    // Submitting the form has taken the login out of the store, so its page is gone too.
    expect((await fetch(login.url)).status).toBe(410);
  });

  it('fails if the application that started the sign-in is no longer waiting for the result', async () => {
    // Nothing is expected to listen on port 1, so the service's connection attempt fails and the
    // sign-in counts as expired.
    const login = await beginLogin(undefined, {}, 'http://127.0.0.1:1/auth/callback/a');
    const answer = await choose(login.url, 'host');
    expect(answer.status).toBe(410);
    expect(await answer.text()).toContain('This sign-in has expired');
  });

  it('refuses the choice of a profile if the request comes from another website', async () => {
    const login = await beginLogin();
    expect((await choose(login.url, 'host', 'http://evil.example')).status).toBe(403);
    expect((await choose(login.url, 'host', 'https://app.vostrel.localhost')).status).toBe(403);
    // This request has no `Origin` header at all, which is refused like a wrong one.
    expect((await fetch(login.url, { method: 'POST' })).status).toBe(403);
  });

  it('requires a request that is signed with the key of the cloud service', async () => {
    // The second signature is made with the right key but for another text, so it must not be
    // accepted for this challenge.
    for (const signature of [
      '',
      await signWithLocalCloudKey(getSigningKeyFilePath(folder), 'an earlier challenge'),
    ]) {
      const login = await beginLogin(undefined, { 'X-Vostrel-Owner': signature });
      expect(login.url).toBeUndefined();
    }
  });

  // Only root can start a process under another user ID, so the test is skipped elsewhere.
  it.runIf(process.platform === 'linux' && process.getuid?.() === 0)(
    'cannot be confirmed by other users of the computer',
    async () => {
      const login = await beginLogin();
      const choice = JSON.stringify({ Origin: service.address });
      // The `Origin` header is correct here, so the refusal must come from the check of the user.
      // The request is sent from two loopback addresses, since a program can choose either as its
      // own.
      const requests = `for (const localAddress of ['127.0.0.1', '127.0.0.2'])
        require('node:http').request('${login.url}', { method: 'POST', localAddress, headers: ${choice} },
          (answer) => console.log(answer.resume().statusCode)).end('profile=host');`;
      const [command, options] = [process.execPath, { uid: 65534, gid: 65534, cwd: '/' }];
      const { stdout } = await promisify(execFile)(command, ['-e', requests], options);
      expect(stdout).toBe('403\n403\n');
    },
  );

  it('returns only to programs on this computer', () => {
    // The near misses differ from the accepted address in one respect each, such as the host name,
    // a user name, the protocol or the path.
    for (const [address, accepted] of [
      ['http://127.0.0.1:41234/auth/callback/x', true],
      ['http://localhost:41234/auth/callback/x', false],
      ['http://127.0.0.1.evil.example:80/auth/callback/x', false],
      ['http://user@127.0.0.1:41234/auth/callback/x', false],
      ['https://127.0.0.1:41234/auth/callback/x', false],
      ['http://127.0.0.1:41234/elsewhere', false],
      ['javascript:alert(1)', false],
      ['', false],
    ] as const) {
      expect(parseDesktopCallback(address) !== null, address).toBe(accepted);
    }
  });

  it('adds another login method only to the signed-in account', async () => {
    const session = await signIn('host');
    const headers = { Authorization: `Bearer ${session.access_token}` };
    const login = await beginLogin('/auth/oauth/link/start', headers);
    expect(await (await fetch(login.url)).text()).not.toContain('collaborator@');
    // While linking, only the signed-in account is among the choices. Any other profile is treated
    // as a cancelled sign-in and not as an error page.
    const refused = await choose(login.url, 'collaborator');
    expect(refused.headers.get('location')).toContain('auth_error=auth_cancelled');
    expect((await post('/auth/oauth/link/start', {})).status).toBe(401);
  });

  it('is required in production, where the development sign-in is refused', async () => {
    expect((await post('/auth/dev-login', { profile: 'host' })).status).toBe(401);
  });
});

describe('a session', () => {
  it('accepts the previous refresh token until the new one was used once', async () => {
    const first = (await signIn('host')).refresh_token;
    // Both renewals use `first`, as if the first answer had been lost. Each adds a token whose
    // predecessor is `first`, and `first` stays valid.
    const lost = await refresh(first);
    const second = await refresh(first);
    expect([lost.status, second.status]).toEqual([200, 200]);

    // Using `second` proves that it arrived, so all other tokens of the session are deleted,
    // including `first` and `lost`. `third` is then added as its successor.
    const third = await refresh(second.refresh_token);
    expect(third.status).toBe(200);
    for (const old of [first, lost.refresh_token]) {
      expect(await refresh(old)).toMatchObject({
        status: 401,
        detail: 'Your session has ended. Sign in again.',
      });
    }
    // `second` stays valid through repeated use, because `third` hasn't been used yet. Once
    // `third` is used, `second` is refused.
    expect((await refresh(second.refresh_token)).status).toBe(200);
    expect((await refresh(second.refresh_token)).status).toBe(200);
    expect((await refresh(third.refresh_token)).status).toBe(200);
    expect((await refresh(second.refresh_token)).status).toBe(401);
  });

  it('ends for all its tokens when the user signs out', async () => {
    const session = await signIn('host');
    const headers = { Authorization: `Bearer ${session.access_token}` };
    const me = () => fetch(`${service.address}/auth/me`, { headers });
    expect(await (await me()).json()).toEqual({ user: session.user });
    const answer = await post('/auth/logout', { refresh_token: session.refresh_token });
    expect(answer.ok).toBe(true);
    // The access token hasn't reached its expiry time, but it is refused because its session no
    // longer exists.
    expect((await me()).status).toBe(401);
    expect((await refresh(session.refresh_token)).status).toBe(401);
  });
});

describe('a page of the development server in a browser', () => {
  const origin = 'http://127.0.0.1:5174';

  it('receives the access token in the URL fragment, and stays signed in through a cookie', async () => {
    // Needs its own service, because the shared one runs in production mode and has no development
    // origin.
    const dataFolder = await mkdtemp(join(tmpdir(), 'cloud-'));
    const development = await startCloudService({
      dataFolder,
      runMode: 'development',
      developmentOrigin: origin,
    });
    const send = (path: string, body: unknown, cookie = '') =>
      fetch(development.address + path, {
        method: 'POST',
        headers: { Origin: origin, Cookie: cookie },
        body: JSON.stringify(body),
      });
    const start = (return_to: string) =>
      send('/auth/oauth/start', { provider: 'google', client_kind: 'web', return_to });
    expect((await start('https://evil.example/')).status).toBe(400);
    expect((await start('https://app.vostrel.localhost/')).status).toBe(400);
    // An address that starts with two slashes looks like a path, but a browser would resolve it to
    // another host.
    expect((await start('//evil.example/')).status).toBe(400);

    // A plain path is accepted and resolved against the origin of the development server.
    const { authorization_url } = (await (await start('/chat?x=1')).json()) as {
      authorization_url: string;
    };
    // The form belongs to the service's page, so the `Origin` must be the service's address and
    // not that of the development server.
    const chosen = await choose(authorization_url, 'host', development.address);
    const target = new URL(chosen.headers.get('location') ?? '');
    expect(target.origin + target.pathname).toBe(`${origin}/chat`);
    // `slice(1)` removes the “#”. The refresh token must not appear in the fragment, where scripts
    // could read it.
    expect([...new URLSearchParams(target.hash.slice(1)).keys()]).toEqual([
      'access_token',
      'expires_in',
    ]);
    const cookie = chosen.headers.get('set-cookie') ?? '';
    expect(cookie).toMatch(/HttpOnly.*SameSite=Strict/);
    // Only the name and value are sent back, as a browser does, without the cookie's attributes.
    // The body has no refresh token, so the cookie alone identifies the session, and the answer
    // leaves the token out as well.
    const renewed = await send('/auth/refresh', undefined, cookie.split(';')[0]);
    expect(Object.keys((await renewed.json()) as object)).toEqual(['access_token', 'expires_in']);
    await development.close();
    await rm(dataFolder, { recursive: true, force: true });
  });
});
