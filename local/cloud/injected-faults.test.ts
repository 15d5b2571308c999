import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import { eventually } from '../../tests/eventually';
import type { Fault } from './injected-faults';
import {
  startTestService,
  subscribeAndCollectMessages,
  type TestCaller,
  type TestService,
} from './test-service';

let service: TestService;
let host: TestCaller;

beforeAll(async () => {
  service = await startTestService();
});
beforeEach(async () => {
  host = await service.signIn('host');
  await host.json('DELETE', '/test/faults');
});
afterAll(() => service.close());

const cause = (fault: Fault) => host.json('POST', '/test/faults', fault);
const newChat = () => host.request('POST', '/chat/conversations', {});
const countChats = async () =>
  (await host.json<{ total: number }>('GET', '/chat/conversations')).total;

describe('tests can make the cloud service', () => {
  it('delay a response or return an error status', async () => {
    await cause({ kind: 'status', status: 503, path: '/chat/conversations', times: 1 });
    expect((await newChat()).status).toBe(503);
    expect((await newChat()).status).toBe(200);
    await cause({ kind: 'late', milliseconds: 150, path: '/projects', method: 'GET' });
    const started = performance.now();
    await host.json('GET', '/projects/capabilities');
    expect(performance.now() - started).toBeGreaterThan(140);
  });

  it('drop the connection before or after the request is processed', async () => {
    const before = await countChats();
    await cause({ kind: 'drop-before', path: '/chat/conversations', method: 'POST', times: 1 });
    await expect(newChat()).rejects.toThrow();
    expect(await countChats()).toBe(before);
    await cause({ kind: 'drop-after', path: '/chat/conversations', method: 'POST', times: 1 });
    await expect(newChat()).rejects.toThrow();
    expect(await countChats()).toBe(before + 1);
  });

  it('send a request through a proxy that changes the response', async () => {
    const other = createServer((request, response) => {
      const headers = request.headers as Record<string, string>;
      void fetch(service.address + request.url, { headers }).then(async (answer) => {
        response.writeHead(answer.status).end((await answer.text()).replace('"host"', '"guest"'));
      });
    });
    await new Promise<void>((listens) => other.listen(0, '127.0.0.1', listens));
    const { port } = other.address() as AddressInfo;
    const { id } = await host.json<{ id: string }>('POST', '/chat/conversations', {});
    const path = `/chat/conversations/${id}`;
    await cause({ kind: 'forward', to: `http://127.0.0.1:${port}`, path, method: 'GET' });
    expect(await host.json('GET', path)).toMatchObject({ id, access_role: 'guest' });
    other.close();
    other.closeAllConnections();
  });

  it('treat all access tokens as expired', async () => {
    await cause({ kind: 'expire-tokens' });
    expect((await host.request('GET', '/auth/me')).status).toBe(401);
    const renewed = await service.signIn('host');
    expect((await renewed.request('GET', '/auth/me')).status).toBe(200);
  });

  it('withhold a realtime message or send a forged message', async () => {
    const { id } = await host.json<{ id: string }>('POST', '/chat/conversations', {});
    const channel = `chat:conversation:${id}`;
    const { heard, close } = await subscribeAndCollectMessages(service, host, channel);
    const rename = (title: string) => host.json('PATCH', `/chat/conversations/${id}`, { title });
    await cause({ kind: 'skip-frame', channel });
    await rename('lost');
    await rename('heard');
    await cause({ kind: 'publish', channel, data: { title: 'made up' } });
    await eventually(() => expect(heard.map(({ title }) => title)).toEqual(['heard', 'made up']));
    close();
  });
});
