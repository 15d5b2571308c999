export type DiffLine =
  | { kind: 'add' | 'del' | 'context'; content: string; displayLine: number }
  | { kind: 'hunk-break' };

const HUNK = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@/;
const FILE_HEADER = /^(?:diff |index |---|\+\+\+)/;

/** The lines of one file's patch, with the numbers that they have before or after the change. */
export function parseUnifiedDiffLines(patch: string): DiffLine[] {
  const lines: DiffLine[] = [];
  let oldLine = 1;
  let newLine = 1;
  // What the hunk's header promises and the patch has not shown yet.
  let oldLeft = 0;
  let newLeft = 0;
  let isFirstHunk = true;

  for (const line of patch.split('\n')) {
    // There a line that begins with "--" is a removed one that begins with "-".
    const isOfHunk = (oldLeft > 0 || newLeft > 0) && /^[ +-]|^$/.test(line);
    if (line.startsWith('\\') || (!isOfHunk && (!line || FILE_HEADER.test(line)))) continue;
    if (line.startsWith('@@')) {
      const [, oldStart, oldCount = '1', newStart, newCount = '1'] = HUNK.exec(line) ?? [];
      if (oldStart && newStart) {
        oldLine = Number(oldStart);
        newLine = Number(newStart);
        oldLeft = Number(oldCount);
        newLeft = Number(newCount);
      }
      if (!isFirstHunk) lines.push({ kind: 'hunk-break' });
      isFirstHunk = false;
      continue;
    }
    const kind = line.startsWith('+') ? 'add' : line.startsWith('-') ? 'del' : 'context';
    lines.push({
      kind,
      content: kind === 'context' && !line.startsWith(' ') ? line : line.slice(1),
      displayLine: kind === 'del' ? oldLine : newLine,
    });
    if (kind !== 'add') {
      oldLine++;
      oldLeft--;
    }
    if (kind !== 'del') {
      newLine++;
      newLeft--;
    }
  }
  return lines;
}
