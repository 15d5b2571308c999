/*
 * Tests the diff loader on checkouts in a real folder, and the parsing, merging and batching
 * functions on their own. Spies on the source count whole reads, which tells an update of single
 * files from a complete new read. File watching takes an unknown time, so those tests poll until
 * the expected state appears, while the batching test runs on fake timers.
 */
import { rename } from 'node:fs/promises';
import { join } from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { runWithoutPausing } from '../../../../base/common/pausable-work';
import { removeFolderWithRetries } from '../../../../base/node/remove-folder-fixture';
import { createFileChangeBatcher } from '../source/batch-file-changes';
import { type ChangeSource, createChangeSource } from '../source/change-source';
import { createTestCheckout } from '../source/checkout-fixture';
import {
  joinWorkingTreeDiff,
  mergeWorkingTreeDiff,
  parseWorkingTreeDiff,
} from './working-tree-diff';
import { createWorkingTreeDiffLoader, type DiffSourceMode } from './working-tree-loader';

const WAIT = { timeout: 60_000 };

/**
 * Creates a checkout and a spied source, but no loader yet, so that a test can write files or
 * replace methods of the source before it calls `begin`.
 */
async function openCheckout(mode: DiffSourceMode = 'unstaged') {
  const checkout = await createTestCheckout();
  const place = { projectPath: checkout.folder, remoteConversationId: null };
  const source = createChangeSource(checkout.platform, place) as ChangeSource;
  const readDiff = vi.spyOn(source, 'readDiff');
  const begin = () => {
    const loader = createWorkingTreeDiffLoader(source, mode);
    onTestFinished(loader.begin());
    const files = () =>
      loader
        .getSnapshot()
        .diff?.files.map(({ key, status, additions }) => `${status} ${key} +${additions}`);
    // Without arguments, this waits for an empty list of files. A diff that hasn't been read yet
    // gives undefined, which doesn't count as empty.
    const shows = (...expected: string[]) =>
      vi.waitFor(() => expect(files()).toEqual(expected), WAIT);
    return { loader, shows };
  };
  return { ...checkout, source, readDiff, begin };
}

describe('the diff of a checkout', () => {
  it('reads only the files that have changed, and reuses the previous result for all others', async () => {
    const { write, append, begin, readDiff, folder } = await openCheckout();
    // Spaces, brackets, quotes and a non-ASCII letter show whether the path survives git's quoting
    // and pattern matching and still equals the file's key.
    const odd = 'docs/a b/[é] "x".md';
    await write('readme.md', 'Changed\n');
    await write(odd, 'one\n');
    const { loader, shows } = begin();
    await shows('modified readme.md +1', `untracked ${odd} +1`);
    // At the beginning, the loader reads the whole diff twice. Only after that does it read changed files one by one.
    await vi.waitFor(() => expect(readDiff).toHaveBeenCalledTimes(2), WAIT);
    // A call is counted when the read begins, so its end must be awaited too.
    await vi.waitFor(() => expect(loader.getSnapshot().isRefreshing).toBe(false), WAIT);
    const [readme] = loader.getSnapshot().diff?.files ?? [];

    // Appends again on each attempt, because the update comes some time after a write. The file
    // started with one added line, so a higher number proves that it was read again.
    await vi.waitFor(async () => {
      await append(odd, 'more\n');
      expect(loader.getSnapshot().diff?.files[1]?.additions).toBeGreaterThan(1);
    }, WAIT);
    // Still two whole reads, so the new lines came from reading the single file. The untouched
    // readme must even keep its object.
    expect(readDiff).toHaveBeenCalledTimes(2);
    expect(loader.getSnapshot().diff?.files[0]).toBe(readme);

    // If only the folder is reported, it equals no file's key. The loader then finds files whose
    // keys start with `docs/` and reads the whole diff.
    await rename(join(folder, 'docs'), join(folder, 'notes'));
    await vi.waitFor(
      () =>
        expect(loader.getSnapshot().diff?.files.map(({ key }) => key)).toEqual([
          'readme.md',
          odd.replace('docs', 'notes'),
        ]),
      WAIT,
    );
    await removeFolderWithRetries(join(folder, 'notes'));
    await shows('modified readme.md +1');
  });

  it('includes changes that were made before the file watcher started', async () => {
    const { write, begin, source } = await openCheckout();
    const watch = source.watch as NonNullable<typeof source.watch>;
    let watchNow = () => {};
    const slow = new Promise<void>((resolve) => {
      watchNow = resolve;
    });
    // Holds the watcher back until the file has been written. The first read has ended by then, so
    // the change is found by the second read, which the loader requests once the watcher is ready.
    source.watch = async (onChange) => {
      await slow;
      return watch(onChange);
    };
    const { shows } = begin();
    await shows();
    await write('readme.md', 'Changed\n');
    watchNow();
    await shows('modified readme.md +1');
  });

  it('is read completely, not file by file, if many files have changed', async () => {
    const { write, readDiff, source } = await openCheckout();
    const loader = createWorkingTreeDiffLoader(source, 'unstaged');
    await loader.load();
    // 25 files are one more than the loader reads singly. Counting from 10 gives all names two
    // digits, so alphabetical order is also the order of this array.
    const names = Array.from({ length: 25 }, (_, index) => `${index + 10}.txt`);
    const readFile = vi.spyOn(source, 'readFile');
    await Promise.all(names.map((name) => write(name, 'x\n')));
    // Forgets the call made by `load()`, so that only the refresh is counted.
    readDiff.mockClear();
    await loader.refreshFiles(names);
    expect(readDiff).toHaveBeenCalledOnce();
    expect(readFile).not.toHaveBeenCalled();
    expect(loader.getSnapshot().diff?.files.map(({ key }) => key)).toEqual(names);
  });

  it('shows the latest state if a file changes while it is being read', async () => {
    const { write, source, readDiff } = await openCheckout();
    await write('readme.md', 'one\n');
    let answerNow = () => {};
    const slow = new Promise<void>((resolve) => {
      answerNow = resolve;
    });
    // This is the spy itself. The replacement below serves a single call, so the call inside it
    // already reaches the real method.
    const readNow = source.readDiff;
    readDiff.mockImplementationOnce(async (mode) => {
      const answer = await readNow(mode);
      await slow;
      return answer;
    });
    const loader = createWorkingTreeDiffLoader(source, 'unstaged');
    const first = loader.load();
    await vi.waitFor(() => expect(readDiff).toHaveBeenCalled());
    await write('readme.md', 'one\ntwo\n');
    // Waits in line behind the read that is held back, so its newer result is stored last.
    const second = loader.refreshFiles(['./readme.md']);
    answerNow();
    await Promise.all([first, second]);
    expect(loader.getSnapshot()).toMatchObject({
      isRefreshing: false,
      diff: { files: [{ additions: 2 }] },
    });
  });

  it("is replaced by an error message while the diff can't be read", async () => {
    const { readDiff, begin } = await openCheckout('staged');
    // Each prepared answer serves one call. A missing repository sets its own flag, a rejected
    // read becomes an error text, and the last `load()` gets a real answer again, with nothing
    // staged.
    readDiff.mockResolvedValueOnce({ success: false, error: 'No', code: 'NOT_A_REPO' });
    const { loader, shows } = begin();
    await vi.waitFor(() => expect(loader.getSnapshot().isNotARepo).toBe(true));
    readDiff.mockRejectedValueOnce(new Error('The disk is gone'));
    await loader.load();
    expect(loader.getSnapshot()).toMatchObject({ loadError: 'The disk is gone', diff: null });
    await loader.load();
    await shows();
    expect(createWorkingTreeDiffLoader(null, 'staged').getSnapshot().loadError).toBe(
      'Open a project to view its git diff.',
    );
  });
});

it('splits a diff into files, updates single files, and joins them again', () => {
  // Ends with a line feed, which parsing removes from each file's section and joining puts back.
  // That is why the joined text can be compared exactly.
  const section = (name: string, line = 'x') =>
    `diff --git a/${name} b/${name}\n--- a/${name}\n+++ b/${name}\n@@ -0,0 +1 @@\n+${line}\n`;
  const text = section('a') + section('b');
  const diff = runWithoutPausing(parseWorkingTreeDiff(text, ['b']));
  expect(joinWorkingTreeDiff(diff)).toBe(text);
  expect(diff.files.map(({ status }) => status)).toEqual(['modified', 'untracked']);
  expect(runWithoutPausing(parseWorkingTreeDiff('', []))).toEqual({ files: [], rawFallback: '' });
  // A text that yields no files is kept whole, so that it can still be shown or copied.
  expect(runWithoutPausing(parseWorkingTreeDiff('odd', []))).toEqual({
    files: [],
    rawFallback: 'odd',
  });

  const [b = null] = runWithoutPausing(parseWorkingTreeDiff(section('b'), ['b'])).files;
  const [c = null] = runWithoutPausing(parseWorkingTreeDiff(section('c'), [])).files;
  // Neither update changes anything: `b` was parsed anew but has the same text and status, and
  // `gone` was never in the diff. The merge must then return the very same object.
  const same = [
    { key: 'b', entry: b },
    { key: 'gone', entry: null },
  ];
  expect(mergeWorkingTreeDiff(diff, same)).toBe(diff);
  const merged = mergeWorkingTreeDiff(diff, [
    { key: 'c', entry: c },
    { key: 'a', entry: null },
  ]);
  expect(merged.files.map(({ key }) => key)).toEqual(['b', 'c']);
  expect(merged.files[0]).toBe(diff.files[1]);
  // Only the line in `a` differs, so `a` gets a new object, while `b` matches in both text and
  // untracked status and is reused.
  const again = runWithoutPausing(
    parseWorkingTreeDiff(section('a', 'y') + section('b'), ['b'], diff),
  );
  expect(again.files.map((file) => diff.files.includes(file))).toEqual([false, true]);
});

it('combines file changes in quick succession, and reports them even if a file is changing constantly', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const tell = vi.fn();
  const news = createFileChangeBatcher(tell);
  // Two spellings of one path must be reported as a single path.
  news.add('./docs//notes.md');
  news.add('docs/notes.md');
  await vi.advanceTimersByTimeAsync(350);
  expect(tell).toHaveBeenLastCalledWith({ paths: ['docs/notes.md'], includesUnknown: false });
  // Twenty changes, 100 ms apart, leave no quiet moment, yet two more reports arrive within these
  // 2000 ms. The change inside `.git` appears as `includesUnknown` instead of a path.
  for (let time = 0; time < 2000; time += 100) {
    news.add(time === 0 ? '.git/index' : 'log.txt');
    await vi.advanceTimersByTimeAsync(100);
  }
  expect(tell).toHaveBeenCalledTimes(3);
  expect(tell.mock.calls[1]).toEqual([{ paths: ['log.txt'], includesUnknown: true }]);
  news.add('late');
  // Stopping drops the change that is still waiting, so the count stays at three.
  news.stop();
  await vi.advanceTimersByTimeAsync(1000);
  expect(tell).toHaveBeenCalledTimes(3);
});
