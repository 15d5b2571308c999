import { once } from 'node:events';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, it, onTestFinished } from 'vitest';
import { forwardRequest, HERE } from './forward';

async function listen(answer: RequestListener): Promise<number> {
  const server = createServer(answer).listen(0, HERE);
  onTestFinished(() => void server.close());
  await once(server, 'listening');
  return (server.address() as AddressInfo).port;
}

it('brings the whole page of an app that writes it in pieces', async () => {
  const app = await listen((_request, response) => {
    response.write('<h1>Goods</h1>');
    response.write('<p>Tea</p>');
    response.end('<p>Café</p>');
  });
  const front = await listen((request, response) => void forwardRequest(app, request, response));
  const page = await fetch(`http://${HERE}:${front}/`);
  expect(await page.text()).toBe('<h1>Goods</h1><p>Tea</p><p>Café</p>');
});
