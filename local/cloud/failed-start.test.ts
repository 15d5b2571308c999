import { once } from 'node:events';
import { createServer } from 'node:net';
import { afterEach, expect, it, vi } from 'vitest';
import { startCloudService } from './cloud-service';
import { startTestService } from './test-service';

afterEach(() => void vi.useRealTimers());

it('a service that can’t start because its port is taken leaves no timers that would use the closed database', async () => {
  const service = await startTestService();
  const host = await service.signIn('host');
  const { id } = await host.json<{ id: string }>('POST', '/chat/conversations', {});
  // This prompt waits for an agent runtime, also after the next start.
  const command = { command_id: 'waiting', kind: 'send', content: 'Hello' };
  await host.json('POST', `/agents/conversation-actors/${id}/commands`, { command });
  await service.stop();

  const otherProgram = createServer().listen(Number(new URL(service.address).port), '127.0.0.1');
  await once(otherProgram, 'listening');
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
  const { dataFolder } = service;
  await expect(startCloudService({ dataFolder, runMode: 'test' })).rejects.toThrow('EADDRINUSE');
  // Lets the timer run that terminates websockets half a second after the service was closed.
  vi.advanceTimersByTime(1000);
  expect(vi.getTimerCount()).toBe(0);
  vi.useRealTimers();
  otherProgram.close();
  await service.close();
});
