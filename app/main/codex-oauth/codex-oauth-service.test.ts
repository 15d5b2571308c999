/*
 * Runs the ChatGPT sign-in service against simulated accounts, a real credential store in a
 * temporary folder and a fake opener that records URLs. A test starts a sign-in, waits until its
 * page has been opened, and lets the simulated accounts confirm it, which completes the pending
 * call. The service, port, settings and folder are shared variables, created anew before each
 * test. The second group damages or replaces files in the store's folder between calls.
 */
import { once } from 'node:events';
import { mkdtemp, readdir, readFile, rm, symlink, writeFile } from 'node:fs/promises';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { CodexOAuthStore } from 'vostrel-sidecar-runtime/services/codex-oauth-store';
import { findFreePort } from '../../../base/node/free-port';
import { SimulatedAccounts } from '../../../tests/simulated-accounts';
import { CODEX_PAID_PLAN_REQUIRED } from '../../shared/user-messages';
import { FakeOpener } from '../../shell/fake/system';
import { CodexOAuthService } from './codex-oauth-service';

let folder: string;
let accounts: SimulatedAccounts;
let env: Record<string, string>;
let opener: FakeOpener;
let port: number;
let service: CodexOAuthService;

// The accounts server must have started before `env` is built, because its settings are copied
// into it. The service gets the same `env` object, so a test can change settings later.
beforeEach(async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  folder = await mkdtemp(join(tmpdir(), 'chatgpt-'));
  accounts = new SimulatedAccounts();
  port = await findFreePort();
  env = { ...(await accounts.start()), VOSTREL_CODEX_OAUTH_PORT: String(port) };
  opener = new FakeOpener();
  service = new CodexOAuthService(new CodexOAuthStore(join(folder, 'store')), opener.openUrl, env);
});
afterEach(async () => {
  // Ends a sign-in that a failed test left waiting, so that its callback listener doesn't outlive
  // the test.
  service.cancel('ann');
  accounts.stop();
  await rm(folder, { recursive: true });
  vi.restoreAllMocks();
});

const storedFiles = () => readdir(join(folder, 'store'));
/**
 * `waitFor` repeats the check until it stops throwing, because the page is opened some time after
 * `connect` was called. `count` is the total number of recorded URLs, not the number of new ones.
 */
const openedPage = (count = 1) =>
  vi.waitFor(() => {
    expect(opener.openedUrls).toHaveLength(count);
    return String(opener.openedUrls.at(-1));
  });
async function connect(): Promise<object> {
  // Empties the list, so that `openedPage` waits for the page of this sign-in and doesn't return
  // an earlier one.
  opener.openedUrls.length = 0;
  const connected = service.connect('ann');
  // The sign-in can fail before anyone awaits it. This handler prevents an unhandled rejection,
  // while the caller still receives the error from the returned promise.
  connected.catch(() => {});
  await accounts.confirmConnection(await openedPage());
  return connected;
}

describe('connecting ChatGPT', () => {
  it('opens one sign-in page for simultaneous calls, and stores only the latest sign-in', async () => {
    const both = [service.connect('ann'), service.connect('ann')];
    const first = await openedPage();
    const again = service.connect('ann');
    // A further call during a pending sign-in opens the page again, but with the same URL, so its
    // state and challenge are unchanged.
    expect(await openedPage(2)).toBe(first);
    await accounts.confirmConnection(first);
    const results = await Promise.all([...both, again]);
    // A set compares objects by identity: size 1 means that all three calls received the very same
    // result, not just equal ones.
    expect(new Set(results).size).toBe(1);
    expect(results[0]).toEqual(await service.status('ann'));
    await connect();
    // The second sign-in replaced the first: there is still one credential file, next to the file
    // that ends in `.disconnected`.
    expect(await storedFiles()).toHaveLength(2);
    expect(await service.status('bob')).toMatchObject({ connected: false });
    expect(await service.disconnect('ann')).toMatchObject({ connected: false });
    expect(await storedFiles()).toEqual([expect.stringMatching(/\.disconnected$/)]);
  });

  it('ignores an OAuth callback with a wrong state parameter', async () => {
    const connected = service.connect('ann');
    const page = await openedPage();
    // The callback is answered with an error page, but the sign-in stays pending: the correct
    // callback below still completes it.
    expect(await accounts.confirmConnection(page, { state: 'foreign' })).toContain(
      'This sign-in callback is not current.',
    );
    expect((await fetch(`http://localhost:${port}/favicon.ico`)).status).toBe(404);
    await accounts.confirmConnection(page);
    expect(await connected).toMatchObject({ connected: true });
  });

  it('reports why it failed, and works once the cause is gone', async () => {
    // Occupies the callback port, so that the service can't listen on it.
    const other = createServer().listen(port, 'localhost');
    await once(other, 'listening');
    await expect(service.connect('ann')).rejects.toThrow(
      `Codex OAuth requires the registered localhost:${port} callback port, but it is already in use.`,
    );
    other.close();
    // The port is only free once the server has closed, so the next attempt must wait for this
    // event.
    await once(other, 'close');
    const refused = service.connect('ann');
    refused.catch(() => {});
    await accounts.confirmConnection(await openedPage(), { error: 'access_denied' });
    await expect(refused).rejects.toThrow('access_denied');
    accounts.plan = 'free';
    // The sign-in itself succeeds here, but the free plan makes `connect` reject, and the status
    // below shows that no credential was kept.
    await expect(connect()).rejects.toThrow(CODEX_PAID_PLAN_REQUIRED);
    expect(await service.status('ann')).toMatchObject({ connected: false });
    accounts.plan = 'pro';
    expect(await connect()).toMatchObject({ connected: true, planType: 'pro' });
    // The service reads its settings at each call, so deleting one affects the next `connect`
    // without a new service.
    delete env.VOSTREL_CODEX_OAUTH_CLIENT_ID;
    await expect(service.connect('ann')).rejects.toThrow('VOSTREL_CODEX_OAUTH_CLIENT_ID');
  });

  it('fails if the user disconnects the account in the meantime, even during the token exchange', async () => {
    const waiting = service.connect('ann');
    waiting.catch(() => {});
    await openedPage();
    await service.disconnect('ann');
    await expect(waiting).rejects.toThrow('Codex OAuth callback listener closed');

    opener.openedUrls.length = 0;
    // Keeps the real function before it is replaced. Calling `fetch` inside the mock would call
    // the mock again.
    const ask = fetch;
    vi.spyOn(globalThis, 'fetch').mockImplementation(async (...request) => {
      const answer = await ask(...request);
      // Disconnects after the token response has arrived but before the service receives it. The
      // service then holds a valid credential that it must not store.
      if (String(request[0]).endsWith('/oauth/token')) await service.disconnect('ann');
      return answer;
    });
    const storing = service.connect('ann');
    storing.catch(() => {});
    await accounts.confirmConnection(await openedPage());
    await expect(storing).rejects.toThrow('cancelled');
    expect(await service.status('ann')).toMatchObject({ connected: false });
    expect(await storedFiles()).toHaveLength(1);
  });
});

describe('the ChatGPT credential store', () => {
  it('can reconnect an account even if the file that marks the account as disconnected is damaged', async () => {
    await connect();
    const fence = (await storedFiles()).find((file) => file.endsWith('.disconnected'));
    // The damage takes two forms: `{` can't be parsed at all, while `[]` further below is valid
    // JSON of the wrong shape.
    await writeFile(join(folder, 'store', String(fence)), '{');
    expect(await service.status('ann')).toMatchObject({ connected: false });
    await connect();
    expect(await service.status('ann')).toMatchObject({ connected: true });
    expect(await storedFiles()).toHaveLength(2);
    await writeFile(join(folder, 'store', String(fence)), '[]');
    await service.disconnect('ann');
    expect(await storedFiles()).toEqual([fence]);
  });

  it('rejects symbolic links in place of its folder and files', async () => {
    // This works only because the store hasn't created its folder yet; a link can't be created
    // where something exists.
    await symlink(tmpdir(), join(folder, 'store'));
    await expect(service.status('ann')).rejects.toThrow('must not be a symlink');
    await rm(join(folder, 'store'));
    await connect();
    const record = (await storedFiles()).find((file) => !file.endsWith('.disconnected'));
    const path = join(folder, 'store', String(record));
    const content = await readFile(path, 'utf8');
    // The link's target is an exact copy of the valid record, so only the link itself can be the
    // reason for the rejection.
    await writeFile(join(folder, 'elsewhere'), content);
    await rm(path);
    await symlink(join(folder, 'elsewhere'), path);
    await expect(service.status('ann')).rejects.toThrow('must not be a symlink');
  });
});
