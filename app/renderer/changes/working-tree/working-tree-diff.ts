import { wait } from '../../services/cloud/wait';
import { type DiffFile, parseDiffSection, splitDiffSections } from '../diff/parse-unified-diff';

export interface WorkingTreeDiffFile extends DiffFile {
  /** Its path, by which it is known as long as it is changed. */
  key: string;
  /** Its part of the diff, without the last line feed. */
  rawDiff: string;
}

/** All changes of a checkout that are not committed, or all that the next commit takes. */
export interface WorkingTreeDiff {
  files: readonly WorkingTreeDiffFile[];
  /** The whole text when no file could be found in it. */
  rawFallback: string | null;
}

/** A file as it is now, or null when it has no changes any more. */
export interface WorkingTreeDiffUpdate {
  key: string;
  entry: WorkingTreeDiffFile | null;
}

type ReadSection = (section: string) => WorkingTreeDiffFile | [];

/** A file that says the same as before stays the same record: nothing of it is drawn anew. */
function createReader(
  untrackedPaths: readonly string[],
  before: WorkingTreeDiff | null,
): ReadSection {
  const known = new Map(before?.files.map((file) => [file.rawDiff, file]));
  const untracked = new Set(untrackedPaths);
  return (section) => {
    const rawDiff = section.endsWith('\n') ? section.slice(0, -1) : section;
    const same = known.get(rawDiff);
    if (same && (same.status === 'untracked') === untracked.has(same.key)) return same;
    const file = parseDiffSection(rawDiff);
    if (!file) return [];
    const key = file.newPath || file.oldPath;
    const status = untracked.has(key) ? ('untracked' as const) : file.status;
    return { ...file, status, key, rawDiff };
  };
}

const diffOf = (files: readonly WorkingTreeDiffFile[], diff: string): WorkingTreeDiff => ({
  files,
  rawFallback: files.length > 0 ? null : diff,
});

export const parseWorkingTreeDiff = (
  diff: string,
  untrackedPaths: readonly string[],
  before: WorkingTreeDiff | null = null,
): WorkingTreeDiff =>
  diffOf(splitDiffSections(diff).flatMap(createReader(untrackedPaths, before)), diff);

const STEP_MS = 8;

/** The same, but lets the page go on between the files. */
export async function parseInSteps(
  diff: string,
  untrackedPaths: readonly string[],
  before: WorkingTreeDiff | null,
): Promise<WorkingTreeDiff> {
  const read = createReader(untrackedPaths, before);
  const files: WorkingTreeDiffFile[] = [];
  let stepEnd = performance.now() + STEP_MS;
  for (const section of splitDiffSections(diff)) {
    files.push(...[read(section)].flat());
    // Also after the last one: whoever asked has work of their own to do with a long file.
    if (performance.now() > stepEnd) {
      await wait(0);
      stepEnd = performance.now() + STEP_MS;
    }
  }
  return diffOf(files, diff);
}

/** The diff as one text, for whoever wants to keep it. */
export const joinWorkingTreeDiff = ({ files, rawFallback }: WorkingTreeDiff): string =>
  rawFallback ?? files.map(({ rawDiff }) => `${rawDiff}\n`).join('');

/** A file that changes keeps its place; a new one comes last. The same diff when nothing is new. */
export function mergeWorkingTreeDiff(
  diff: WorkingTreeDiff,
  updates: readonly WorkingTreeDiffUpdate[],
): WorkingTreeDiff {
  const files = new Map(diff.files.map((file) => [file.key, file]));
  let isChanged = diff.rawFallback !== null;
  for (const { key, entry } of updates) {
    const known = files.get(key);
    if (entry?.rawDiff === known?.rawDiff && entry?.status === known?.status) continue;
    if (entry) files.set(key, entry);
    else files.delete(key);
    isChanged = true;
  }
  return isChanged ? { files: [...files.values()], rawFallback: null } : diff;
}
