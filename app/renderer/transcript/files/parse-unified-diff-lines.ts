import { type HunkLine, parseHunks } from './read-hunks';

export type DiffLine = HunkLine | { kind: 'hunk-break' };

/** Returns all lines of one file's patch, with a break between hunks. */
export const parseUnifiedDiffLines = (patch: string): DiffLine[] =>
  parseHunks(patch).flatMap(({ lines }, index) => {
    const visibleLines = lines.filter(
      ({ kind, text }) => kind !== 'meta' || !text.startsWith('\\'),
    );
    return index > 0 ? [{ kind: 'hunk-break' as const }, ...visibleLines] : visibleLines;
  });

/** Returns the line number after the change, or before it if the line was removed. */
export const getLineNumber = (line: DiffLine): number | undefined =>
  line.kind === 'hunk-break' ? undefined : (line.newNum ?? line.oldNum);
