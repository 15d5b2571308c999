/*
 * Loads the diff of the selected file in an effect and hands the caller a file, an error or
 * neither, which means it is still loading. Each effect run takes the next reading number. A
 * cached diff is shown at once, while other diffs come from the shared fileDiffs store under a
 * timeout, followed by a few files further down the list. Since answers can arrive late or out of
 * order, each is checked against the current selection and the newest reading shown before it
 * reaches the state.
 */
import { useEffect, useRef, useState } from 'react';
import { getErrorMessage } from '../../../../base/common/message-of';
import { useLatest } from '../../kit/use-latest';
import type { FileDiff } from '../diff/changed-file';
import { useGitContext } from '../git-context/git-context-provider';
import type { ChangeSource } from '../source/change-source';
import type { FileChangeEntry } from './change-sets';
import { emitChangesPerformance } from './changes-performance';
import { fileDiffKey, fileDiffs, withFileDiffTimeout } from './file-diffs';

const NOT_LOADED = 'Could not load this file diff.';
/** The number of files after the selected one whose diffs are loaded in advance. */
const READ_AHEAD = 2;

/**
 * Includes the mode and the old path, so a file listed under two modes has two distinct rows. An
 * unstaged src/a.ts without an old path gives "unstaged::src/a.ts".
 */
export const fileSelectionKey = ({ mode, oldPath = '', path }: FileChangeEntry): string =>
  `${mode}:${oldPath}:${path}`;

interface ShownDiff {
  /** The key of the file's row in the list. */
  selectionKey: string;
  file: FileDiff | null;
  error: string | null;
}

/** Returns the diff of the selected file. The previous version stays visible while a newer one is loading. */
export function useFileDiff(
  source: ChangeSource,
  entries: readonly FileChangeEntry[],
  selected: FileChangeEntry | undefined,
) {
  const [lastDiff, setLastDiff] = useState<ShownDiff | null>(null);
  const [retries, setRetries] = useState(0);
  const { errorCode } = useGitContext();
  // A ref, because counting must not cause a render. "last" is the newest reading started and
  // "shown" the newest one settled.
  const readings = useRef({ last: 0, shown: 0 });
  const selectionKey = selected && fileSelectionKey(selected);
  const latestSelection = useLatest(selectionKey);
  const diffKey = selected && fileDiffKey(source, selected);

  // biome-ignore lint/correctness/useExhaustiveDependencies: the keys identify the file and its version
  useEffect(() => {
    if (!selected || !selectionKey || !diffKey) return;
    const reading = ++readings.current.last;
    // Drops answers for a file the user has left, and answers older than the one on screen. If
    // readings 3 and 4 load the same file and 4 settles first, 3 fails the test 4 < 3. If 3
    // settles first, it is shown until 4 replaces it.
    const isWanted = () => latestSelection() === selectionKey && readings.current.shown < reading;
    const cachedDiff = fileDiffs.find(diffKey);
    const uncachedScenario = reading === 1 ? 'cold-open' : 'file-switch';
    const scenario = cachedDiff ? 'repeat-open' : uncachedScenario;
    const start = performance.now();
    const settle = (file: FileDiff | null, error: string | null) => {
      readings.current.shown = reading;
      setLastDiff({ selectionKey, file, error });
    };
    const show = (file: FileDiff) => {
      settle(file, null);
      requestAnimationFrame(() => {
        const durationMs = performance.now() - start;
        emitChangesPerformance({ scenario, phase: 'render', source: source.key, durationMs });
      });
    };
    const readAhead = async () => {
      const next = entries.indexOf(selected) + 1;
      for (const entry of entries.slice(next, next + READ_AHEAD)) {
        if (latestSelection() !== selectionKey) return;
        // Ignores errors, because the diff is loaded again when the user selects the file.
        await fileDiffs.load(source, entry).catch(() => {});
      }
    };
    if (cachedDiff) {
      show(cachedDiff);
      return;
    }
    withFileDiffTimeout(fileDiffs.load(source, selected, scenario)).then(
      (file) => {
        if (!isWanted()) return;
        if (!file) return settle(null, NOT_LOADED);
        show(file);
        void readAhead();
      },
      (error) => {
        // Runs before the isWanted check, so a failed or timed out load is abandoned even when the
        // user has already moved to another file.
        fileDiffs.abandon(source, selected);
        if (isWanted()) settle(null, getErrorMessage(error) || NOT_LOADED);
      },
    );
  }, [diffKey, retries, errorCode]);

  // A result of another file counts as nothing, so the caller sees the loading state right after a
  // switch instead of the wrong diff.
  const shownDiff = lastDiff?.selectionKey === selectionKey ? lastDiff : null;
  return {
    file: shownDiff?.file ?? null,
    error: shownDiff?.error ?? null,
    retry() {
      // Clears the error at once. The new count is what runs the effect again, because the diff
      // key is still the same.
      setLastDiff(null);
      setRetries((count) => count + 1);
    },
  };
}
