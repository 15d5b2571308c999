/*
 * Tests the store of change lists against a real Git checkout, and the cache of file diffs mostly
 * against a fake source that counts its reads. The store tests create files and commits, refresh
 * the lists and look them up again, replacing `readList` where they need a delay, a missing field
 * or a failure. The cache tests infer from the number of `readFile` calls whether a diff came from
 * the cache, from a shared request or from a new read.
 */
import { describe, expect, it, vi } from 'vitest';
import { type ChangeSource, createChangeSource } from '../source/change-source';
import { createTestCheckout } from '../source/checkout-fixture';
import { createChangeListStore, type ListedCheckout } from './change-lists';
import {
  countChangedPaths,
  type FileChangeEntry,
  listCommittedFiles,
  listUncommittedFiles,
} from './change-sets';
import { createFileDiffCache, withFileDiffTimeout } from './file-diffs';

async function openCheckout() {
  const checkout = await createTestCheckout();
  const place = { projectPath: checkout.folder, remoteConversationId: null };
  const source = createChangeSource(checkout.platform, place) as ChangeSource;
  const listed: ListedCheckout = { source, branch: 'main' };
  return { ...checkout, source, listed };
}

describe('the lists of changes', () => {
  it('list each file as staged, unstaged, untracked or committed, and load its diff', async () => {
    const { write, git, source, listed } = await openCheckout();
    await git('checkout', '-qb', 'work');
    await write('done.txt', 'done\n');
    await git('add', '.');
    await git('commit', '-qm', 'Done');
    // Gives one file three states: the commit has one line, the index two and the working tree
    // three. Each comparison therefore adds exactly one line, which is why every entry below ends
    // in +1.
    await write('done.txt', 'done\nmore\n');
    await git('add', '.');
    await write('done.txt', 'done\nmore\nand more\n');
    await write('new file.txt', 'new\n');
    const lists = createChangeListStore();
    await lists.refreshAll(listed);
    const { uncommitted, committed } = lists.find(listed);
    if (!uncommitted.changes || !committed.changes) throw new Error('Nothing was listed.');
    // The result is 2 although three uncommitted entries exist, because `done.txt` is both staged
    // and unstaged but counts as one path.
    expect(countChangedPaths(uncommitted.changes)).toBe(2);
    expect(committed.changes.commitCount).toBe(1);

    const entries = [
      ...listUncommittedFiles(uncommitted.changes),
      ...listCommittedFiles(committed.changes),
    ];
    const diffs = createFileDiffCache();
    const read = await Promise.all(entries.map((entry) => diffs.load(source, entry)));
    expect(
      entries.map(({ section, path }, index) => `${section} ${path} +${read[index]?.additions}`),
    ).toEqual([
      'Staged done.txt +1',
      'Unstaged done.txt +1',
      'Untracked new file.txt +1',
      'Committed done.txt +1',
    ]);

    const before = lists.getSnapshot();
    const readList = vi.spyOn(source, 'readList');
    await lists.refreshUncommitted(listed);
    // The identity of the snapshot matters, not just its content: a refresh that finds nothing new
    // must not publish, so subscribers aren't notified without need.
    expect(lists.getSnapshot()).toBe(before);
    // Checks that staged and unstaged changes are read in one call rather than two, because each call runs several git
    // commands.
    expect(readList).toHaveBeenCalledOnce();
  });

  it('still contain a file while the file is being committed', async () => {
    const { write, git, source, listed } = await openCheckout();
    await git('checkout', '-qb', 'work');
    await write('a.txt', 'a\n');
    const lists = createChangeListStore();
    await lists.refreshAll(listed);
    await git('add', '.');
    await git('commit', '-qm', 'A');
    // Keeps the real method before the spy replaces it. Calling `source.readList` inside the mock
    // would call the mock again.
    const readList = source.readList.bind(source);
    vi.spyOn(source, 'readList').mockImplementation(async (mode) => {
      // Makes the committed list arrive last, so the uncommitted list is already read and has to
      // be held back.
      if (mode === 'committed') await new Promise((resolve) => setTimeout(resolve, 300));
      return readList(mode);
    });
    const counts: number[] = [];
    lists.subscribe(() => {
      const { uncommitted, committed } = lists.find(listed);
      const own = uncommitted.changes ? countChangedPaths(uncommitted.changes) : 0;
      counts.push(own + (committed.changes?.commitCount ?? 0));
    });
    await lists.refreshAll(listed);
    // First the commit appears while `a.txt` is still listed as uncommitted, 1 + 1 = 2, then the
    // uncommitted entry goes away, 0 + 1 = 1. In the opposite order, the first count would be 0
    // and the file would briefly vanish.
    expect(counts).toEqual([2, 1]);
  });

  it('contain the staged files even if these have to be requested separately', async () => {
    const { write, git, source, listed } = await openCheckout();
    await write('a.txt', 'a\n');
    await git('add', '.');
    const readList = source.readList.bind(source);
    // Without `staged` in the response, the store has to send a second request with the mode
    // `staged`.
    vi.spyOn(source, 'readList').mockImplementation(async (mode) => ({
      ...(await readList(mode)),
      staged: undefined,
    }));
    const lists = createChangeListStore();
    await lists.refreshUncommitted(listed);
    expect(lists.find(listed).uncommitted.changes?.staged).toHaveLength(1);
  });

  it("contain an error and the last known changes if the changes can't be read again", async () => {
    const { write, source, listed } = await openCheckout();
    const lists = createChangeListStore();
    await write('a.txt', 'a\n');
    await lists.refreshUncommitted(listed);
    // The lookup with another branch succeeds because uncommitted changes are stored by checkout
    // alone.
    expect(lists.find({ source, branch: 'other' }).uncommitted.changes?.untracked).toHaveLength(1);
    vi.spyOn(source, 'readList').mockResolvedValue({ success: false, error: 'Locked' });
    await lists.refreshAll(listed);
    expect(lists.find(listed).uncommitted).toMatchObject({
      error: 'Locked',
      changes: { untracked: [{ path: 'a.txt' }] },
    });
    // The committed list was never read successfully, so there are no earlier changes to keep
    // beside the error.
    expect(lists.find(listed).committed).toEqual({ error: 'Locked' });
  });
});

describe('the diffs of single files', () => {
  const entry = (path: string, version?: string): FileChangeEntry => ({
    path,
    version,
    status: 'modified',
    section: 'Unstaged',
    mode: 'unstaged',
  });
  const open = (size = 1) => {
    const readFile = vi.fn(async (path: string) => ({
      success: true as const,
      untracked: false,
      diff: `diff --git a/${path} b/${path}\n@@ -0,0 +1 @@\n+${'x'.repeat(size)}\n`,
    }));
    const source = { key: 'local:/p', readFile } as unknown as ChangeSource;
    return { source, readFile, diffs: createFileDiffCache() };
  };

  it('are read once for simultaneous requests, and again for another version of a file', async () => {
    const { source, readFile, diffs } = open();
    await Promise.all([diffs.load(source, entry('a')), diffs.load(source, entry('a'))]);
    await diffs.load(source, entry('a'));
    expect(readFile).toHaveBeenCalledOnce();
    // Storing version 2 evicts the entry without a version, since the cache keeps one version per
    // file. The next load of that entry therefore causes the third read.
    await diffs.load(source, entry('a', '2'));
    await diffs.load(source, entry('a'));
    expect(readFile).toHaveBeenCalledTimes(3);
  });

  it('are cached only up to a certain number and size', async () => {
    const { source, readFile, diffs } = open();
    // One file more than the cache holds, so storing file 32 evicts file 0, the least recently
    // used. File 1 is still cached and the count stays at 33, while file 0 needs read 34.
    for (let index = 0; index < 33; index++) await diffs.load(source, entry(`${index}`));
    await diffs.load(source, entry('1'));
    expect(readFile).toHaveBeenCalledTimes(33);
    await diffs.load(source, entry('0'));
    expect(readFile).toHaveBeenCalledTimes(34);

    // At two bytes per character, this diff takes about 10 MiB, which exceeds the limit of 8 MiB.
    // It is still returned to the caller but evicted at once, so the second load reads it again.
    const large = open(5 * 1024 * 1024);
    expect(await large.diffs.load(large.source, entry('a'))).toMatchObject({ additions: 1 });
    await large.diffs.load(large.source, entry('a'));
    expect(large.readFile).toHaveBeenCalledTimes(2);
  });

  it('can be requested again after a request has timed out', async () => {
    vi.useFakeTimers();
    const { source, readFile, diffs } = open();
    // Only the first read hangs forever. Later calls use the normal fake response.
    readFile.mockReturnValueOnce(new Promise(() => {}));
    const waiting = withFileDiffTimeout(diffs.load(source, entry('a')));
    // The expectation is attached before the clock moves, so that the rejection already has a
    // handler when it happens.
    const ended = expect(waiting).rejects.toThrow('The file diff timed out.');
    await vi.advanceTimersByTimeAsync(15_000);
    vi.useRealTimers();
    await ended;
    // The timeout ends the waiting but not the request. Without this call, the next `load` would
    // join the request that never finishes.
    diffs.abandon(source, entry('a'));
    expect(await diffs.load(source, entry('a'))).toMatchObject({ path: 'a' });
  });
});
