/*
 * Runs the client's connection flows against a fake cloud service and a fake clock, so that no
 * test really waits. `connect` fills the table of answers, builds a client around it and starts
 * the flow. Requests are noted in `asked` and pauses in `waits`, and a pause only moves `clock`
 * forward. The tests compare these records with the flow's result or error.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { AppConnectionClient } from './app-connection';

const FLOW = 'f'.repeat(43);
const PAGE = 'https://github.com/login/oauth/authorize?client_id=a';
const DEVICE = {
  flow_id: FLOW,
  user_code: 'ABCD-1234',
  verification_uri: 'https://github.com/login/device',
  expires_in: 600,
  interval: 5,
};
const CONNECTED = {
  configured: true,
  connected: true,
  state: 'connected',
  github_login: 'ada',
  github_user_id: 7,
};

type Answer = object | { status: number; code: string; headers?: Record<string, string> };

/**
 * The cloud service's responses by route. If a route has several, each request gets the next one, and the last one is
 * repeated.
 */
let answers: Record<string, Answer | Answer[]>;
/**
 * Holds each request as its Authorization header and route, such as "Bearer ann /device/poll", so
 * that a test can tell which account sent it.
 */
let asked: string[];
let waits: number[];
let account: string;
let clock: number;
/**
 * Runs within each pause, after the clock has moved, so that a test can change something in the
 * middle of a flow.
 */
let onWait: () => void;

beforeEach(() => {
  [account, clock, asked, waits] = ['ann', 0, [], []];
  onWait = () => {};
  vi.spyOn(Date, 'now').mockImplementation(() => clock);
});

function connect(
  mode: 'device' | 'web',
  own: typeof answers,
  signal = new AbortController().signal,
) {
  const away = { configured: true, connected: false, state: 'disconnected' };
  // A successful flow reads the status twice: the first answer picks the mode, and the second
  // confirms the connection.
  answers = { '': [{ ...away, connection_mode: mode }, CONNECTED], ...own };
  const fetch = async (url: string | URL | Request, options?: RequestInit) => {
    const route = String(url).replace('http://cloud/github/connection', '');
    asked.push(`${new Headers(options?.headers).get('Authorization')} ${route}`);
    const known = answers[route] ?? {};
    // Taking an answer removes it from the test's own array. The last one stays, so a flow that
    // keeps polling doesn't run out.
    const answer = Array.isArray(known) ? (known.length > 1 ? known.shift() : known[0]) : known;
    // Only a `code` at the top level makes an error response. `{ error: { code } }` is sent as a
    // normal body with status 200.
    if (!answer || !('code' in answer)) return Response.json(answer);
    const { status, headers, code } = answer as { status: number; code: string; headers?: object };
    return Response.json({ detail: { code } }, { status, headers: { ...headers } });
  };
  const client = new AppConnectionClient({
    apiBaseUrl: 'http://cloud',
    getAccountId: () => account,
    getAccessToken: async () => account,
    fetch: fetch as typeof globalThis.fetch,
    openUrl: async () => {},
    onDeviceApproval: () => {},
    async wait(milliseconds) {
      waits.push(milliseconds / 1000);
      clock += milliseconds;
      onWait();
      signal.throwIfAborted();
    },
  });
  return client.connect(signal);
}

const poll = '/device/poll';
const throttled = (seconds: string) => ({
  status: 429,
  code: 'GITHUB_DEVICE_THROTTLED',
  headers: { 'Retry-After': seconds },
});

it('connecting with a device code checks the approval at the requested interval', async () => {
  const pending = [{ pending: true }, { pending: true, retry_after: 7 }, throttled('10')];
  const answer = connect('device', {
    '/device/start': DEVICE,
    [poll]: [...pending, { pending: true, retry_after: 2.5 }, { connected: true }],
  });
  expect(await answer).toEqual(CONNECTED);
  // The first wait is the interval of 5. A pending answer without a delay keeps 5, then 7 and 10
  // are taken as requested, and 2.5 falls back to 5 because it isn't a whole number.
  expect(waits).toEqual([5, 5, 7, 10, 5]);
  expect(asked).not.toContain('Bearer ann /device/cancel');
});

it.each<[string, Answer | Answer[], string]>([
  ['was denied', { connected: false }, 'GitHub approval was denied or expired. Connect again.'],
  [
    'was never used',
    { pending: true, retry_after: 400 },
    'GitHub approval expired. Connect again.',
  ],
  ['expired during a rate limit', throttled('900'), 'GitHub approval expired. Connect again.'],
  [
    'can no longer be checked',
    { status: 503, code: 'SERVICE_UNAVAILABLE' },
    'GitHub approval could not be checked. Connect again for a new code.',
  ],
])(
  'connecting with a device code withdraws the code if it %s, and explains the failure',
  async (_, answer, reason) => {
    const connected = connect('device', { '/device/start': DEVICE, [poll]: answer });
    await expect(connected).rejects.toThrow(reason);
    expect(asked.at(-1)).toBe('Bearer ann /device/cancel');
    // No wait goes past the code's 600 seconds. With a requested delay of 400, the waits are 5,
    // 400 and the remaining 195.
    expect(clock).toBeLessThanOrEqual(600_000);
  },
);

it('a device code is withdrawn by the account that requested it, even if another account has signed in', async () => {
  // The switch happens during the first wait, when the client already holds ann's token, so the
  // withdrawal can still carry it.
  onWait = () => {
    account = 'bob';
  };
  const connected = connect('device', { '/device/start': DEVICE, [poll]: { pending: true } });
  await expect(connected).rejects.toThrow('Your Vostrel account changed.');
  expect(asked.at(-1)).toBe('Bearer ann /device/cancel');
});

it.each([
  { flow_id: 'f'.repeat(42) },
  { interval: 0 },
  { interval: 61 },
  { expires_in: 601 },
  { verification_uri: 'https://github.com/login/device/' },
])('connecting with a device code fails if the response contains %o', async (change) => {
  const connected = connect('device', { '/device/start': { ...DEVICE, ...change } });
  await expect(connected).rejects.toThrow('invalid GitHub approval request');
});

it('connecting through a web page opens only GitHub’s own page, and waits until the user has authorized the App', async () => {
  const start = { authorization_url: PAGE, flow_id: FLOW };
  const complete = [{ pending: true }, { connected: true }];
  expect(await connect('web', { '/start': start, '/complete': complete })).toEqual(CONNECTED);
  for (const url of [PAGE.replace('.com', '.org'), PAGE.replace('//', '//ada@'), 'no address']) {
    const connected = connect('web', { '/start': { ...start, authorization_url: url } });
    await expect(connected).rejects.toThrow('invalid GitHub authorization URL');
  }
  const refused = connect('web', { '/start': start, '/complete': { error: { code: 'DENIED' } } });
  await expect(refused).rejects.toThrow('was cancelled or failed');
});
