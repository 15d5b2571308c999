/*
 * Exercises the store against real files in a temporary folder that is made anew for each test.
 * Opening a second store on the same folder shows what reached the disk, because a new store has
 * nothing in memory. Write failures are provoked by putting an ordinary file where the folder
 * belongs.
 */
import { mkdtemp, readdir, readFile, rm, stat, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest';
import { eventually } from '../../../tests/eventually';
import { KeptTextStore } from './kept-text-store';

let home: string;
let folder: string;
beforeEach(async () => {
  home = await mkdtemp(join(tmpdir(), 'kept-texts-'));
  folder = join(home, 'kept-texts');
});
afterEach(() => rm(home, { recursive: true }));

const open = (onSavingChanged = vi.fn()) => new KeptTextStore(folder, onSavingChanged);

async function contents(): Promise<string> {
  const names = await readdir(folder);
  return (await Promise.all(names.map((name) => readFile(join(folder, name), 'utf8')))).join();
}

it('drafts are written to disk shortly after a change, separately for each account', async () => {
  const store = open();
  // Fakes only the timers that delay a write. The file operations stay real, so the test must wait
  // for them afterwards.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  await store.keep('ada', { chat: 'Fix the shop' });
  // The line break and quotes check that a text still takes up a single line of the file.
  await store.keep('ada', { chat: 'Fix the shop\nand "all" else' });
  await store.keep('ada', { other: 'Forgotten' });
  await store.keep('ada', { other: null });
  // An ID with path characters must not lead outside the folder; `contents` finds this text only
  // if it was stored inside.
  await store.keep('../bob', { chat: 'A letter' });
  // Checks that the texts are written after a short time, even if neither `save` nor `close` is called.
  vi.advanceTimersByTime(500);
  vi.useRealTimers();
  await eventually(async () => {
    // File names are hashes, so either account may be listed first.
    expect(await contents()).toMatch(/all.*letter|letter.*all/s);
    expect((await readdir(folder)).join()).not.toContain('.tmp-');
  });
  expect(await open().read('ada')).toEqual({ chat: 'Fix the shop\nand "all" else' });
  expect(await open().read('../bob')).toEqual({ chat: 'A letter' });
  expect(await open().read('eve')).toEqual({});
  const [name = ''] = await readdir(folder);
  expect((await stat(join(folder, name))).mode & 0o777).toBe(0o600);
});

it('deleting a draft also deletes partially written temporary files that contain it', async () => {
  const store = open();
  await store.keep('ada', { chat: 'secret plan' });
  await store.close();
  const [name] = await readdir(folder);
  // Imitates a write that was cut short. The next store clears such files when it first loads the
  // account, before it reads the texts.
  await writeFile(join(folder, `${name}.tmp-${2 ** 30}-1-ab`), 'secret pl');
  const next = open();
  await next.keep('ada', { chat: null });
  await next.close();
  expect(await contents()).not.toContain('secret');
});

it("wouldLoseUnsentText returns true only if an unsent draft can't be written to disk", async () => {
  const store = open();
  await store.keep('ada', { 'draft/chat': 'Fix the shop', 'draft/other': 'Later' });
  expect(await store.wouldLoseUnsentText()).toBe(false);
  await rm(folder, { recursive: true });
  // With a file in the folder's place, later writes fail.
  await writeFile(folder, 'no folder');
  await store.keep('ada', { 'route/': '/chat/1', 'draft/other': null });
  // The save fails, yet no draft is lost: `route/` is not a draft key, `draft/other` was deleted,
  // and `draft/chat` still equals its written line.
  expect(await store.wouldLoseUnsentText()).toBe(false);
  await store.keep('ada', { 'draft/chat': 'Fix the shop now' });
  // Now `draft/chat` differs from the line last written, so quitting would lose it.
  expect(await store.wouldLoseUnsentText()).toBe(true);
  await rm(folder);
  // With the obstacle gone, the check itself saves the change.
  expect(await store.wouldLoseUnsentText()).toBe(false);
});

it('drafts that could not be written are reported, and written later', async () => {
  await writeFile(folder, 'no folder');
  const onSavingChanged = vi.fn();
  const store = open(onSavingChanged);
  // Loading may already fail here, so a rejection is tolerated. The next `keep` can still work,
  // because a failed load is forgotten and tried again.
  await store.keep('ada', { chat: 'Fix the shop' }).catch(() => {});
  expect(await store.save('ada')).toBe(false);
  await store.close();
  expect(onSavingChanged).toHaveBeenLastCalledWith(false);
  await rm(folder);
  await store.keep('ada', { chat: 'Fix the shop now' });
  await store.close();
  expect(onSavingChanged.mock.calls.at(-1)).toEqual([true]);
  expect(await open().read('ada')).toEqual({ chat: 'Fix the shop now' });
});
