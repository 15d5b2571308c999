import { FILE_HEADERS_ONLY, formatPatch, structuredPatch } from 'diff';
import { findChangesSince, readWorktreeState, type WorktreeState } from './command-changes';
import { isSameContent, readBytes } from './project-files';
import { countLines } from './read-line-range';
import { isSecretFileName } from './secret-file-in-call';
import { hashContent } from './seen-files';
import { decodeTextFile } from './text-encoding';

export interface FileDiff {
  path: string;
  additions: number;
  deletions: number;
  patch?: string;
  patch_omitted?: boolean;
}

const LARGEST_PATCH = 50_000;
/**
 * The maximum total length of the patches in a turn's message. There is a limit, because the message is sent to the
 * cloud service several times.
 */
const PATCHES_TOGETHER = 150_000;
/** The time limit for comparing two versions of a file. If they are very different, this could take many seconds. */
const DIFF_TIME_MS = 200;
/** The total time limit for computing the diffs of all files that commands have changed. */
const TOTAL_DIFF_TIME_MS = 1000;

/**
 * Compares two texts. If the comparison takes too long, all lines count as changed, and there is no patch. A patch that
 * is too long is left out.
 */
export function createDiff(
  path: string,
  before: string,
  after: string,
  timeLimitMs = DIFF_TIME_MS,
): FileDiff {
  const patch = structuredPatch(path, path, before, after, undefined, undefined, {
    context: 3,
    timeout: timeLimitMs,
  });
  if (!patch) {
    const counts = { additions: countLines(after), deletions: countLines(before) };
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

/** The hashes of a file's content before and right after a turn. They make it possible to undo the turn's change. */
interface UndoEntry {
  path: string;
  baseline: 'captured' | 'did_not_exist' | 'unknown';
  before_blob: string;
  post_execution_blob: string;
}

interface FormerFile {
  content: Buffer | null;
  /** Whether the content before the change was saved, so that the user can undo the change. */
  isKept: boolean;
}

/** Describes a change of a file so that the user can undo it later. */
function createUndoEntry(
  path: string,
  { content, isKept }: FormerFile,
  currentContent: Buffer | null,
): UndoEntry {
  const baselineOfExistingFile = isKept ? 'captured' : 'unknown';
  return {
    path,
    baseline: content === null ? 'did_not_exist' : baselineOfExistingFile,
    before_blob: content && isKept ? hashContent(content) : '',
    post_execution_blob: currentContent ? hashContent(currentContent) : '',
  };
}

/** Compares two versions of a file. Leaves out the patch if the file isn't text, or if the patch is too long. */
export function createDiffFromBuffers(
  path: string,
  before: Buffer | null,
  after: Buffer | null,
  timeLimitMs?: number,
): FileDiff {
  const textBefore = textOf(before);
  const textAfter = textOf(after);
  const areTexts = textBefore !== undefined && textAfter !== undefined;
  if (!areTexts) return { path, additions: 0, deletions: 0, patch_omitted: true };
  return createDiff(path, textBefore, textAfter, timeLimitMs);
}

const textOf = (content: Buffer | null): string | undefined =>
  content ? decodeTextFile(content)?.text : '';

/**
 * Collects the changes of one turn. For file tools, compares each file's content before the first change with the
 * content at the end. For commands, asks git what has changed.
 */
export class ChangedFiles {
  readonly #before = new Map<string, FormerFile>();
  /** Undefined until the agent runs its first command, and null if the worktree's state couldn't be read. */
  #beforeCommands: WorktreeState | null | undefined;

  /** `gitPatienceMs` is the time limit for git. It is short, because the user waits for the list of changes. */
  constructor(private readonly gitPatienceMs = 1000) {}

  has(path: string): boolean {
    return this.#before.has(path);
  }

  /**
   * Records the content that a file had before the turn changed it for the first time. `content` is null if the file
   * didn't exist. `isKept` says whether the content was also saved on the disk, so that the user can undo the change.
   */
  recordPreviousContent(path: string, content: Buffer | null, isKept: boolean): void {
    if (!this.#before.has(path)) this.#before.set(path, { content, isKept });
  }

  /**
   * Records the state of the folder before the turn's first command. Commands don't report which files they change, so
   * the changes are found later by comparing the folder with this state. Call this function before every command: after
   * the first call, it does nothing.
   */
  async recordStateBeforeFirstCommand(folder: string): Promise<void> {
    if (this.#beforeCommands !== undefined) return;
    this.#beforeCommands = await readWorktreeState(folder, this.gitPatienceMs);
  }

  async #changesOfCommands(folder: string): Promise<FileDiff[]> {
    const stateBeforeCommands = this.#beforeCommands;
    if (stateBeforeCommands?.folder !== folder) return [];
    const changes = await findChangesSince(stateBeforeCommands, (path) => this.has(path));
    const until = Date.now() + TOTAL_DIFF_TIME_MS;
    return changes.map(({ path, before, after, holdsSecrets }) => {
      const timeMs = Math.min(DIFF_TIME_MS, Math.max(0, until - Date.now()));
      const { patch, ...counts } = createDiffFromBuffers(path, before, after, timeMs);
      return { ...counts, ...(patch && !holdsSecrets && { patch }) };
    });
  }

  async summary(
    folder: string,
  ): Promise<{ file_diffs: FileDiff[]; undo_manifest: UndoEntry[] } | null> {
    const file_diffs: FileDiff[] = [];
    const undo_manifest: UndoEntry[] = [];
    let remainingPatchLength = PATCHES_TOGETHER;
    const addDiff = (diff: FileDiff) => {
      const { patch = '', ...counts } = diff;
      remainingPatchLength -= patch.length;
      const mustOmitPatch = patch !== '' && remainingPatchLength < 0;
      file_diffs.push(mustOmitPatch ? { ...counts, patch_omitted: true } : diff);
    };
    for (const [path, formerFile] of this.#before) {
      const currentContent = await readBytes(folder, path).catch(() => null);
      if (isSameContent(formerFile.content, currentContent)) continue;
      const { patch, ...counts } = createDiffFromBuffers(path, formerFile.content, currentContent);
      addDiff({ ...counts, ...(patch && !isSecretFileName(path) && { patch }) });
      undo_manifest.push(createUndoEntry(path, formerFile, currentContent));
    }
    for (const diff of await this.#changesOfCommands(folder)) addDiff(diff);
    return file_diffs.length > 0 ? { file_diffs, undo_manifest } : null;
  }
}
