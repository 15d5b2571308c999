/*
 * Starts real Node.js servers with the bundled script loaded through NODE_OPTIONS, and sends them
 * requests from the current user and from another account. The bundle is built once for all tests,
 * while each test starts its own server and reads its port from the output. The tests are skipped
 * where requests can't be sent as another user.
 */
import { spawn } from 'node:child_process';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, it, onTestFinished } from 'vitest';
import { bundleScriptThatRestrictsServersToCurrentUser } from '../../scripts/build.mjs';
import { eventually } from '../../tests/eventually';
import {
  canRunAsOtherUser,
  requestAsOtherUser,
  sendRequestsAsOtherUser,
} from '../../tests/requests-as-other-user';
import {
  blockOtherUsersFromNodeServers,
  createNodeOptionsToBlockOtherUsers,
} from './visitor-guard';

const SERVER = `const cluster = require('node:cluster');
const { isMainThread, Worker } = require('node:worker_threads');
const [, , way] = process.argv;
if (way === 'worker' && isMainThread) new Worker(__filename, { argv: [way] });
else if (way === 'cluster' && cluster.isPrimary) cluster.fork();
else {
  const host = way === 'named' ? '127.0.0.1' : undefined;
  const serve = (wanted, text) => {
    const server = require('node:http').createServer((request, answer) => {
      console.log('asked');
      // Closes the connection after the response. Otherwise, the next request could use it, and reach a server that no
      // longer listens.
      answer.setHeader('Connection', 'close');
      if (request.url === '/who') return answer.end(request.socket.remoteAddress);
      if (request.url !== '/anew') return answer.end(text);
      const { port } = server.address();
      server.close();
      serve(port, 'a new secret');
    });
    server.listen(wanted, host, () => console.log('port ' + server.address().port));
  };
  serve(0, 'a secret');
}`;

let folder: string;

beforeAll(async () => {
  // The path contains spaces, quotes and a backslash, because the application's folder may have such a name.
  folder = mkdtempSync(join(tmpdir(), 'a "guard" \\'));
  writeFileSync(join(folder, 'server.cjs'), SERVER);
  await bundleScriptThatRestrictsServersToCurrentUser(folder);
  // Has to run before `serve`, because `createNodeOptionsToBlockOtherUsers` reads the path that is
  // stored here.
  blockOtherUsersFromNodeServers(join(folder, 'visitor-guard.cjs'));
});
afterAll(() => rmSync(folder, { recursive: true }));

async function serve(way: string) {
  const server = spawn(process.execPath, [join(folder, 'server.cjs'), way], {
    env: {
      ...process.env,
      NODE_OPTIONS: createNodeOptionsToBlockOtherUsers('--no-deprecation'),
    },
  });
  onTestFinished(() => void server.kill());
  let output = '';
  // Collects both streams, because the server prints its port to stdout, and the script writes its
  // notice to stderr.
  for (const stream of [server.stdout, server.stderr]) {
    stream.on('data', (text) => {
      output += text;
    });
  }
  const port = await eventually(async () => {
    // The line break shows that the number is complete. Output can arrive in pieces, and "port 41"
    // might be the start of "port 41234".
    expect(output).toMatch(/port \d+\n/);
    return /port (\d+)/.exec(output)?.[1];
  });
  return { port, said: () => output };
}

it.runIf(canRunAsOtherUser).each(['plain', 'worker', 'cluster'])(
  'a server that is restricted to the current user refuses connections from other user accounts of this computer (type of server: %s)',
  async (way) => {
    const { port, said } = await serve(way);
    // The server listens on all addresses, so the other user could also reach it at 127.0.0.2.
    for (const host of ['127.0.0.1', '127.0.0.2']) {
      expect(await requestAsOtherUser(`http://${host}:${port}/`)).toBe('ECONNRESET');
    }
    // Checks that requests are refused even if the client disconnects immediately. By the time the server handles such
    // a request, the connection is no longer in the system's connection tables.
    for (const goodbye of ['destroy', 'resetAndDestroy'] as const) {
      await sendRequestsAsOtherUser(Number(port), goodbye);
    }
    expect(await (await fetch(`http://127.0.0.1:${port}/`)).text()).toBe('a secret');
    await eventually(async () => {
      // The only request that reached the handler is the current user's `fetch`. The notice also
      // appears once, although several connections were refused.
      expect(said().match(/asked/g)).toHaveLength(1);
      expect(said().match(/another user account on this computer/g)).toHaveLength(1);
    });
  },
);

it.runIf(canRunAsOtherUser)(
  'a server that is restricted to the current user also accepts connections at the IPv6 address of "localhost"',
  async () => {
    const { port } = await serve('named');
    // Tries repeatedly, because the script opens the IPv6 port only some time after the server has
    // started to listen.
    const text = await eventually(async () => (await fetch(`http://[::1]:${port}/`)).text());
    expect(text).toBe('a secret');
    expect(await requestAsOtherUser(`http://[::1]:${port}/`)).toBe('ECONNRESET');
    expect(await (await fetch(`http://[::1]:${port}/who`)).text()).toBe('127.0.0.1');

    // Makes the app replace its server with a new one on the same port, while a connection to the old server is still
    // open.
    const waiting = get(`http://127.0.0.1:${port}/anew`).on('error', () => {});
    onTestFinished(() => void waiting.destroy());
    // Succeeds only if the old server's IPv6 port is freed despite the open connection. Otherwise,
    // the new server couldn't take it over.
    await eventually(async () => {
      expect(await (await fetch(`http://[::1]:${port}/`)).text()).toBe('a new secret');
    });
  },
);
