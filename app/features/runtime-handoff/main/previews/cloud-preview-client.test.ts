/*
 * Tests `CloudPreviewClient` against a real HTTP server on this computer, which plays both the
 * cloud service and a preview's public address. Each test gets a new `Cloud`, sets its fields to
 * shape the answers, and judges the client mainly by the requests that arrived. Where timing
 * matters, a test holds one request back, waits until it has arrived, acts, and then releases it.
 */
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { eventually } from '../../../../../tests/eventually';
import type { PortablePreviewConfig } from '../../contract/runtime-handoff';
import { CloudPreviewClient } from './cloud-preview-client';

const config: PortablePreviewConfig = {
  version: 1,
  cwdRelative: '.',
  argv: ['npm', 'run', 'dev'],
  expectedUrl: '',
  readinessCheck: { type: 'http' },
};

/** Simulates the cloud service, and the public address of a sandbox's preview. */
class Cloud {
  readonly requests: string[] = [];
  readonly registered: string[] = [];
  /** The status codes that the public address returns, one after the other. The last one is repeated. */
  statuses = [200];
  phase = 'running';
  livesFor = 3_600_000;
  token: string | null = 'first';
  /** Delays the response to a request. */
  hold: (request: string) => Promise<void> = async () => {};
  private grants = 0;
  private readonly server: Server = createServer(async (request, response) => {
    // Shortens the entries: a POST to `/runtime-handoff/c/preview/url` becomes `POST url`.
    // Requests to the public address keep their full path.
    const line = `${request.method} ${request.url}`.replace('/runtime-handoff/c/preview/', '');
    // Recorded before the delay, so that a test can see a request whose answer is still held back.
    this.requests.push(line);
    await this.hold(line);
    if (line.startsWith('GET /public')) {
      // Uses up the list except for its last entry: `[503, 200]` answers 503 once and 200 from
      // then on.
      const [status = 200] = this.statuses;
      if (this.statuses.length > 1) this.statuses.shift();
      response.writeHead(status).end();
      return;
    }
    if (line.endsWith('/start')) this.phase = 'running';
    const { phase, livesFor, address } = this;
    // The client is expected to combine this local address with the granted one: the path
    // `/public/app` on the host of the grant.
    const state = { phase, expectedUrl: 'http://127.0.0.1:3000/public/app' };
    // Only a request for an address raises the number, so the grants are called `g1`, `g2` and so
    // on in the order they were issued.
    if (line === 'POST url') this.grants += 1;
    const grant = {
      previewUrl: `${address}/public`,
      grantId: `g${this.grants}`,
      expiresAt: new Date(Date.now() + livesFor).toISOString(),
    };
    response.end(JSON.stringify(line === 'POST url' ? grant : { success: true, state }));
  });
  client!: CloudPreviewClient;

  get address(): string {
    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}`;
  }

  async start(): Promise<void> {
    // Port 0 lets the system choose a free port. It is known only once the server is listening, so
    // the client is created after that.
    this.server.listen(0, '127.0.0.1');
    await once(this.server, 'listening');
    this.client = new CloudPreviewClient({
      apiBaseUrl: this.address,
      // Reads the field on each call, so a test changes the sign-in by assigning `token`.
      getAccessToken: async () => this.token,
      registerPreviewUrl: (id, url) => this.registered.push(`${id} ${url}`),
    });
  }

  count = (line: string) => this.requests.filter((one) => one === line).length;

  /**
   * Delays the answers to one kind of request until the returned function is called. Later
   * requests of that kind pass without delay, because the promise is then already resolved.
   */
  holdBack(line: string): () => void {
    let release = () => {};
    const released = new Promise<void>((go) => {
      release = go;
    });
    this.hold = async (request) => {
      if (request === line) await released;
    };
    return release;
  }

  stop(): void {
    this.server.close();
    // `close` only stops new connections, so the open ones are ended separately.
    this.server.closeAllConnections();
  }
}

let cloud: Cloud;
const connect = () => cloud.client.connect('c');

beforeEach(async () => {
  cloud = new Cloud();
  await cloud.start();
});
afterEach(() => cloud.stop());

it('CloudPreviewClient returns the same address to all callers while it is valid', async () => {
  // Both calls start before either has an address, so they must share one request and receive the
  // same object.
  const [one, other] = await Promise.all([connect(), connect()]);
  expect(one).toMatchObject({ previewUrl: `${cloud.address}/public/app`, reused: false });
  expect(other).toBe(one);
  expect(cloud.registered).toEqual([`c ${cloud.address}/public`]);
  expect(await connect()).toMatchObject({ reused: true });
  expect(cloud.count('POST url')).toBe(1);

  // An address belongs to the token it was granted for. A new token leads to `g2`, and `g1` is
  // revoked, possibly only after `connect` has returned.
  cloud.token = 'second';
  expect(await connect()).toMatchObject({ reused: false });
  await eventually(() => expect(cloud.count('DELETE url/g1')).toBe(1));
  // Four minutes of validity are too few for reuse. The token `third` gets `g3`, and the next call
  // gets `g4` although the token is the same. `dispose` must then revoke `g4`.
  cloud.livesFor = 240_000;
  cloud.token = 'third';
  await connect();
  expect(await connect()).toMatchObject({ reused: false });
  await cloud.client.dispose();
  expect(cloud.count('DELETE url/g4')).toBe(1);
});

it('CloudPreviewClient revokes an address that is granted after the preview was closed', async () => {
  const release = cloud.holdBack('POST url');
  // The expectation is attached before the request is released, so that the rejection doesn't go
  // unhandled.
  const connecting = expect(connect()).rejects.toThrow('Cloud preview was disconnected.');
  await eventually(() => expect(cloud.count('POST url')).toBe(1));
  await cloud.client.disconnect('c');
  release();
  await connecting;
  expect(cloud.count('DELETE url/g1')).toBe(1);
  expect(cloud.registered).toEqual([]);
  // Disconnecting ends only the pending attempt, and the same chat can connect again.
  expect(await connect()).toMatchObject({ reused: false });
});

// Each row gives the status codes, the expected number of starts and the error, if any. A single
// 503 is only retried, a second one leads to a start, and a 401 fails without a start.
it.each<[string, number[], starts: number, error?: string]>([
  ['doesn’t work until the preview is started again', [503, 503, 200], 1],
  ['doesn’t work at first', [503, 200], 0],
  ['refuses all requests', [401], 0, 'The public cloud preview is unavailable.'],
])('CloudPreviewClient checks a public address that %s', async (_name, statuses, starts, error) => {
  cloud.statuses = statuses;
  if (error) await expect(connect()).rejects.toThrow(error);
  else await connect();
  expect(cloud.count('POST control/v1/preview/start')).toBe(starts);
  // An address that fails the check must be revoked, while a working one is kept.
  expect(cloud.count('DELETE url/g1')).toBe(error ? 1 : 0);
});

it('CloudPreviewClient starts a preview only once for simultaneous requests with the same configuration', async () => {
  const START = 'POST control/v1/preview/start';
  const release = cloud.holdBack(START);
  // Taken off its object, so the method has to work without being called on the client.
  const start = cloud.client.startPreview;
  const all = [start('c', null), start('c', null), start('c', config), start('c', config)];
  await eventually(() => expect(cloud.count(START)).toBe(1));
  release();
  expect(await Promise.all(all)).toHaveLength(4);
  // Four calls with two different configurations make two requests: one for the pair with null,
  // and one for the pair with `config`.
  expect(cloud.count(START)).toBe(2);
});

it('CloudPreviewClient sends no request without a sign-in or for an invalid conversation', async () => {
  cloud.token = null;
  await expect(connect()).rejects.toThrow('Sign in to Vostrel to open this cloud preview.');
  expect(await cloud.client.snapshot('c')).toMatchObject({ success: false });
  // The slash would add a segment to the request path. The token is still null here, so the
  // conversation must be checked before the sign-in.
  await expect(cloud.client.connect('a/b')).rejects.toThrow('conversation is invalid');
  expect(cloud.requests).toEqual([]);
});
