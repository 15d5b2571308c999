/*
 * Checks the retries, time limits and cancellation of `sendToCloud` against local servers. The
 * retry test runs its server in a worker thread, which can close connections while this thread is
 * blocked. The other tests use servers that never finish an answer, so that only a time limit or
 * an abort ends the request.
 */
import { once } from 'node:events';
import { createServer as createHttpServer } from 'node:http';
import { type AddressInfo, createServer } from 'node:net';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { Worker } from 'node:worker_threads';
import { expect, it, onTestFinished } from 'vitest';
import { collectGarbage } from '../../tests/collect-garbage';
import { STEP_TIMEOUT_MS } from '../../tests/step-timeout';
import { sendToCloud } from './cloud-request';

/**
 * The code of a worker thread with an HTTP server that responds with the number of requests it has received. When the
 * test posts a message to the worker, the server closes its connections.
 */
const SERVICE = `
  const { parentPort, workerData: dropped } = require('node:worker_threads');
  const connections = [];
  let requests = 0;
  const server = require('node:http').createServer((_, response) => response.end(String(++requests)));
  server.on('connection', (connection) => connections.push(connection));
  server.listen(0, '127.0.0.1', () => parentPort.postMessage(server.address().port));
  parentPort.on('message', () => {
    connections.splice(0).map((connection) => connection.resetAndDestroy());
    Atomics.store(dropped, 0, 1);
    Atomics.notify(dropped, 0);
  });
`;

it('sendToCloud repeats a GET request if its connection was closed, but not a POST request', async () => {
  // A flag shared with the worker, which sets it to 1 once it has reset the connections.
  const dropped = new Int32Array(new SharedArrayBuffer(4));
  const service = new Worker(SERVICE, { eval: true, workerData: dropped });
  onTestFinished(() => void service.terminate());
  const [port] = await once(service, 'message');
  const address = `http://127.0.0.1:${port}`;
  const ask = async (method: 'GET' | 'POST') =>
    (await sendToCloud(address, '/', { method, timeoutMs: STEP_TIMEOUT_MS })).text();
  /** Blocks this thread while the server closes the connections, as if the computer were asleep. */
  const sleep = async () => {
    await nextTurn();
    // Clears the flag before the message is posted. Otherwise the 1 from the previous call would
    // let `Atomics.wait` return at once.
    Atomics.store(dropped, 0, 0);
    service.postMessage('drop');
    // Blocking keeps the event loop from noticing the reset, so the next request may still take
    // the dead connection. If the worker has already stored 1, this returns immediately.
    Atomics.wait(dropped, 0, 0);
  };
  expect(await ask('GET')).toBe('1');
  await sleep();
  // The attempt on the closed connection never reached the request handler, so the repeated one
  // counts as number 2.
  expect(await ask('GET')).toBe('2');
  await sleep();
  await expect(ask('POST')).rejects.toThrow('The cloud service cannot be reached.');
});

it("sendToCloud throws a user-friendly error on timeout, but the caller's abort reason on cancellation", async () => {
  const silent = createServer().listen(0, '127.0.0.1');
  onTestFinished(() => void silent.close());
  await once(silent, 'listening');
  const address = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`;
  await expect(sendToCloud(address, '/', { timeoutMs: 50 })).rejects.toMatchObject({
    name: 'TimeoutError',
    message: 'The cloud service cannot be reached. Check your connection and try again.',
  });
  // This signal is already aborted, so `sendToCloud` rethrows the abort reason instead of the
  // message for users.
  const signal = AbortSignal.abort(new Error('Not needed any more.'));
  await expect(sendToCloud(address, '/', { timeoutMs: 10_000, signal })).rejects.toThrow(
    'Not needed any more.',
  );
});

it("a request's time limit also applies while the response's body is read, even after a garbage collection", async () => {
  // Sends a part of the body but never ends it, so `text()` can't finish by itself.
  const server = createHttpServer((_, response) => response.write('The first part')).listen(0);
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  await once(server, 'listening');
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  const { signal } = new AbortController();
  const read = async () => {
    const response = await sendToCloud(address, '/', { timeoutMs: 500, signal });
    const text = response.text();
    await collectGarbage();
    return text;
  };
  // Errors from `text()` occur after `sendToCloud` has returned, so `toUserError` doesn't replace
  // them.
  await expect(read()).rejects.toMatchObject({ name: 'TimeoutError' });
}, 60_000);
