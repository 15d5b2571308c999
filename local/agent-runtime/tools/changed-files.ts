import { FILE_HEADERS_ONLY, formatPatch, structuredPatch } from 'diff';
import { type WorktreeState, findChangesSince, readWorktreeState } from './command-changes';
import { readBytes } from './project-files';
import { isSecretFileName } from './secret-file-in-call';
import { hashContent } from './seen-files';
import { decodeStoredText } from './text-encoding';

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
/** A command may have changed many. */
const DIFFS_TIME_MS = 1000;

function lineCount(text: string): number {
  return text === '' ? 0 : text.split('\n').length - (text.endsWith('\n') ? 1 : 0);
}

export function createDiff(
  path: string,
  before: string,
  after: string,
  timeMs = DIFF_TIME_MS,
): FileDiff {
  const patch = structuredPatch(path, path, before, after, undefined, undefined, {
    context: 3,
    timeout: timeMs,
  });
  if (!patch) {
    const counts = { additions: lineCount(after), deletions: lineCount(before) };
    return { path, ...counts, patch_omitted: true };
  }
  const lines = patch.hunks.flatMap((hunk) => hunk.lines);
  const text = formatPatch(patch, FILE_HEADERS_ONLY);
  return {
    path,
    additions: lines.filter((line) => line.startsWith('+')).length,
    deletions: lines.filter((line) => line.startsWith('-')).length,
    ...(text.length > LARGEST_PATCH ? { patch_omitted: true } : { patch: text }),
  };
}

/** How to restore a file: its content before and right after the turn, by their hashes. */
interface UndoEntry {
  path: string;
  baseline: 'captured' | 'did_not_exist' | 'unknown';
  before_blob: string;
  post_execution_blob: string;
}

interface FormerFile {
  content: Buffer | null;
  isKept: boolean;
}

/** A change as its diff; without one where the content is no text, or too long. */
export function createDiffOfContents(
  path: string,
  before: Buffer | null,
  after: Buffer | null,
  timeMs?: number,
): FileDiff {
  const [old, now] = [textOf(before), textOf(after)];
  return old === undefined || now === undefined
    ? { path, additions: 0, deletions: 0, patch_omitted: true }
    : createDiff(path, old, now, timeMs);
}

const textOf = (content: Buffer | null): string | undefined =>
  content ? decodeStoredText(content)?.text : '';

/** What one turn changed: by file tools from the first touch of each file to the end, and by commands. */
export class ChangedFiles {
  readonly #before = new Map<string, FormerFile>();
  /** Undefined until the first command. */
  #beforeCommands: WorktreeState | null | undefined;

  /** What a message shows is worth no wait. */
  constructor(private readonly gitPatienceMs = 1000) {}

  has(path: string): boolean {
    return this.#before.has(path);
  }

  /** `content` is null where there was no file; `isKept` tells whether it can be had again. */
  recordPreviousContent(path: string, content: Buffer | null, isKept: boolean): void {
    if (!this.#before.has(path)) this.#before.set(path, { content, isKept });
  }

  /** Right before each command: only git can tell later what it has done. */
  async recordStateBeforeCommand(folder: string): Promise<void> {
    if (this.#beforeCommands !== undefined) return;
    this.#beforeCommands = await readWorktreeState(folder, this.gitPatienceMs);
  }

  async #changesOfCommands(folder: string): Promise<FileDiff[]> {
    const former = this.#beforeCommands;
    if (former?.folder !== folder) return [];
    const changes = await findChangesSince(former, (path) => this.has(path));
    const until = Date.now() + DIFFS_TIME_MS;
    return changes.map(({ path, before, after, holdsSecrets }) => {
      const timeMs = Math.min(DIFF_TIME_MS, Math.max(0, until - Date.now()));
      const { patch, ...counts } = createDiffOfContents(path, before, after, timeMs);
      return { ...counts, ...(patch && !holdsSecrets && { patch }) };
    });
  }

  /** The turn's changes as its message shows them; null when everything is as it was. */
  async summary(
    folder: string,
  ): Promise<{ file_diffs: FileDiff[]; undo_manifest: UndoEntry[] } | null> {
    const file_diffs: FileDiff[] = [];
    const undo_manifest: UndoEntry[] = [];
    let room = PATCHES_TOGETHER;
    const show = (diff: FileDiff) => {
      const { patch = '', ...counts } = diff;
      room -= patch.length;
      file_diffs.push(room < 0 && patch ? { ...counts, patch_omitted: true } : diff);
    };
    for (const [path, { content, isKept }] of this.#before) {
      const now = await readBytes(folder, path).catch(() => null);
      if (content === now || (content && now?.equals(content))) continue;
      const { patch, ...counts } = createDiffOfContents(path, content, now);
      show({ ...counts, ...(patch && !isSecretFileName(path) && { patch }) });
      undo_manifest.push({
        path,
        baseline: content === null ? 'did_not_exist' : isKept ? 'captured' : 'unknown',
        before_blob: content && isKept ? hashContent(content) : '',
        post_execution_blob: now ? hashContent(now) : '',
      });
    }
    for (const diff of await this.#changesOfCommands(folder)) show(diff);
    return file_diffs.length > 0 ? { file_diffs, undo_manifest } : null;
  }
}
