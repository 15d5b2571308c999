/*
 * Plays a whole round trip with a simulated desktop and sandbox: a chat goes to the cloud, its
 * files change there, and it comes back. It runs once for each kind of code host.
 */
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { MovingDesktop } from './moves-fixture';
import { write } from './source/source-fixture';

let desk: MovingDesktop;

beforeAll(async () => {
  desk = await MovingDesktop.start();
});
// Both cases share one desktop, so hooks set by one test would otherwise remain active in the
// next.
beforeEach(() => {
  desk.sandbox.onRequest = () => undefined;
  desk.sandbox.afterRequest = () => undefined;
});
afterAll(() => desk.stop());

it.each(['github', 'vostrel'] as const)('takes a chat to the cloud and back by %s', async (way) => {
  const { id, folder, git } = await desk.newChat(`trip-${way}`, way);
  await write(folder, { 'a.txt': 'two', '.env': 'KEY=1' });
  const moved = await desk.moveToCloud(id);
  expect(moved).toMatchObject({ success: true, handoff: { phase: 'cloud_queued' } });
  await desk.arrive(id);
  await desk.sandbox.work(id, { 'a.txt': 'three', '.env': 'KEY=2' });
  expect(await desk.comeBack(id)).toMatchObject({ success: true, projectPath: folder });
  expect(await readFile(join(folder, 'a.txt'), 'utf8')).toBe('three');
  expect(await readFile(join(folder, '.env'), 'utf8')).toBe('KEY=2');
  expect(await git('status', '--porcelain')).toBe('');
  // `.env` travels both ways but must not appear in any commit. `--all` covers every ref, not only
  // the current branch.
  expect(await git('log', '--all', '--name-only', '--format=')).not.toContain('.env');
  expect(desk.sandbox.statusOf(id)).toMatchObject({ phase: 'idle', direction: 'to_local' });
});
