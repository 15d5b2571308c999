import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { isAlive } from '../../../base/node/is-alive';
import { buildVersion } from './build-version';
import { RunLog } from './run-log';
import { createVersionCommands } from './version-commands';

it('a build that watches its files does not go on for ever', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'endless-'));
  try {
    const scripts = { build: 'echo pid $$; sleep 1000' };
    await writeFile(join(folder, 'package.json'), JSON.stringify({ scripts }));
    const log = new RunLog();
    const { signal } = new AbortController();
    const startCommand = createVersionCommands();
    const building = buildVersion({
      ...{ folder, variables: {}, startCommand, log, signal, limitMs: 1000 },
    });
    await expect(building).rejects.toThrow('npm run build did not end within');
    const [, pid] = /^pid (\d+)/m.exec(log.text) ?? [];
    if (pid) expect(isAlive(Number(pid))).toBe(false);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
});
