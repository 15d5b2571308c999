/*
 * Runs the log forwarding handler behind a real HTTP server on the loopback interface and checks
 * the status that a client gets. The server is shared, while the handler is created anew for each
 * test from mocked callbacks. Tests change those mocks or `isCurrent`, send a request with `send`,
 * and then look at the status and the recorded upload calls.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { eventually } from '../../../tests/eventually';
import { createHandlerToForwardLogsToCloud, type LogForwardingOptions } from './log-upload-relay';

const server = createServer();
const onRefused = vi.fn();
const upload = vi.fn<LogForwardingOptions['upload']>();
const accessToken = vi.fn<LogForwardingOptions['accessToken']>();
/**
 * The handler reads this through a closure, so a test can withdraw consent after the handler was
 * created.
 */
let isCurrent = true;

beforeEach(async () => {
  isCurrent = true;
  upload.mockResolvedValue(200);
  accessToken.mockImplementation(async ({ force }) => (force ? 'renewed' : 'token'));
  const relay = createHandlerToForwardLogsToCloud({
    relayToken: 'relay',
    isCurrent: () => isCurrent,
    accessToken,
    upload,
    onRefused,
  });
  // The server outlives a test, so the previous handler must go first. Otherwise two handlers
  // would answer the same request.
  server.removeAllListeners('request').on('request', relay);
  // Port 0 lets the system choose a free port, which `send` reads back from the server's address.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
});
afterEach(async () => {
  vi.clearAllMocks();
  await new Promise((resolve) => server.close(resolve));
});

async function send(
  headers: Record<string, string> = {},
  path = '/v1/logs',
  body: string = 'batch',
): Promise<number> {
  const { port } = server.address() as AddressInfo;
  const answer = await fetch(`http://127.0.0.1:${port}${path}`, {
    method: 'POST',
    headers: {
      Authorization: 'Bearer relay',
      'Content-Type': 'application/x-protobuf',
      Connection: 'close',
      ...headers,
    },
    body,
  });
  return answer.status;
}

it('the log upload server accepts only valid batches from the collector', async () => {
  expect(await send({ Authorization: 'Bearer other' })).toBe(403);
  expect(await send({ 'Content-Encoding': 'gzip' })).toBe(403);
  expect(await send({ 'Content-Type': 'text/plain' })).toBe(403);
  expect(await send({}, '/v1/traces')).toBe(403);
  // 300,000 bytes exceed the limit of 262,144. The headers are valid here, so the request gets as
  // far as reading the body and is answered with 413 instead of 403.
  expect(await send({}, '/v1/logs', 'x'.repeat(300_000))).toBe(413);
  isCurrent = false;
  expect(await send()).toBe(403);
  expect(upload).not.toHaveBeenCalled();
});

it('the log upload server rejects batches if the account that allowed sharing logs is not signed in', async () => {
  accessToken.mockResolvedValue(null);
  expect(await send()).toBe(403);
  expect(upload).not.toHaveBeenCalled();
});

it('the log upload server retries a rejected upload once with a new access token, then reports the rejection', async () => {
  // Applies to one call only. The second attempt gets the default status 200 from `beforeEach`.
  upload.mockResolvedValueOnce(401);
  expect(await send()).toBe(200);
  expect(upload.mock.calls.map(([token]) => token)).toEqual(['token', 'renewed']);
  expect(String(Buffer.from(upload.mock.lastCall?.[1] ?? []))).toBe('batch');
  expect(onRefused).not.toHaveBeenCalled();
  // A 403 ends the loop after one attempt, because only a 401 leads to a second one.
  upload.mockResolvedValue(403);
  expect(await send()).toBe(403);
  // The callback runs when the response closes, which can be after the client has received the
  // status.
  await eventually(() => expect(onRefused).toHaveBeenCalledTimes(1));
});

it('the log upload server returns status 503 if the upload to the cloud service fails', async () => {
  upload.mockRejectedValue(new Error('The service is away.'));
  expect(await send()).toBe(503);
});
