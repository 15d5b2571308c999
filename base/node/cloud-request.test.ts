import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer } from 'node:net';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, it, onTestFinished } from 'vitest';
import { sendToCloud } from './cloud-request';

/** Answers how many requests it has seen, and drops its connections when it is told to. */
const SERVICE = `
  const connections = [];
  let requests = 0;
  const server = require('node:http').createServer((_, response) => response.end(String(++requests)));
  server.on('connection', (connection) => connections.push(connection));
  server.listen(0, '127.0.0.1', () => console.log(server.address().port));
  process.stdin.on('data', () => connections.splice(0).map((connection) => connection.resetAndDestroy()));
`;

it('repeats on a new connection what only reads, and nothing else', async () => {
  const service = spawn(process.execPath, ['-e', SERVICE], { stdio: ['pipe', 'pipe', 'inherit'] });
  onTestFinished(() => void service.kill());
  const [port] = await once(service.stdout, 'data');
  const address = `http://127.0.0.1:${String(port).trim()}`;
  const ask = async (method: 'GET' | 'POST') =>
    (await sendToCloud(address, '/', { method, timeoutMs: 10_000 })).text();
  /** The connections end while this process stands still, as it does while the computer sleeps. */
  const sleep = async () => {
    service.stdin.write('drop');
    await nextTurn();
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 300);
  };
  expect(await ask('GET')).toBe('1');
  await sleep();
  expect(await ask('GET')).toBe('2');
  await sleep();
  await expect(ask('POST')).rejects.toThrow('The cloud service cannot be reached.');
});

it('says in words for the user that nobody answers, and leaves a stop of the caller alone', async () => {
  const silent = createServer().listen(0, '127.0.0.1');
  onTestFinished(() => void silent.close());
  await once(silent, 'listening');
  const address = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`;
  await expect(sendToCloud(address, '/', { timeoutMs: 50 })).rejects.toMatchObject({
    name: 'TimeoutError',
    message: 'The cloud service cannot be reached. Check your connection and try again.',
  });
  const signal = AbortSignal.abort(new Error('Not needed any more.'));
  await expect(sendToCloud(address, '/', { timeoutMs: 10_000, signal })).rejects.toThrow(
    'Not needed any more.',
  );
});
