import { formatPatch, structuredPatch } from 'diff';
import { readText } from './file-tools';

export interface FileDiff {
  path: string;
  additions: number;
  deletions: number;
  patch?: string;
  patch_omitted?: boolean;
}

const LARGEST_PATCH = 50_000;
/** The record of a turn is sent whole with each change; a long review belongs into the changes panel. */
const PATCHES_TOGETHER = 150_000;
/** Very different versions of a large file are not worth the time it takes to match them. */
const DIFF_TIME_MS = 200;

function lineCount(text: string): number {
  return text === '' ? 0 : text.split('\n').length - (text.endsWith('\n') ? 1 : 0);
}

export function diffOf(path: string, before: string, after: string): FileDiff | null {
  if (before === after) return null;
  const patch = structuredPatch(path, path, before, after, undefined, undefined, {
    context: 3,
    timeout: DIFF_TIME_MS,
  });
  if (!patch) {
    const counts = { additions: lineCount(after), deletions: lineCount(before) };
    return { path, ...counts, patch_omitted: true };
  }
  const lines = patch.hunks.flatMap((hunk) => hunk.lines);
  const text = formatPatch(patch);
  return {
    path,
    additions: lines.filter((line) => line.startsWith('+')).length,
    deletions: lines.filter((line) => line.startsWith('-')).length,
    ...(text.length > LARGEST_PATCH ? { patch_omitted: true } : { patch: text }),
  };
}

/** What the file tools of one turn changed, from the first touch of each file to the end. */
export class ChangedFiles {
  readonly #before = new Map<string, string>();

  note(path: string, before: string): void {
    if (!this.#before.has(path)) this.#before.set(path, before);
  }

  async diffs(folder: string): Promise<FileDiff[]> {
    const diffs: FileDiff[] = [];
    let room = PATCHES_TOGETHER;
    for (const [path, before] of this.#before) {
      const after = await readText(folder, path).catch(() => '');
      const diff = diffOf(path, before, after);
      if (!diff) continue;
      const { patch = '', ...counts } = diff;
      room -= patch.length;
      diffs.push(room < 0 ? { ...counts, patch_omitted: true } : diff);
    }
    return diffs;
  }
}
