/*
 * Runs the preview manager against real server processes in a temporary folder, without a
 * simulated operating system. The small server script and the tests communicate through files in
 * that folder: "started" collects process IDs, "asked" shows that a slow server has received a
 * request, and "built" allows it to respond. Pages usually contain the process ID of their server,
 * so a test can tell which process has responded. Every state that the manager reports is
 * collected, because some changes happen only after a call has returned.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  existsSync,
  mkdtempSync,
  readFileSync,
  realpathSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { findFreePort } from '../../../../../../base/node/free-port';
import { eventually } from '../../../../../../tests/eventually';
import { isAlive } from '../../../../../../tests/find-processes';
import type { PreviewConfig, PreviewRuntimeRecord } from '../../../contract/previews';
import { createDefaultPreviewState } from '../read-saved-preview';
import { PreviewProcess } from './preview-process';
import { PreviewRuntimeManager } from './preview-runtime-manager';

/** The code of a server that responds with its process ID. Its arguments select special behavior for some tests. */
const SERVER = `
import { createServer } from 'node:http';
import { spawn } from 'node:child_process';
import { appendFileSync, existsSync } from 'node:fs';
const words = process.argv.slice(2);
const valueOf = (name) => (words.includes(name) ? words[words.indexOf(name) + 1] : undefined);
let isSlow = words.includes('--slow');
appendFileSync('started', process.pid + '\\n');
if (words.includes('--stubborn')) {
  const code = "process.on('SIGTERM', () => {}); console.log('stubborn'); setInterval(() => {}, 1000)";
  const child = spawn(process.execPath, ['-e', code], { detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
  await new Promise((ready) => child.stdout.once('data', ready));
  appendFileSync('started', child.pid + '\\n');
}
if (words.includes('--says')) process.stdout.write(valueOf('--says'));
const host = valueOf('--host') ?? '127.0.0.1';
if (words.includes('--idle')) setInterval(() => {}, 1000);
else {
  const server = createServer((request, response) => {
    const answer = () => response.end(String(process.pid));
    if (isSlow) {
      appendFileSync('asked', request.url);
      const timer = setInterval(() => existsSync('built') && answer(clearInterval(timer)), 20);
    } else answer();
    isSlow ||= request.url === '/slow';
    if (request.url === '/crash') process.exit(3);
    if (request.url === '/move') {
      server.close(() => server.listen(0, host, tell));
      server.closeAllConnections();
    }
  });
  const tell = () => console.log('  Local:   http://127.0.0.1:' + server.address().port + '/');
  server.listen(Number(valueOf('--port') ?? valueOf('-p')), host, () => {
    if (host === '127.0.0.1') console.log('  Local:   http://127.0.0.1:' + server.address().port + '/');
  });
}
`;

let folder: string;
let manager: PreviewRuntimeManager;
let states: PreviewRuntimeRecord[];
/**
 * Servers that were started without the manager. It leaves them running, so the cleanup has to end
 * them itself.
 */
const otherProcesses: ChildProcess[] = [];

beforeEach(() => {
  // Resolves symbolic links, because the system's temporary folder can be behind one, and the path
  // would then differ from the real working directory of a process.
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'preview-')));
  writeFileSync(join(folder, 'server.mjs'), SERVER);
  states = [];
  manager = new PreviewRuntimeManager({
    onStateChanged: (_, state) => states.push(state),
    processTreeTerminationGraceMs: 200,
  });
});
afterEach(async () => {
  // The manager goes first, so that its servers have ended before their working folder is deleted.
  await manager.dispose();
  // `splice(0)` also empties the list, so the next test doesn't try to kill the same processes
  // again.
  for (const other of otherProcesses.splice(0)) other.kill('SIGKILL');
  rmSync(folder, { recursive: true });
});

/**
 * The tests with a simulated timeout recognize the readiness timeout by this exact number, so no
 * other timeout should have the same length.
 */
const USUAL_TIMEOUT_MS = 100_000;

/**
 * The port is passed as `--port` followed by the number, which is a form that the manager can
 * rewrite if the port is in use. Tests that need a port the manager can't replace pass their own
 * arguments.
 */
const createConfig = (port: number, ...more: string[]): PreviewConfig => ({
  version: 1,
  cwd: folder,
  command: process.execPath,
  args: ['server.mjs', '--port', String(port), ...more],
  expectedUrl: `http://127.0.0.1:${port}/`,
  readinessCheck: { type: 'http', timeoutMs: USUAL_TIMEOUT_MS },
});
/**
 * Returns the process IDs in the order in which they were written, including those of processes
 * that have ended. Throws ENOENT if no server has ever started, because the file doesn't exist
 * then.
 */
const getStartedPids = () =>
  readFileSync(join(folder, 'started'), 'utf8').trim().split('\n').map(Number);
/**
 * Returns the process ID that the page contains. The page of a foreign server gives NaN, which
 * equals none of the recorded IDs.
 */
const pageOf = async ({ expectedUrl }: PreviewRuntimeRecord) =>
  Number(await (await fetch(String(expectedUrl))).text());

/**
 * This server runs inside the test process, so its port belongs to a program that is not the
 * preview's server.
 */
async function startOtherServer(): Promise<{ port: number; close(): void }> {
  const server = createServer((_, response) => response.end('a stranger'));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return { port: (server.address() as AddressInfo).port, close: () => server.close() };
}

/** Starts the server of a configuration as the user would do in a terminal. */
async function startOutsideVostrel({ args }: PreviewConfig): Promise<ChildProcess> {
  const own = spawn(process.execPath, args, { cwd: folder, stdio: ['ignore', 'pipe', 'ignore'] });
  // Registered before the wait, so that the cleanup also ends the process if it never prints
  // anything.
  otherProcesses.push(own);
  // The server prints its address only once it is listening, so the first output shows that it
  // accepts connections.
  await once(own.stdout, 'data');
  return own;
}

/**
 * Gives the preview a previous address, whose port its server gets if the configured one is in use. The operating system
 * never assigns this port automatically, so no other program takes it before the server starts.
 */
async function setPreviousAddress(): Promise<string> {
  const expectedUrl = `http://127.0.0.1:${await findFreePort()}/`;
  manager.setState('w', { ...createDefaultPreviewState(), expectedUrl });
  return expectedUrl;
}

it('simultaneous requests start only one server, which is stopped with its child processes', async () => {
  const wanted = createConfig(await findFreePort(), '--stubborn');
  // Both calls are made before either has finished, so the second one meets a start that is still
  // in progress.
  const [one, other] = await Promise.all([manager.run('w', wanted), manager.run('w', wanted)]);
  expect([one.phase, other.phase]).toEqual(['running', 'running']);
  const processes = getStartedPids();
  // One server and its child make two entries. A second server would have added two more.
  expect(processes).toHaveLength(2);
  expect(await pageOf(one)).toBe(processes[0]);

  expect(await manager.stop('w')).toMatchObject({ phase: 'stopped', lastError: null });
  // The child has its own process group and ignores SIGTERM. It ends only if the manager also
  // finds processes outside the server's group and finally kills them.
  expect(processes.map(isAlive)).toEqual([false, false]);
});

it('a server is restarted by the next run if its environment values have changed', async () => {
  const wanted = createConfig(await findFreePort());
  await manager.run('w', wanted);
  manager.setEnvironment('w', { PRICE: 'pa$word1' });
  const state = await manager.run('w', wanted);
  expect(await pageOf(state)).toBe(getStartedPids()[1]);
  // Setting equal values again is not a change, so the following run keeps the second server.
  manager.setEnvironment('w', { PRICE: 'pa$word1' });
  await manager.run('w', wanted);
  expect(getStartedPids()).toHaveLength(2);
});

it('a server can be stopped while it is still starting', async () => {
  const start = manager.run('w', createConfig(await findFreePort(), '--idle'));
  // An idle server never listens, so the start stays pending. Waiting for the process ID makes
  // sure that the stop meets an existing process.
  await eventually(() => expect(getStartedPids()).toHaveLength(1));
  const [first, last] = await Promise.all([start, manager.stop('w')]);
  expect([first, last]).toMatchObject([
    { phase: 'stopped', lastError: null },
    { phase: 'stopped', lastError: null },
  ]);
  expect(getStartedPids().map(isAlive)).toEqual([false]);
  // Here the stop follows in the same turn as the run, before a process exists. The start must be
  // cancelled without adding another process ID.
  const cancelled = manager.run('w', createConfig(await findFreePort()));
  expect((await Promise.all([cancelled, manager.stop('w')]))[0].phase).toBe('stopped');
  expect(getStartedPids()).toHaveLength(1);
});

it('a server gets another port if another program uses the configured one', async () => {
  const stranger = await startOtherServer();
  // The previous address has to be set before the run, because the manager tries its port first
  // when the configured one is in use.
  const expectedUrl = await setPreviousAddress();
  const state = await manager.run('w', createConfig(stranger.port));
  expect(state).toMatchObject({ phase: 'running', expectedUrl });
  // The restarted server must have the same origin, because the browser stores the page's data per origin.
  const again = await manager.restart('w', createConfig(stranger.port));
  expect(again.expectedUrl).toBe(state.expectedUrl);
  expect(await pageOf(again)).toBe(getStartedPids()[1]);
  // The notice about the new port comes before any output of the server.
  expect(state.logsTail[0]).toMatch(/^Preview port occupied; using \d+\.$/);
  stranger.close();
});

it('the page of another program is never used as the preview', async () => {
  const { port, close } = await startOtherServer();
  // The port follows `-p`, which the manager doesn't rewrite, and this server doesn't read the
  // variable PORT either. It therefore insists on the occupied port and ends with exit code 1.
  const taken = { ...createConfig(port), args: ['server.mjs', '-p', String(port)] };
  expect(await manager.run('w', taken)).toMatchObject({
    phase: 'failed',
    lastError: 'Preview port conflict.',
    lastExitCode: 1,
  });
  const chats = await manager.run('other', createConfig(await findFreePort()));
  // Takes the port of the other workspace's running preview, so that the conflict is between two
  // chats and gets its own message.
  const words = ['server.mjs', '-p', new URL(String(chats.expectedUrl)).port];
  const state = await manager.run('w', {
    ...taken,
    args: words,
    expectedUrl: String(chats.expectedUrl),
  });
  expect(state.lastError).toBe('Preview port conflict with another chat.');
  // This server runs but never listens, while the foreign server still responds with status 200 at
  // the expected address. A check of the HTTP status alone would accept the wrong page.
  const silent = { ...taken, args: ['server.mjs', '--idle'] };
  const readinessCheck = { type: 'http' as const, timeoutMs: 500 };
  expect(await manager.run('w', { ...silent, readinessCheck })).toMatchObject({
    phase: 'failed',
    lastError: 'Preview readiness timed out.',
    logsTail: [`The server is not listening at http://127.0.0.1:${port}/.`],
  });
  close();
});

describe('a server that is still building its page when the usual timeout ends', () => {
  /** Starts the preview, and ends the usual timeout while the server hasn't answered the first request yet. */
  async function runBeyondUsualTimeout(config: PreviewConfig) {
    // Lets the test end the usual timeout at a chosen moment instead of waiting for 100 seconds.
    const usualTimeout = new AbortController();
    const timeout = vi
      .spyOn(AbortSignal, 'timeout')
      .mockImplementation((ms) =>
        ms === USUAL_TIMEOUT_MS ? usualTimeout.signal : new AbortController().signal,
      );
    const start = manager.run('w', config);
    // The file appears when the server receives its first request, so the readiness check is
    // waiting for a response from here on.
    await eventually(() => expect(existsSync(join(folder, 'asked'))).toBe(true));
    // Restored before the abort, so that timeouts created in reaction to it are real ones.
    timeout.mockRestore();
    usualTimeout.abort();
    // The promise is wrapped in an object because an async function would otherwise wait for it.
    // The caller has to create the file "built" first, or the start couldn't finish.
    return { start };
  }

  it('gets more time', async () => {
    const { start } = await runBeyondUsualTimeout(createConfig(await findFreePort(), '--slow'));
    expect(states.at(-1)).toMatchObject({ phase: 'starting', isBuildingPage: true });
    writeFileSync(join(folder, 'built'), '');
    const state = await start;
    expect(state).toMatchObject({ phase: 'running', lastError: null });
    expect(state.logsTail.at(-1)).toContain('It may still be building the page');
    // A single process ID shows that the manager kept waiting for the same server and didn't
    // restart it.
    expect(getStartedPids()).toHaveLength(1);
  });

  it('is used even if it was started outside Vostrel', async () => {
    const config = createConfig(await findFreePort(), '--slow');
    const own = await startOutsideVostrel(config);
    const { start } = await runBeyondUsualTimeout(config);
    writeFileSync(join(folder, 'built'), '');
    expect((await start).logsTail[0]).toContain(`(PID ${own.pid})`);
    expect(getStartedPids()).toEqual([own.pid]);
  });
});

it('the log says why a server wasn’t ready in time', async () => {
  const port = await findFreePort();
  const time = new AbortController();
  // All timeouts created until the mock is restored share this signal. Unlike in the tests above,
  // they therefore all end together.
  const timeout = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(time.signal);
  const start = manager.run('w', createConfig(port, '--slow'));
  await eventually(() => expect(existsSync(join(folder, 'asked'))).toBe(true));
  timeout.mockRestore();
  time.abort();
  expect((await start).logsTail.at(-1)).toBe(`http://127.0.0.1:${port}/ did not answer in time.`);
});

it.each([
  ['reads another port from PORT', 'serve("page", process.env.PORT || WANTED)'],
  [
    'ends without a message, but accepts another port in PORT',
    'serve("page", process.env.PORT || WANTED).on("error", () => process.exit())',
  ],
  [
    'claims to use it, but accepts another port in PORT',
    `serve("page", process.env.PORT || WANTED).on("error", () => console.log("Listening on port WANTED"));
     setInterval(() => {}, 1000)`,
  ],
  [
    'uses the next free port, and also starts an API',
    'serve("page", 0, "Ready at \\x1b[36mhttp://127.0.0.1:\\x1b[1m"); serve("", 0, "API at http://127.0.0.1:")',
  ],
  [
    'uses the next free port, but only long after its API',
    `serve("API", 0, "API at http://127.0.0.1:");
     setTimeout(() => serve("page", 0, "┃ Local    http://127.0.0.1:"), 4000)`,
  ],
])('finds the page of a server whose port is in use, and which then %s', async (_, code) => {
  // The expected port is occupied in each of these cases. The arguments contain no `--port`, so
  // the manager can't replace the port beforehand and has to find the page after the start.
  const { port, close } = await startOtherServer();
  await setPreviousAddress();
  // Runs inside the started process. A server with an empty text plays the API and responds with
  // 404. By default the output is only "On " and the port, which is not a complete URL.
  const serve = `const serve = (text, port, says = 'On ') => {
    const server = require('node:http').createServer((_, answer) => {
      answer.writeHead(text ? 200 : 404).end(text);
    });
    return server.listen(port, '127.0.0.1', () => console.log(says + server.address().port + '/'));
  };`;
  const args = ['-e', serve + code.replaceAll('WANTED', String(port))];
  expect((await manager.run('w', { ...createConfig(port), args })).phase).toBe('running');
  // Checks repeatedly, because the last server opens its page four seconds after its API. The
  // reported address may still change after the run has returned.
  await eventually(async () =>
    expect(await (await fetch(String(states.at(-1)?.expectedUrl))).text()).toBe('page'),
  );
  close();
});

it.each([
  ['a script', { command: 'npm', args: ['start'] }],
  ['an argument', { args: ['server.mjs', '-p', '$PORT'] }],
])('the server gets the variable PORT if %s contains $PORT', async (_, words) => {
  // The script "start" doesn't contain $PORT itself. It only calls "serve", so the manager has to
  // follow one script to the next.
  const scripts = { start: 'npm run serve', serve: 'node server.mjs -p $PORT' };
  writeFileSync(join(folder, 'package.json'), JSON.stringify({ scripts }));
  const port = await findFreePort();
  const wanted = { ...createConfig(port), ...words };
  const state = await manager.run('w', wanted);
  expect(state).toMatchObject({ phase: 'running', expectedUrl: `http://127.0.0.1:${port}/` });
  expect(getStartedPids()).toHaveLength(1);
  await manager.stop('w');

  // In the second part the expected port is occupied. The arguments contain no number to replace,
  // so the new port can reach the server only through the variable.
  const stranger = await startOtherServer();
  const expectedUrl = `http://127.0.0.1:${stranger.port}/`;
  const moved = await manager.run('w', { ...wanted, expectedUrl });
  expect(moved.phase).toBe('running');
  // The first part has already recorded a process, so the current server is the last entry.
  expect(await pageOf(moved)).toBe(getStartedPids().at(-1));
  stranger.close();
});

it('the server doesn’t get the variable PORT if no script contains $PORT', async () => {
  const port = await findFreePort();
  // The server responds with the value of its own PORT variable, and the text "undefined" means
  // that it didn't get one. Its port is written directly into the code.
  const code = `require('node:http').createServer((_, answer) => answer.end(String(process.env.PORT)))
    .listen(${port}, '127.0.0.1')`;
  const state = await manager.run('w', { ...createConfig(port), args: ['-e', code] });
  expect(await (await fetch(String(state.expectedUrl))).text()).toBe('undefined');
});

it.each([
  ['before the page', 'api(); setTimeout(page, 300)'],
  ['after the page', 'page(); setTimeout(api, 3000)'],
])(
  'a preview reports that another chat uses the port of its API, which starts %s',
  async (_, begin) => {
    const [own, shared] = [await findFreePort(), await findFreePort()];
    await manager.run('other', createConfig(shared));
    // The API only logs the error when its port is in use, so the process and its page keep
    // running. The preview is therefore expected to be running and to report the conflict at the
    // same time.
    const code = `const listen = (port) => require('node:http')
    .createServer((_, answer) => answer.end()).listen(port, '127.0.0.1');
  const page = () => listen(${own});
  const api = () => listen(${shared}).on('error', (error) => console.error(error));
  ${begin}`;
    const wanted = { ...createConfig(own), args: ['-e', code] };
    await manager.run('w', wanted);
    // In the second case the API fails three seconds after the page has opened, so the conflict
    // may be reported only after the run has returned.
    await eventually(() =>
      expect(states.at(-1)).toMatchObject({
        phase: 'running',
        lastError: 'Preview port conflict with another chat.',
      }),
    );
    await manager.stop('other');
    // Once the other chat has released the port, the next run must no longer show the old
    // conflict.
    expect(await manager.run('w', wanted)).toMatchObject({ phase: 'running', lastError: null });
  },
);

it('a new server is started if the running one ends while its readiness is checked', async () => {
  const wanted = createConfig(await findFreePort());
  const { expectedUrl } = await manager.run('w', wanted);
  // This request is still answered at once, but it makes the server hold back all later responses.
  // The readiness check of the next run then has to wait.
  await fetch(`${expectedUrl}slow`);
  const again = manager.run('w', wanted);
  await eventually(() => expect(existsSync(join(folder, 'asked'))).toBe(true));
  // Kills the server while that check is pending, which the file "asked" has just confirmed.
  process.kill(Number(getStartedPids()[0]), 'SIGKILL');
  expect(await pageOf(await again)).toBe(getStartedPids()[1]);
  // Operations run in order, so this one finishes only after all earlier ones.
  await manager.run('w', wanted);
  expect(getStartedPids()).toHaveLength(2);
});

it('a preview’s URL contains “localhost” instead of an IP address if no other program uses the port', async () => {
  const port = await findFreePort();
  const expectedUrl = `http://localhost:${port}/`;
  const state = await manager.run('w', { ...createConfig(port, '--host', '::1'), expectedUrl });
  expect(state).toMatchObject({ phase: 'running', expectedUrl });
});

it('a preview uses the address that its server has printed, not the configured one', async () => {
  // Makes the printed address itself a secret. The manager must still recognize the URL in the
  // output, although the log shows it redacted.
  manager.setSensitiveValues('w', ['127.0.0.1']);
  const [expected, chosen] = [await findFreePort(), await findFreePort()];
  const { args } = createConfig(chosen);
  // The configuration expects one port while the arguments select another, so only the server's
  // output leads to the right address.
  const state = await manager.run('w', { ...createConfig(expected), args });
  expect(state).toMatchObject({ phase: 'running', expectedUrl: `http://127.0.0.1:${chosen}/` });
});

it('a preview’s address is updated if its running server moves to another port', async () => {
  const first = await manager.run('w', createConfig(await findFreePort()));
  // The server closes its connections while it moves, so this request may fail, which doesn't
  // matter here.
  await fetch(`${first.expectedUrl}move`).catch(() => {});
  await eventually(() => expect(states.at(-1)?.expectedUrl).not.toBe(first.expectedUrl));
  // The same process responds at the new address, so the server was followed and not restarted.
  expect(await pageOf(states.at(-1) ?? first)).toBe(getStartedPids()[0]);
  expect(states.at(-1)?.phase).toBe('running');
});

it('a matching server that was started outside Vostrel is used and left running', async () => {
  const port = await findFreePort();
  const own = await startOutsideVostrel(createConfig(port));
  const state = await manager.run('w', createConfig(port));
  expect(state).toMatchObject({ phase: 'running', expectedUrl: `http://127.0.0.1:${port}/` });
  expect(state.logsTail[0]).toContain(`(PID ${own.pid})`);
  expect((await manager.restart('w', createConfig(port))).phase).toBe('running');
  expect((await manager.status('w', createConfig(port))).phase).toBe('running');
  // Neither the restart nor the status check has started a server of its own or replaced the
  // existing one.
  expect(getStartedPids()).toEqual([own.pid]);

  // A server with different arguments isn't reused, even in the same folder, so its port counts as occupied.
  expect((await manager.run('x', createConfig(port, '--more'))).logsTail[0]).toContain('occupied');
  await manager.dispose();
  // Disposing of the manager ends only its own servers, not one that it has merely attached to.
  expect(isAlive(own.pid ?? 0)).toBe(true);
  await manager.run('w', createConfig(port));
  own.kill();
  // Waits until the process is really gone, because the status check could otherwise still reach
  // it.
  await once(own, 'exit');
  expect(await manager.status('w', createConfig(port))).toMatchObject({
    phase: 'failed',
    lastError: 'Attached preview is no longer ready.',
  });
});

it('a preview reports the exit code if its running server ends', async () => {
  const state = await manager.run('w', createConfig(await findFreePort()));
  // The server exits while it handles this request, so the response may never arrive.
  await fetch(`${state.expectedUrl}crash`).catch(() => {});
  await eventually(() =>
    expect(states.at(-1)).toMatchObject({
      phase: 'failed',
      lastError: 'Preview exited unexpectedly with code 3',
      lastExitCode: 3,
    }),
  );
});

it('the output of a server is read completely, even if the server ends while the main process is busy', async () => {
  // Nothing ever changes or wakes the shared value, so the wait blocks the whole thread until the
  // time is over. A normal timer would let the event loop continue.
  const blockFor = (ms: number) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
  const read: string[] = [];
  const reader = { longestSecret: () => 0, onLines: (lines: string[]) => read.push(...lines) };
  // The server writes its only line and exits after 0.7 seconds, which is within the block of 1.5
  // seconds below.
  const script = ['-c', 'sleep 0.7; echo written'];
  // Blocks the event loop until the server has ended. This makes Node.js report the exit before the output, which is
  // the case to test.
  spawn('echo', ['first']).stdout.once('data', () => blockFor(1500));
  const server = new PreviewProcess(
    { ...createConfig(1), command: '/bin/sh', args: script },
    {},
    reader,
  );
  spawn('true').once('exit', () => blockFor(400));
  blockFor(400);
  // When `ended` resolves, the line must already have reached the reader. Lines are normally
  // passed on in a later turn, so this depends on the final flush.
  expect([await server.ended, read]).toEqual([{ code: 0 }, ['written']]);
});

it('a preview reports the reason if its command can’t be started', async () => {
  // The folder exists and only the program is missing, so the error comes from the attempt to
  // start the process and not from the check of the folder.
  const missing = { ...createConfig(await findFreePort()), command: join(folder, 'missing') };
  const state = await manager.run('w', missing);
  expect(state).toMatchObject({ phase: 'failed', lastError: expect.stringContaining('ENOENT') });
  expect(state.logsTail).toEqual([state.lastError]);
  // The command has no approval and must be refused before a process is created. If it ran, it
  // would create the file "started".
  const shell = { enabled: true, command: 'touch started' };
  expect(await manager.run('w', { ...createConfig(1), shell })).toMatchObject({
    phase: 'failed',
    lastError: 'Preview shell command must be approved before it can run.',
  });
  // The function is passed without being called, so that `toThrow` can catch its error. The
  // missing file shows that neither configuration has run anything.
  expect(getStartedPids).toThrow('ENOENT');
});

it("secrets are removed from a preview server's output, even from output that was written before the secrets were registered", async () => {
  manager.setSensitiveValues('w', ['s3cret value']);
  // Contains the secret in plain and in URL-encoded form, and a word that becomes a secret only
  // later.
  const says = 'A=s3cret value B=s3cret%20value C=later\n';
  const state = await manager.run('w', createConfig(await findFreePort(), '--says', says));
  expect(state.logsTail[0]).toBe('A=[REDACTED] B=[REDACTED] C=later');
  manager.registerSensitiveValues('w', ['later']);
  // Registering another secret reports a new state in which the stored lines are redacted again.
  // The earlier secret stays registered.
  expect(states.at(-1)?.logsTail[0]).toBe('A=[REDACTED] B=[REDACTED] C=[REDACTED]');
});
