import { type HunkLine, readHunks } from './read-hunks';

export type DiffLine = HunkLine | { kind: 'hunk-break' };

/** The lines of one file's patch, as they stand below each other. */
export const parseUnifiedDiffLines = (patch: string): DiffLine[] =>
  readHunks(patch).flatMap(({ lines }, index) => {
    const shown = lines.filter(({ kind, text }) => kind !== 'meta' || !text.startsWith('\\'));
    return index > 0 ? [{ kind: 'hunk-break' as const }, ...shown] : shown;
  });

/** The number that a line has after the change, or had before it. */
export const lineNumberOf = (line: DiffLine): number | undefined =>
  line.kind === 'hunk-break' ? undefined : (line.newNum ?? line.oldNum);
