import { beforeEach, expect, it, vi } from 'vitest';
import { createFakeDesktopShell } from '../../shell/fake';
import { createTestAccessToken } from '../session/test-tokens';
import { setupTrustedRuntimeRequestForwarding } from './trusted-request-forwarding';

const API = 'https://api.example';
const READINESS = `${API}/config/credentials/readiness`;
const CHOICE = `${API}/config/model-routing/local-choice`;

let token: string | null;
let shell: ReturnType<typeof createFakeDesktopShell>;
const detection = (name: string) => ({ name }) as never;
const snapshot = { credentials: {}, metadata: { openai: { redacted_label: 'a...b' } } } as never;
const getCheckedSnapshot = vi.fn(async () => snapshot);
const detect = vi.fn(async (_account: string, isRouting: boolean) =>
  detection(isRouting ? 'routing' : 'current'),
);

beforeEach(() => {
  token = createTestAccessToken({ sub: 'ann' });
  shell = createFakeDesktopShell();
  detect.mockClear();
  setupTrustedRuntimeRequestForwarding(
    shell.sessions.window,
    `${API}/`,
    { VOSTREL_RUN_MODE: 'development', VOSTREL_DEV_SERVER_URL: 'http://127.0.0.1:5174' },
    {
      getAccessToken: () => token,
      getRuntimeId: () => 'runtime-1',
      sessionCredentials: {
        getCheckedSnapshot,
        getSessionCredentialSnapshot: async () => snapshot,
      },
      currentMachineDetectionState: detect,
      readMachineDetectionState: async () => detection('saved'),
    },
  );
});

const OWN = {
  Authorization: 'Bearer page',
  'X-VOSTREL-Provider-State': 'forged',
  'x-vostrel-validation-use-saved': '1',
  'X-Vostrel-Provider-openai-Secret': 'sk-1',
  'X-Vostrel-Provider-Other': 'kept',
};
const KEPT = { Authorization: 'Bearer page', 'X-Vostrel-Provider-Other': 'kept' };

/** Simulates a request from the window. Returns the decoded headers that the cloud service would receive. */
async function getSentHeaders(url: string, method = 'GET'): Promise<Record<string, unknown>> {
  const headers = await shell.sessions.window.headersFor({ url, method, headers: OWN });
  return Object.fromEntries(
    Object.entries(headers).map(([name, value]) => [
      name,
      /^X-Vostrel-.*-State$/.test(name)
        ? JSON.parse(Buffer.from(value, 'base64url').toString())
        : value,
    ]),
  );
}
const withStates = (machine: string) => ({
  ...KEPT,
  'X-Vostrel-Provider-State': { openai: { redacted_label: 'a...b' } },
  'X-Vostrel-Machine-State': { name: machine },
  'X-Vostrel-Origin-Runtime-Id': 'runtime-1',
});

it.each([
  ['a path that depends on the accounts', `${READINESS}?a=1`, 'GET', withStates('current')],
  ['the choice of a model', CHOICE, 'POST', withStates('routing')],
  ['a preflight', CHOICE, 'OPTIONS', KEPT],
  ['another path', `${API}/projects`, 'GET', KEPT],
  ['the path with a slash more', `${READINESS}/`, 'GET', KEPT],
  [
    'a path by way of the development server',
    'http://127.0.0.1:5174/qa-api/config/model-routing/local-choice',
    'POST',
    withStates('routing'),
  ],
  ['another server', 'https://other.example/config/credentials/readiness', 'GET', OWN],
])(
  "a request has the right headers about the user's accounts: %s",
  async (_, url, method, headers) => expect(await getSentHeaders(url, method)).toEqual(headers),
);

it('requests no longer contain information about an account after the user has signed out', async () => {
  detect.mockImplementationOnce(async () => {
    token = createTestAccessToken({ sub: 'bob' });
    return detection('of ann');
  });
  expect(await getSentHeaders(READINESS)).toEqual(KEPT);
  token = null;
  expect(await getSentHeaders(READINESS)).toEqual(KEPT);
});

it("requests to the cloud service contain the last known results if checking the user's accounts takes too long", async () => {
  vi.useFakeTimers();
  try {
    getCheckedSnapshot.mockImplementationOnce(() => new Promise(() => {}));
    detect.mockImplementation(() => new Promise(() => {}));
    const [quick, patient] = [getSentHeaders(READINESS), getSentHeaders(CHOICE, 'POST')];
    const settled = vi.fn();
    patient.then(settled);
    await vi.advanceTimersByTimeAsync(2000);
    expect(await quick).toEqual(withStates('saved'));
    await vi.advanceTimersByTimeAsync(30_000);
    expect(settled).not.toHaveBeenCalled();
  } finally {
    vi.useRealTimers();
  }
});
