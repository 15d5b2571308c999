/*
 * Runs `setupAuthIpc` with a fake shell and a stubbed cloud service, but with real HTTP requests
 * to the callback server. `setUp` records the body of each start request, `begin` calls the
 * sign-in channel as the window would, and `callBack` plays the browser by fetching the callback
 * URL from the latest recorded body. Outcomes are read from the `onOAuthTicket` mock, the messages
 * sent to the fake window and the answers of the IPC channels. The link parser and the development
 * login are also tested directly.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { authChannels, loginErrorChannels } from '../../shared/channels/auth';
import { createFakeDesktopShell } from '../../shell/fake';
import { parseDeepLink } from './deep-link';
import { performDevLogin, resolveConfiguredDevAuthProfile } from './dev-login';
import { collectLaunchLinks } from './launch-links';
import { type AuthIpcOptions, setupAuthIpc } from './setup-auth-ipc';

beforeEach(() => {
  for (const level of ['info', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
  vi.stubEnv('VOSTREL_PACKAGED', '0');
});
// Undoes the console spies and the environment stub, so that neither carries over into the next
// test.
afterEach(() => {
  vi.restoreAllMocks();
  vi.unstubAllEnvs();
});

interface StartBody {
  electron_callback_url: string;
  client_session_id: string;
  ticket_code_challenge: string;
  auth_error_contract_version: number;
}

/**
 * The given options are spread last and replace the defaults. A test that passes its own
 * `fetchImpl` therefore leaves `started` empty, and `callBack` has no address to use.
 */
async function setUp(options: Partial<AuthIpcOptions> = {}) {
  const shell = createFakeDesktopShell();
  const window = shell.windows.create({ title: 'Vostrel', width: 1200, height: 800 });
  // Waits for the page, because links that arrive while it loads are held back instead of being
  // sent at once.
  await window.contents.load('https://app/');
  const started: StartBody[] = [];
  const onOAuthTicket = vi.fn(async (_payload: unknown) => {});
  const cleanUp = setupAuthIpc({
    shell,
    apiBaseUrl: 'https://api.example',
    getMainWindow: () => window,
    focusMainWindow: () => window.show(),
    getAccessToken: async () => null,
    onOAuthTicket,
    openingLinks: collectLaunchLinks(shell.application, []),
    commandLine: [],
    fetchImpl: (async (_url: string, init: RequestInit) => {
      started.push(JSON.parse(String(init.body)));
      return new Response(JSON.stringify({ authorization_url: `https://login/${started.length}` }));
    }) as typeof fetch,
    ...options,
  });
  const begin = () => shell.call(authChannels.beginLogin, 'github');
  // Uses the global `fetch`, not the stub. The query is appended as it is, so `x?ticket=a`
  // lengthens the path and gets 404.
  const callBack = async (query: string, init?: RequestInit) => {
    const response = await fetch(`${started.at(-1)?.electron_callback_url}${query}`, init);
    return { status: response.status, text: await response.text() };
  };
  return { shell, window, started, onOAuthTicket, cleanUp, begin, callBack };
}

describe('a sign-in in the system browser', () => {
  it("rejects a callback URL that doesn't contain exactly one sign-in ticket", async () => {
    const { shell, window, started, onOAuthTicket, begin, callBack } = await setUp();
    await begin();
    expect(shell.opener.openedUrls).toEqual(['https://login/1']);
    // A normal sign-in has no access token and so sends contract version 2; adding a login method
    // would send 3.
    expect(started[0]).toMatchObject({ client_kind: 'electron', auth_error_contract_version: 2 });

    // All rows go to the same listener. A refusal must not close it, or the rows after it and the
    // valid ticket below would fail to connect.
    for (const [query, status, text] of [
      ['', 400, 'Missing or invalid callback result'],
      ['?ticket=a&auth_error=auth_failed', 400, 'Missing or invalid callback result'],
      ['?ticket=', 400, 'Missing or invalid ticket'],
      ['?ticket=a&ticket=b', 400, 'Missing or invalid ticket'],
      ['?ticket=a&provider=github', 400, 'Missing or invalid ticket'],
      ['?auth_error=oops', 400, 'Missing or invalid authentication error'],
      ['x?ticket=a', 404, 'Not found'],
    ] as const) {
      expect(await callBack(query)).toEqual({ status, text });
    }
    // The ticket is valid here, so only the method can be the reason for the refusal, and the
    // ticket isn't handed over.
    expect(await callBack('?ticket=a', { method: 'POST' })).toMatchObject({ status: 405 });

    const page = await callBack('?ticket=the-ticket');
    expect(page.status).toBe(200);
    expect(page.text).toContain('vostrel-dev://auth/return');
    // The ticket is handed over in the `after` step of the response, so it may not have arrived
    // when the page has.
    await vi.waitFor(() => expect(onOAuthTicket).toHaveBeenCalledOnce());
    const payload = onOAuthTicket.mock.calls[0]?.[0];
    // The session ID must be the one sent in the start request, which ties the ticket to this
    // attempt.
    expect(payload).toMatchObject({
      ticket: 'the-ticket',
      clientSessionId: started[0]?.client_session_id,
    });
    expect(window.isVisible()).toBe(true);
    // The first accepted result has closed the listener, so the request fails to connect instead
    // of getting a status.
    await expect(callBack('?ticket=again')).rejects.toThrow();
  });

  it("can't be completed by the browser page of an earlier sign-in attempt", async () => {
    const { shell, started, onOAuthTicket, begin } = await setUp();
    // Two calls at the same moment share one attempt: one start request and one opened page. The
    // later call starts a second attempt and makes the first outdated.
    await Promise.all([begin(), begin()]);
    expect(shell.opener.openedUrls).toHaveLength(1);
    expect(started).toHaveLength(1);
    await begin();
    const [first, second] = started.map((body) => body.electron_callback_url);
    const late = await fetch(`${first}?ticket=late`);
    expect(await late.text()).toContain('This page is from an earlier sign-in attempt.');
    expect(onOAuthTicket).not.toHaveBeenCalled();
    // The 400 for an empty query shows that the newer attempt is still listening after the late
    // callback to the older one.
    expect((await fetch(`${second}`)).status).toBe(400);
  });

  it('reports an error to the window, and keeps it until the window has shown it', async () => {
    const { shell, window, begin, callBack } = await setUp();
    await begin();
    const page = await callBack('?auth_error=account_exists&provider=google');
    expect(page.text).toContain('This email was registered with Google.');
    await vi.waitFor(() => expect(window.contents.sent).toHaveLength(1));
    const pending = await shell.call(loginErrorChannels.getPending);
    // The message and `getPending` carry the same envelope, so a window that missed the message
    // can still fetch the error and acknowledge it by its ID.
    expect(window.contents.sent[0]?.args).toEqual([pending]);
    // An unknown ID leaves the error in place, which is why the correct ID still succeeds on the
    // next line.
    expect(await shell.call(loginErrorChannels.acknowledge, 'another')).toBe(false);
    expect(await shell.call(loginErrorChannels.acknowledge, pending?.id ?? '')).toBe(true);
    expect(await shell.call(loginErrorChannels.getPending)).toBeNull();
  });

  // The first two errors are recognized by their `code` property. The last has none and falls back
  // to `auth_failed`.
  it.each([
    ['disk_full', Object.assign(new Error('no space left on device'), { code: 'ENOSPC' })],
    ['key_store_away', Object.assign(new Error('locked'), { code: 'key_store_away' })],
    ['auth_failed', new Error('The ticket is old.')],
  ])('reports "%s" to the window if the ticket cannot be exchanged', async (code, error) => {
    const { window, onOAuthTicket, begin, callBack } = await setUp();
    onOAuthTicket.mockRejectedValueOnce(error);
    await begin();
    await callBack('?ticket=a');
    await vi.waitFor(() =>
      expect(window.contents.sent[0]?.args).toMatchObject([{ error: { code } }]),
    );
  });

  it('reports the reason if it cannot start or the browser cannot be opened', async () => {
    const refused = await setUp({
      fetchImpl: (async () => new Response('Closed.', { status: 503 })) as typeof fetch,
    });
    await expect(refused.begin()).rejects.toThrow('/auth/oauth/start failed: 503 Closed.');
    const { shell, begin, callBack } = await setUp();
    shell.opener.failure = new Error('There is no browser.');
    await expect(begin()).rejects.toThrow('There is no browser.');
    // The callback server still answers, although opening the browser failed.
    expect(await callBack('?ticket=a')).toMatchObject({ status: 200 });
    // `getAccessToken` returns null in `setUp`, so linking is refused before a sign-in begins.
    await expect(shell.call(authChannels.beginLink, 'google')).rejects.toThrow(
      'Sign in before connecting a login method.',
    );
  });

  it('stops waiting after a timeout', async () => {
    const { begin, callBack } = await setUp({ listenTimeoutMs: 20 });
    await begin();
    // An empty query is refused with 400 and doesn't end the sign-in, so it can be repeated until
    // the listener has closed and `fetch` rejects.
    await vi.waitFor(() => expect(callBack('')).rejects.toThrow());
  });
});

describe('links that open the application', () => {
  it('are kept until the window has loaded and taken them', async () => {
    const { shell, window } = await setUp();
    const open = (link: string) =>
      shell.application.emit('second-launch', { arguments: ['--flag', link], workingFolder: '/' });
    // Isn't awaited yet, so that both links arrive while the page is loading.
    const loading = window.contents.load('https://app/');
    open('vostrel-dev://invite/first');
    // Replaces the first link, since one invitation is kept at a time. `a%20b` is decoded to `a
    // b`.
    open('vostrel-dev://invite/a%20b');
    expect(window.contents.sent).toEqual([]);
    await loading;
    expect(window.contents.sent).toEqual([
      { channel: 'auth:invite-link', args: [{ token: 'a b' }] },
    ]);
    // A token that doesn't match returns null and leaves the link waiting. The next call names no
    // token and takes it, after which nothing is left.
    expect(await shell.call(authChannels.consumePendingInviteLink, 'first')).toBeNull();
    expect(await shell.call(authChannels.consumePendingInviteLink)).toBe('a b');
    expect(await shell.call(authChannels.consumePendingInviteLink)).toBeNull();

    // Neither link adds a message: the first has another scheme, and a link with a ticket is
    // ignored unless the application is packaged.
    open('vostrel://invite/other-channel');
    open('vostrel-dev://auth/callback?ticket=stolen');
    expect(window.contents.sent).toHaveLength(1);
  });

  // Null means that the link is ignored. The broken escape `%E0%A4%A` can't be decoded, so the
  // token is kept as written. A conversation ID of 201 characters is refused.
  it.each([
    ['auth/return', { kind: 'return' }],
    ['auth/return?x=1', null],
    ['invite/%E0%A4%A', { kind: 'invite', token: '%E0%A4%A' }],
    ['invite/', null],
    ['invite:80/token', null],
    ['chat/c-1?prompt=p:1', { kind: 'prompt', link: { conversationId: 'c-1', promptId: 'p:1' } }],
    ['chat/c-1', null],
    ['chat/c-1?prompt=p#x', null],
    ['chat/a%2Fb?prompt=p', null],
    [`chat/${'c'.repeat(201)}?prompt=p`, null],
    ['elsewhere/x', null],
  ])('are parsed: %s becomes %j', (address, expected) => {
    expect(parseDeepLink(new URL(`vostrel-dev://${address}`))).toEqual(expected);
  });
});

// The address is remote in all three calls, yet each gets a different message. This pins the order
// of the checks: run mode, then profile name, then address.
it('signing in without a browser works only in development with a local service', async () => {
  const env = { VOSTREL_RUN_MODE: 'test' };
  const options = { apiBaseUrl: 'https://api.example', isPackaged: false, env };
  await expect(performDevLogin('host', { ...options, env: {} })).rejects.toThrow(
    'Local development login is only available in development builds.',
  );
  await expect(performDevLogin('root', options)).rejects.toThrow(
    'Unknown local development auth profile.',
  );
  await expect(performDevLogin('host', options)).rejects.toThrow(
    'Local development login is only available against a local backend.',
  );
  // Spaces around the configured name are trimmed.
  expect(resolveConfiguredDevAuthProfile({ VOSTREL_DEV_AUTH_PROFILE: ' host ' })).toBe('host');
});
