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
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { findFreePort } from '../../../../../../base/node/free-port';
import { eventually } from '../../../../../../tests/eventually';
import { isAlive } from '../../../../../../tests/is-alive';
import type { PreviewConfig, PreviewRuntimeRecord } from '../../../contract/previews';
import { PreviewProcess } from './preview-process';
import { PreviewRuntimeManager } from './preview-runtime-manager';

/** Serves its own process id, after it has done what its other words say. */
const SERVER = `
import { createServer } from 'node:http';
import { spawn } from 'node:child_process';
import { appendFileSync } from 'node:fs';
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
    if (isSlow) appendFileSync('asked', request.url);
    else response.end(String(process.pid));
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
let told: PreviewRuntimeRecord[];
const others: ChildProcess[] = [];

beforeEach(() => {
  folder = realpathSync(mkdtempSync(join(tmpdir(), 'preview-')));
  writeFileSync(join(folder, 'server.mjs'), SERVER);
  told = [];
  manager = new PreviewRuntimeManager({
    onStateChanged: (_, state) => told.push(state),
    processTreeTerminationGraceMs: 200,
  });
});
afterEach(async () => {
  await manager.dispose();
  for (const other of others.splice(0)) other.kill('SIGKILL');
  rmSync(folder, { recursive: true });
});

const recipe = (port: number, ...more: string[]): PreviewConfig => ({
  version: 1,
  cwd: folder,
  command: process.execPath,
  args: ['server.mjs', '--port', String(port), ...more],
  expectedUrl: `http://127.0.0.1:${port}/`,
  readinessCheck: { type: 'http', timeoutMs: 100_000 },
});
const started = () => readFileSync(join(folder, 'started'), 'utf8').trim().split('\n').map(Number);
const pageOf = async ({ expectedUrl }: PreviewRuntimeRecord) =>
  Number(await (await fetch(String(expectedUrl))).text());

async function occupy(): Promise<{ port: number; close(): void }> {
  const server = createServer((_, response) => response.end('a stranger'));
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  return { port: (server.address() as AddressInfo).port, close: () => server.close() };
}

it('runs one server, however often it is asked, and ends all of it', async () => {
  const wanted = recipe(await findFreePort(), '--stubborn');
  const [one, other] = await Promise.all([manager.run('w', wanted), manager.run('w', wanted)]);
  expect([one.phase, other.phase]).toEqual(['running', 'running']);
  const processes = started();
  expect(processes).toHaveLength(2);
  expect(await pageOf(one)).toBe(processes[0]);

  expect(await manager.stop('w')).toMatchObject({ phase: 'stopped', lastError: null });
  expect(processes.map(isAlive)).toEqual([false, false]);
});

it('starts a server anew that lacks what its user has typed since', async () => {
  const wanted = recipe(await findFreePort());
  await manager.run('w', wanted);
  manager.setEnvironment('w', { PRICE: 'pa$word1' });
  const state = await manager.run('w', wanted);
  expect(await pageOf(state)).toBe(started()[1]);
  manager.setEnvironment('w', { PRICE: 'pa$word1' });
  await manager.run('w', wanted);
  expect(started()).toHaveLength(2);
});

it('stops a server that is still starting', async () => {
  const start = manager.run('w', recipe(await findFreePort(), '--idle'));
  await eventually(() => expect(started()).toHaveLength(1));
  const [first, last] = await Promise.all([start, manager.stop('w')]);
  expect([first, last]).toMatchObject([
    { phase: 'stopped', lastError: null },
    { phase: 'stopped', lastError: null },
  ]);
  expect(started().map(isAlive)).toEqual([false]);
  const cancelled = manager.run('w', recipe(await findFreePort()));
  expect((await Promise.all([cancelled, manager.stop('w')]))[0].phase).toBe('stopped');
  expect(started()).toHaveLength(1);
});

it('takes another port where a stranger has the one that the recipe names', async () => {
  const stranger = await occupy();
  const state = await manager.run('w', recipe(stranger.port));
  expect(state.phase).toBe('running');
  // What the user's page has stored belongs to its address.
  const again = await manager.restart('w', recipe(stranger.port));
  expect(again.expectedUrl).toBe(state.expectedUrl);
  expect(await pageOf(again)).toBe(started()[1]);
  expect(state.logsTail[0]).toMatch(/^Preview port occupied; using \d+\.$/);
  stranger.close();
});

it('never takes the page of a stranger for its own', async () => {
  const { port, close } = await occupy();
  const taken = { ...recipe(port), args: ['server.mjs', '-p', String(port)] };
  expect(await manager.run('w', taken)).toMatchObject({
    phase: 'failed',
    lastError: 'Preview port conflict.',
    lastExitCode: 1,
  });
  const chats = await manager.run('other', recipe(await findFreePort()));
  const words = ['server.mjs', '-p', new URL(String(chats.expectedUrl)).port];
  const state = await manager.run('w', {
    ...taken,
    args: words,
    expectedUrl: String(chats.expectedUrl),
  });
  expect(state.lastError).toBe('Preview port conflict with another chat.');
  const silent = { ...taken, args: ['server.mjs', '--idle'] };
  const readinessCheck = { type: 'http' as const, timeoutMs: 500 };
  expect(await manager.run('w', { ...silent, readinessCheck })).toMatchObject({
    phase: 'failed',
    lastError: 'Preview readiness timed out.',
    logsTail: [`This server does not listen at http://127.0.0.1:${port}/.`],
  });
  close();
});

it('names what was in the way last', async () => {
  const port = await findFreePort();
  const time = new AbortController();
  const timeout = vi.spyOn(AbortSignal, 'timeout').mockReturnValue(time.signal);
  const start = manager.run('w', recipe(port, '--slow'));
  await eventually(() => expect(existsSync(join(folder, 'asked'))).toBe(true));
  timeout.mockRestore();
  time.abort();
  expect((await start).logsTail.at(-1)).toBe(`http://127.0.0.1:${port}/ did not answer in time.`);
});

it.each([
  ['reads another one from PORT', 'serve("page", process.env.PORT || WANTED)'],
  [
    'reads it from PORT, and ends without a word',
    'serve("page", process.env.PORT || WANTED).on("error", () => process.exit())',
  ],
  [
    'reads it from PORT, and seems to go on',
    `serve("page", process.env.PORT || WANTED).on("error", () => console.log("Listening on port WANTED"));
     setInterval(() => {}, 1000)`,
  ],
  [
    'goes on to the next, beside an API',
    'serve("page", 0, "Ready at \\x1b[36mhttp://127.0.0.1:\\x1b[1m"); serve("", 0, "API at http://127.0.0.1:")',
  ],
  [
    'goes on to the next long after its API is there',
    `serve("API", 0, "API at http://127.0.0.1:");
     setTimeout(() => serve("page", 0, "┃ Local    http://127.0.0.1:"), 4000)`,
  ],
])('finds the page of a server whose port is taken and that %s', async (_, code) => {
  const { port, close } = await occupy();
  const serve = `const serve = (text, port, says = 'On ') => {
    const server = require('node:http').createServer((_, answer) => {
      answer.writeHead(text ? 200 : 404).end(text);
    });
    return server.listen(port, '127.0.0.1', () => console.log(says + server.address().port + '/'));
  };`;
  const args = ['-e', serve + code.replaceAll('WANTED', String(port))];
  expect((await manager.run('w', { ...recipe(port), args })).phase).toBe('running');
  await eventually(async () =>
    expect(await (await fetch(String(told.at(-1)?.expectedUrl))).text()).toBe('page'),
  );
  close();
});

it.each([
  ['a script', { command: 'npm', args: ['start'] }],
  ['an argument', { args: ['server.mjs', '-p', '$PORT'] }],
])(
  'starts a server with its port from the first attempt if %s contains $PORT',
  async (_, words) => {
    const scripts = { start: 'npm run serve', serve: 'node server.mjs -p $PORT' };
    writeFileSync(join(folder, 'package.json'), JSON.stringify({ scripts }));
    const port = await findFreePort();
    const wanted = { ...recipe(port), ...words };
    const state = await manager.run('w', wanted);
    expect(state).toMatchObject({ phase: 'running', expectedUrl: `http://127.0.0.1:${port}/` });
    expect(started()).toHaveLength(1);
    await manager.stop('w');

    const stranger = await occupy();
    const expectedUrl = `http://127.0.0.1:${stranger.port}/`;
    const moved = await manager.run('w', { ...wanted, expectedUrl });
    expect(moved.phase).toBe('running');
    expect(await pageOf(moved)).toBe(started().at(-1));
    stranger.close();
  },
);

it('leaves PORT to the user if no script contains it', async () => {
  const port = await findFreePort();
  const code = `require('node:http').createServer((_, answer) => answer.end(String(process.env.PORT)))
    .listen(${port}, '127.0.0.1')`;
  const state = await manager.run('w', { ...recipe(port), args: ['-e', code] });
  expect(await (await fetch(String(state.expectedUrl))).text()).toBe('undefined');
});

it.each([
  ['before its page is there', 'api(); setTimeout(page, 300)'],
  ['after it', 'page(); setTimeout(api, 3000)'],
])('tells that a page is served whose API finds the one of another chat, %s', async (_, begin) => {
  const [own, shared] = [await findFreePort(), await findFreePort()];
  await manager.run('other', recipe(shared));
  const code = `const listen = (port) => require('node:http')
    .createServer((_, answer) => answer.end()).listen(port, '127.0.0.1');
  const page = () => listen(${own});
  const api = () => listen(${shared}).on('error', (error) => console.error(error));
  ${begin}`;
  const wanted = { ...recipe(own), args: ['-e', code] };
  await manager.run('w', wanted);
  await eventually(() =>
    expect(told.at(-1)).toMatchObject({
      phase: 'running',
      lastError: 'Preview port conflict with another chat.',
    }),
  );
  await manager.stop('other');
  expect(await manager.run('w', wanted)).toMatchObject({ phase: 'running', lastError: null });
});

it('lives on where the server before it died while the new start still looked at it', async () => {
  const wanted = recipe(await findFreePort());
  const { expectedUrl } = await manager.run('w', wanted);
  await fetch(`${expectedUrl}slow`);
  const again = manager.run('w', wanted);
  await eventually(() => expect(existsSync(join(folder, 'asked'))).toBe(true));
  process.kill(Number(started()[0]), 'SIGKILL');
  expect(await pageOf(await again)).toBe(started()[1]);
  // Whatever was in line after the start is done once this is.
  await manager.run('w', wanted);
  expect(started()).toHaveLength(2);
});

it('keeps the name of an address where nobody else answers, whatever the server listens on', async () => {
  const port = await findFreePort();
  const expectedUrl = `http://localhost:${port}/`;
  const state = await manager.run('w', { ...recipe(port, '--host', '::1'), expectedUrl });
  expect(state).toMatchObject({ phase: 'running', expectedUrl });
});

it('follows a server to the port that it chose by itself', async () => {
  manager.setSensitiveValues('w', ['127.0.0.1']);
  const [expected, chosen] = [await findFreePort(), await findFreePort()];
  const { args } = recipe(chosen);
  const state = await manager.run('w', { ...recipe(expected), args });
  expect(state).toMatchObject({ phase: 'running', expectedUrl: `http://127.0.0.1:${chosen}/` });
});

it('follows a running server that begins anew on another port', async () => {
  const first = await manager.run('w', recipe(await findFreePort()));
  await fetch(`${first.expectedUrl}move`).catch(() => {});
  await eventually(() => expect(told.at(-1)?.expectedUrl).not.toBe(first.expectedUrl));
  expect(await pageOf(told.at(-1) ?? first)).toBe(started()[0]);
  expect(told.at(-1)?.phase).toBe('running');
});

it('takes over the same server that somebody else started, and leaves it running', async () => {
  const port = await findFreePort();
  const { args } = recipe(port);
  const own = spawn(process.execPath, args, { cwd: folder, stdio: ['ignore', 'pipe', 'ignore'] });
  others.push(own);
  await once(own.stdout, 'data');
  const state = await manager.run('w', recipe(port));
  expect(state).toMatchObject({ phase: 'running', expectedUrl: `http://127.0.0.1:${port}/` });
  expect(state.logsTail[0]).toContain(`(PID ${own.pid})`);
  expect((await manager.restart('w', recipe(port))).phase).toBe('running');
  expect((await manager.status('w', recipe(port))).phase).toBe('running');
  expect(started()).toEqual([own.pid]);

  // Another one in the same folder is not meant.
  expect((await manager.run('x', recipe(port, '--more'))).logsTail[0]).toContain('occupied');
  await manager.dispose();
  expect(isAlive(own.pid ?? 0)).toBe(true);
  await manager.run('w', recipe(port));
  own.kill();
  await once(own, 'exit');
  expect(await manager.status('w', recipe(port))).toMatchObject({
    phase: 'failed',
    lastError: 'Attached preview is no longer ready.',
  });
});

it('says how a server ended that was running', async () => {
  const state = await manager.run('w', recipe(await findFreePort()));
  await fetch(`${state.expectedUrl}crash`).catch(() => {});
  await eventually(() =>
    expect(told.at(-1)).toMatchObject({
      phase: 'failed',
      lastError: 'Preview exited unexpectedly with code 3',
      lastExitCode: 3,
    }),
  );
});

it('has read all that a server printed, however busy this process was at its end', async () => {
  const stand = (ms: number) => Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, ms);
  const read: string[] = [];
  const reader = { longestSecret: () => 0, onLines: (lines: string[]) => read.push(...lines) };
  const script = ['-c', 'sleep 0.7; echo written'];
  // The end of all three is noticed at once, before the output of the second one is read.
  spawn('echo', ['first']).stdout.once('data', () => stand(1500));
  const server = new PreviewProcess({ ...recipe(1), command: '/bin/sh', args: script }, {}, reader);
  spawn('true').once('exit', () => stand(400));
  stand(400);
  expect([await server.ended, read]).toEqual([{ code: 0 }, ['written']]);
});

it('says why a command can not be started', async () => {
  const missing = { ...recipe(await findFreePort()), command: join(folder, 'missing') };
  const state = await manager.run('w', missing);
  expect(state).toMatchObject({ phase: 'failed', lastError: expect.stringContaining('ENOENT') });
  expect(state.logsTail).toEqual([state.lastError]);
  const shell = { enabled: true, command: 'touch started' };
  expect(await manager.run('w', { ...recipe(1), shell })).toMatchObject({
    phase: 'failed',
    lastError: 'Preview shell command must be approved before it can run.',
  });
  expect(started).toThrow('ENOENT');
});

it('shows no secret, whether it was known before or is only now', async () => {
  manager.setSensitiveValues('w', ['s3cret value']);
  const says = 'A=s3cret value B=s3cret%20value C=later\n';
  const state = await manager.run('w', recipe(await findFreePort(), '--says', says));
  expect(state.logsTail[0]).toBe('A=[REDACTED] B=[REDACTED] C=later');
  manager.registerSensitiveValues('w', ['later']);
  expect(told.at(-1)?.logsTail[0]).toBe('A=[REDACTED] B=[REDACTED] C=[REDACTED]');
});
