import { once } from 'node:events';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished, vi } from 'vitest';
import { findFreePort } from '../../base/node/free-port';
import { startOrReuseViteServer } from './page-server.mjs';

it('startOrReuseViteServer uses a server that is already running, unless it belongs to another user', async () => {
  const root = await mkdtemp(join(tmpdir(), 'page-server-'));
  onTestFinished(() => rm(root, { recursive: true }));
  vi.stubEnv('XDG_STATE_HOME', root);
  onTestFinished(() => void vi.unstubAllEnvs());
  const port = await findFreePort();
  await mkdir(join(root, 'app', 'renderer'), { recursive: true });
  await writeFile(join(root, 'package.json'), '{"type":"module"}');
  await writeFile(
    join(root, 'app', 'renderer', 'vite.config.ts'),
    `export default { root: ${JSON.stringify(root)}, server: { host: '127.0.0.1', port: ${port} } };`,
  );

  const first = await startOrReuseViteServer(root);
  const second = await startOrReuseViteServer(root);
  expect(second.address).toBe(first.address);
  await second.close();
  await first.close();

  const stranger = createServer((_request, response) => response.end('page'));
  await once(stranger.listen(port, '127.0.0.1'), 'listening');
  onTestFinished(() => void stranger.close());
  await expect(startOrReuseViteServer(root)).rejects.toThrow('is already in use');
});
