/** `npm run bench:projects`: what the user waits for, and what stands still, while projects are made. */
import { mkdtemp, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { it } from 'vitest';
import { median } from './large-project';
import { WorkingApplication } from './working-application';

const STARTERS = 7;

/** Reads how long the application's main process stood still from one moment to another. */
async function longestBlock(file: string, from: number, to: number): Promise<number> {
  const notes = (await readFile(file, 'utf8')).trim().split('\n');
  const blocks = notes.map((note) => note.split(' ').map(Number));
  return Math.max(...blocks.map(([at = 0, length = 0]) => (at >= from && at <= to ? length : 0)));
}

it('makes projects from starters', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'projects-bench-'));
  const file = join(folder, 'blocks');
  const working = await WorkingApplication.start(async () => {}, {
    BLOCKS_FILE: file,
    NODE_OPTIONS: `--import ${join(import.meta.dirname, 'block-monitor.mjs')}`,
  });
  await working.cloud.fault({
    kind: 'status',
    status: 200,
    path: '/deployments/capabilities',
    body: { lean_publish_enabled: true },
  });
  const blocks: number[] = [];
  for (let round = 0; round < STARTERS; round += 1) {
    const begun = Date.now();
    const answer = await working.call('session.createProjectFolder', `shop ${round}`, 'nextjs');
    if (!answer.success) throw new Error(String(answer.error));
    // The first commit follows the answer.
    await delay(2000);
    blocks.push(await longestBlock(file, begun, Date.now()));
  }
  process.stdout.write(`longest-block\t${median(blocks).toFixed(1)}\tms\n`);
  await working.stop();
  await rm(folder, { recursive: true });
});
