/*
 * Starts the built cloud service as a child process on a temporary data folder and checks its life
 * cycle: reuse, replacement, restart, recovery after a kill, and which requests it refuses. A test
 * calls `start`, which resolves with the first line that the service prints, then sends requests
 * to the address in it and ends processes with signals. The tests share the variable for the
 * folder and the list of children, so the hook after each test ends the processes first and
 * removes the folder afterwards.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, rename, stat } from 'node:fs/promises';
import { get } from 'node:http';
import { createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as wait } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import { afterAll, afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest';
import WebSocket from 'ws';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { WAIT } from './eventually';
import { findProcesses, killIfAlive } from './find-processes';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
/**
 * The tests run the build output, so a change in the source has no effect here until the program
 * has been built again.
 */
const program = join(root, 'dist', 'release', 'local', 'cloud.js');

let folder: string;
const started: ChildProcess[] = [];

beforeEach(async () => {
  // The random ending that `mkdtemp` adds gives each test its own service. It also lets
  // `findProcesses(folder)` recognise the processes of the current test by their command line.
  folder = await mkdtemp(join(tmpdir(), 'cloud-'));
});
afterEach(async () => {
  // `splice(0)` empties the list while handing over its items, so the next test begins without old
  // children. Waiting for each exit matters because a living process could still write to the
  // folder during its removal.
  for (const child of started.splice(0)) await end(child, 'SIGKILL');
  await removeFolderWithRetries(folder);
});

async function end(child: ChildProcess, signal: NodeJS.Signals) {
  // A child that has ended has one of these two values set. Without this check, the wait below
  // would never finish, because `exit` isn't emitted a second time.
  if (child.exitCode !== null || child.signalCode !== null) return;
  // Listens before the signal is sent, so that the exit can't be missed.
  const ended = once(child, 'exit');
  child.kill(signal);
  await ended;
}

async function start(...options: string[]) {
  // Standard output is piped because the service reports its address there, while its error
  // messages go straight to the output of the test run.
  const child = spawn(process.execPath, [program, '--data', folder, ...options], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  // Registered before the first wait, so that the child is also ended if it never prints anything.
  started.push(child);
  // The first line has to be JSON. If the process ends without printing one, this waits until the
  // test times out.
  const [line] = await once(createInterface(child.stdout), 'line');
  return { child, ...(JSON.parse(line) as { address: string; already_running: boolean }) };
}

async function signIn(address: string) {
  const answer = await fetch(`${address}/auth/dev-login`, {
    method: 'POST',
    body: JSON.stringify({ profile: 'host' }),
  });
  // The status isn't checked. When the service refuses the login, the tokens are missing despite
  // the type, and several tests look for exactly that.
  return (await answer.json()) as { access_token: string; refresh_token: string };
}

/**
 * Tries to listen on the port of the cloud service, as a malicious program might do to intercept requests to the
 * service. Throws an error if the port is in use.
 */
async function tryToUsePort(address: string) {
  // Listening on a used port emits an `error` event, which makes `once` below reject with the code
  // `EADDRINUSE`.
  const thief = createServer().listen(Number(new URL(address).port), '127.0.0.1');
  await once(thief, 'listening');
  // Waits until the port is free again, because the service may need it right after this check.
  await once(thief.close(), 'close');
}

describe('the cloud service', () => {
  it('runs only once for each data folder, and always at the same address', async () => {
    const first = await start('--mode', 'test');
    // Two simultaneous starts, one of them in another mode, must both find the first process
    // instead of competing with it.
    const others = await Promise.all([start('--mode', 'test'), start()]);
    expect(others.map(({ address, already_running }) => [address, already_running])).toEqual([
      [first.address, true],
      [first.address, true],
    ]);
    await end(first.child, 'SIGTERM');
    expect(first.child.exitCode).toBe(0);
    expect(await start('--mode', 'test')).toMatchObject({
      address: first.address,
      already_running: false,
    });
    // The mask removes the file type from the mode: 0o100600 & 0o777 is 0o600, so the owner alone
    // may read and write the key.
    expect((await stat(join(folder, 'signing-key'))).mode & 0o777).toBe(0o600);
  });

  it('is replaced by a new process when the user starts the service again in development mode', async () => {
    const { child, address } = await start();
    // Asks the running service to end. Without the owner header, or with a made-up value in it,
    // the request must be refused, and the sign-in below shows that the service is still running.
    const askedToEnd = (headers: Record<string, string> = {}) =>
      fetch(`${address}/make-way`, { method: 'POST', headers });
    expect((await askedToEnd()).status).toBe(403);
    expect((await askedToEnd({ 'X-Vostrel-Owner': 'A'.repeat(43) })).status).toBe(403);
    expect(await signIn(address)).not.toHaveProperty('access_token');

    // The old process ends while the next one starts, so the listener has to exist before that.
    const ended = once(child, 'exit');
    const next = await start('--mode', 'development');
    expect(next).toMatchObject({ address, already_running: false });
    // Exit code 0 without a signal means that the old process ended by itself and wasn't killed.
    expect(await ended).toEqual([0, null]);
    expect(await signIn(address)).toHaveProperty('access_token');
    // Checks that starting in production mode reuses the running service, although that one is in development mode.
    // Development mode includes everything that production mode offers.
    expect(await start()).toMatchObject({ address, already_running: true });
  });

  it('restarts with a changed GitHub App configuration only after all running applications have disconnected', async () => {
    const { child, address } = await start();
    // `agent: false` gives the lease a connection of its own, which stays open until it is
    // destroyed. The empty handler keeps the broken connection from failing the test as an
    // unhandled error.
    const lease = get(`${address}/lease`, { agent: false }).on('error', () => {});
    const [answer] = await once(lease, 'response');
    await once(answer, 'data');
    // Child processes inherit the environment, so the new value reaches later starts but not the
    // service that is already running.
    vi.stubEnv('VOSTREL_GITHUB_APP_CLIENT_ID', 'Iv1.new');
    expect(await start()).toMatchObject({ address, already_running: true });
    const ended = once(child, 'exit');
    lease.destroy();
    // The service may notice the disconnection a little later. Until then, a start reports
    // `already_running: true`, the expectation fails, and another process is started to try again.
    await vi.waitFor(async () => {
      expect(await start()).toMatchObject({ address, already_running: false });
    }, WAIT);
    // The last start below runs without the stubbed value and must still reuse the restarted
    // service.
    vi.unstubAllEnvs();
    expect(await ended).toEqual([0, null]);
    expect(await start()).toMatchObject({ address, already_running: true });
  });

  it('keeps everything that it has acknowledged when it is killed', async () => {
    const { child, address } = await start('--mode', 'test');
    const session = await signIn(address);
    const headers = { Authorization: `Bearer ${session.access_token}` };
    const post = (path: string, body: unknown) =>
      fetch(address + path, { method: 'POST', headers, body: JSON.stringify(body) });
    const chat = (await (await post('/chat/conversations', {})).json()) as { id: string };

    const chats = [chat.id];
    const commands = `/agents/conversation-actors/${chat.id}/commands`;
    const prompt = (id: string) =>
      post(commands, { command: { command_id: id, kind: 'send', content: `Prompt ${id}` } });
    // An id is added to `sent` before its request and to `acknowledged` after a complete answer. A
    // worker stops at its first unanswered prompt, so with 8 workers at most 8 ids are in the
    // first list alone.
    const sent: string[] = [];
    const acknowledged: string[] = [];
    const working = Array.from({ length: 8 }, async (_, worker) => {
      for (let n = 0; ; n += 1) {
        const id = `${worker}-${n}`;
        sent.push(id);
        const answer = await prompt(id).catch(() => null);
        if (!(await answer?.json().catch(() => null))) return;
        acknowledged.push(id);
        // The list grows by one id at a time, so this is true once. The other workers are usually
        // in the middle of a request then, which is the moment that the test is about.
        if (acknowledged.length === 60) child.kill('SIGKILL');
        const made = await post('/chat/conversations', {}).catch(() => null);
        const body = (await made?.json().catch(() => null)) as { id: string } | null;
        if (!body) return;
        chats.push(body.id);
      }
    });
    await Promise.all(working);
    expect(acknowledged.length).toBeGreaterThanOrEqual(60);

    // The requests below still use the access token from before the kill, so this also checks that
    // sign-ins outlast it.
    expect((await start('--mode', 'test')).address).toBe(address);
    for (const id of chats) {
      const answer = await fetch(`${address}/chat/conversations/${id}`, { headers });
      expect(answer.status, id).toBe(200);
    }
    const stored = async () => {
      const path = `/agents/conversation-actors/${chat.id}/projection?limit=200`;
      const projection = (await (await fetch(address + path, { headers })).json()) as {
        commands: { command: { command_id: string } }[];
      };
      return projection.commands.map(({ command }) => command.command_id).sort();
    };
    // More commands than the acknowledged ones may be stored, because the kill can come after
    // saving but before the answer.
    expect(await stored()).toEqual(expect.arrayContaining(acknowledged));
    // Sends the prompts again, as clients do if they have received no response.
    await Promise.all(sent.map(prompt));
    // Comparing the complete lists also finds duplicates: an id such as `3-7` that was stored
    // before the kill and sent again must occur once.
    expect(await stored()).toEqual([...sent].sort());

    const renewed = await post('/auth/refresh', { refresh_token: session.refresh_token });
    expect(renewed.status).toBe(200);
  });

  it('keeps its port reserved while it restarts after a crash', async () => {
    const { child, address } = await start('--linger');
    const lease = get(`${address}/lease`, { agent: false }).on('error', () => {});
    const [answer] = await once(lease, 'response');
    // Reads and discards the data of the lease, and ignores the error that follows when the
    // service is killed.
    answer.on('error', () => {}).resume();
    // Kills all processes that have the data folder in their command line, as a user might do.
    for (const pid of await findProcesses(folder)) killIfAlive(pid);
    await end(child, 'SIGKILL');
    await expect(tryToUsePort(address)).rejects.toMatchObject({ code: 'EADDRINUSE' });
    // A request that arrives during the restart is answered afterwards.
    expect((await fetch(`${address}/health`)).status).toBe(200);
    // Kills the restarted service. It must not start again, because no application uses it anymore.
    const [service = 0, ...others] = await findProcesses(folder);
    expect(others).toEqual([]);
    killIfAlive(service);
    await vi.waitFor(() => tryToUsePort(address), WAIT);
  });

  it('keeps its port reserved while it repeatedly fails to start, so that no other program can use it', async () => {
    const { child, address } = await start('--linger');
    const askForLease = () =>
      get(`${address}/lease`, { agent: false }, (answer) =>
        answer.on('error', () => {}).resume(),
      ).on('error', () => {});
    await once(askForLease(), 'response');
    const database = join(folder, 'cloud.db');
    // A folder in place of the database file can't be opened as a database, so each restart fails.
    await rename(database, `${database}.aside`);
    await mkdir(database);
    // Keeps asking for a lease, so that there is still demand for the service while it is down.
    const asking = setInterval(askForLease, 500);
    onTestFinished(() => clearInterval(asking));
    await end(child, 'SIGKILL');
    // Checks for six seconds that the port stays in use. In this time, the service tries to start twice, and fails both
    // times.
    for (const until = Date.now() + 6000; Date.now() < until; await wait(10)) {
      // With a pause of 10 ms between the attempts, even a short gap in the reservation is likely
      // to be noticed.
      await expect(tryToUsePort(address)).rejects.toMatchObject({ code: 'EADDRINUSE' });
    }
    // The port is taken, but nothing answers requests on it.
    await expect(fetch(`${address}/health`)).rejects.toThrow();
    clearInterval(asking);
    await vi.waitFor(() => tryToUsePort(address), WAIT);
    expect(await findProcesses(folder)).toEqual([]);
  });

  it('rejects unknown host names and websockets of other sites, and simulates faults only in tests', async () => {
    const { address } = await start();
    const { port } = new URL(address);
    const statusFor = (host: string) =>
      new Promise<number | undefined>((resolve, reject) => {
        const request = get({ port, host: '127.0.0.1', path: '/health', headers: { Host: host } });
        request.on('response', (response) => {
          response.resume();
          resolve(response.statusCode);
        });
        request.on('error', reject);
      });
    expect(await statusFor(`127.0.0.1:${port}`)).toBe(200);
    expect(await statusFor(`rebound.example:${port}`)).toBe(403);

    // Resolves in both cases: with `open`, or with the error message, which contains the status of
    // the refused handshake.
    const refusal = (origin: string) =>
      new Promise<string>((resolve) => {
        const socket = new WebSocket(`ws://127.0.0.1:${port}/connection/websocket`, { origin });
        socket.on('open', () => {
          socket.close();
          resolve('open');
        });
        socket.on('error', (error) => resolve(error.message));
      });
    expect(await refusal('https://evil.example')).toContain('403');
    expect(await refusal('https://app.vostrel.localhost')).toBe('open');

    expect((await signIn(address)).access_token).toBeUndefined();
    // Doesn't use `start`, which would wait for a line that never comes. The separate folder keeps
    // this process from finding the service that is already running.
    const child = spawn(process.execPath, [program, '--data', `${folder}/other`, '--faults']);
    started.push(child);
    expect(await once(child, 'exit')).toEqual([1, null]);
  });
});

afterAll(() => {
  // Normally the list is empty by now. This ends children that a timed-out test has started after
  // its own cleanup.
  for (const child of started) child.kill('SIGKILL');
});
