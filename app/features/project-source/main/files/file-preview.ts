/*
 * Registers the handlers through which the window reads, inspects, saves and opens files, and
 * returns a function that takes them down again. Requests for project files are checked against
 * the roots allowed at that moment, while requests with raw bytes have their type and size
 * checked. Errors inside a request come back as a failed result. Saving shares one dialog step,
 * and opening shares one step that falls back to the file manager. Copies of raw bytes lie in
 * temporary folders that are kept until the returned function runs.
 */
import { writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { CleanUps } from '../../../../../base/common/clean-ups';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { writeFileAtomically } from '../../../../../base/node/atomic-file';
import { addLocalIgnoreRules, getCheckoutRoot, hasGitEntry } from '../../../../../base/node/git';
import { fileChannels, type SaveAnswer } from '../../../../shared/channels/files';
import type { IpcResult } from '../../../../shared/ipc-result';
import { prepareOpenFilename, safeFilename } from '../../../../shared/safe-filename';
import type { DesktopShell, ShellWindow } from '../../../../shell';
import {
  type AllowedProjectFile,
  copyOpenedFileToPath,
  getErrorCode,
  isTransientCode,
  MAX_PREVIEW_BYTES,
  withAllowedProjectFile,
} from './allowed-file';
import type { AllowedRoot } from './allowed-roots';
import { OpenWithFolders } from './open-with-folders';
import { readProjectFileBytesWithRetry } from './read-with-retry';

export interface FilePreviewOptions {
  shell: Pick<DesktopShell, 'channels' | 'dialogs' | 'opener'>;
  /**
   * A function instead of a list, because it is called again for each request. A project that is
   * added or removed later therefore counts at once.
   */
  getAllowedProjectRoots: () => Iterable<AllowedRoot>;
  getMainWindow: () => ShellWindow | null;
  tempRoot?: string;
  logger?: Pick<Console, 'info' | 'warn'>;
}

/**
 * Errors without a code give a result without `code` and `retryable`, since spreading an undefined
 * value adds no fields.
 */
function errorResult(error: unknown): IpcResult<never> {
  const code = getErrorCode(error);
  return {
    success: false,
    error: getErrorMessage(error),
    ...(code && { code, retryable: isTransientCode(code) }),
  };
}

/** Runs an operation, and turns errors into results, so that channels never reject. */
async function returnErrors<Data extends object>(
  operation: () => Promise<IpcResult<Data>>,
): Promise<IpcResult<Data>> {
  try {
    // The `await` is needed. Without it, a rejected promise would leave the `try` block unnoticed,
    // and the channel would reject.
    return await operation();
  } catch (error) {
    return errorResult(error);
  }
}

/**
 * The window may send anything, so the type is checked at run time. The limit is inclusive: data
 * of exactly MAX_PREVIEW_BYTES passes.
 */
function checkedBytes(data: unknown): Uint8Array {
  if (!(data instanceof Uint8Array)) throw new Error('Invalid file bytes');
  if (data.length > MAX_PREVIEW_BYTES) throw new Error('File is too large to open');
  return data;
}

const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : undefined;

/** The lock files that office programs create next to a document while it is open. */
const LOCK_FILES = ['.~lock.*#', '~$*'];

/** Makes git ignore the lock files that office programs create next to open documents, so that no chat commits them. */
async function excludeLockFiles(folder: string): Promise<void> {
  const root = getCheckoutRoot(folder);
  if (hasGitEntry(root)) await addLocalIgnoreRules(root, LOCK_FILES);
}

/** Handles the channels by which the window reads, saves and opens the files of trusted projects. */
export function setupFilePreviewIpc({
  shell: { channels, dialogs, opener },
  getAllowedProjectRoots,
  getMainWindow,
  tempRoot = tmpdir(),
  logger = console,
}: FilePreviewOptions): () => Promise<void> {
  // The constructor already starts to delete stale folders, without delaying the setup. Disposing
  // waits for that work.
  const folders = new OpenWithFolders(tempRoot, logger);
  const withFile = <Result>(
    path: string,
    operation: (file: AllowedProjectFile) => Promise<Result>,
  ) => withAllowedProjectFile(path, getAllowedProjectRoots(), {}, operation);

  async function save(
    suggestedName: string,
    write: (path: string) => Promise<void>,
  ): Promise<SaveAnswer> {
    const window = getMainWindow();
    if (!window) throw new Error('Application window is unavailable');
    const path = await dialogs.chooseSaveFile(
      { title: 'Save file', suggestedName: safeFilename(suggestedName) },
      window,
    );
    // Canceling counts as success. `write` is never called, so nothing is written.
    if (!path) return { success: true, canceled: true };
    await write(path);
    return { success: true, canceled: false, path };
  }

  async function reveal(path: string, refusal?: unknown): Promise<IpcResult> {
    try {
      await opener.revealPath(path);
      return { success: true };
    } catch {
      // If opening failed before, its error is reported instead of the one from the file manager,
      // because opening is what the user asked for.
      const error =
        refusal === undefined ? 'File manager reveal is unavailable' : getErrorMessage(refusal);
      return { success: false, error };
    }
  }

  /** Opens a file in its default program. An executable file is only shown in the file manager. */
  async function openOrReveal(path: string, opensByDefault: boolean): Promise<IpcResult> {
    if (!opensByDefault) return reveal(path);
    try {
      await opener.openPath(path);
      return { success: true };
    } catch (error) {
      return reveal(path, error);
    }
  }

  /**
   * Opens data that isn't stored on this computer, as a temporary file. It is read-only, because changes would be lost.
   */
  async function openCopy(bytes: Uint8Array, rawName: string): Promise<IpcResult> {
    const { name, opensByDefault } = prepareOpenFilename(rawName);
    // Each copy gets a folder of its own, so two copies with the same name don't collide.
    const path = join(await folders.create(), name);
    // The `wx` flag fails if the path exists, instead of overwriting it. The mode 0o444 applies to
    // later opens, so this first write still succeeds.
    await writeFile(path, bytes, { flag: 'wx', mode: 0o444 });
    return openOrReveal(path, opensByDefault);
  }

  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(fileChannels.readProjectFileBytes, (_sender, path) =>
      returnErrors(async () => ({
        success: true,
        ...(await readProjectFileBytesWithRetry(path, getAllowedProjectRoots, logger)),
      })),
    ),
    channels.handle(fileChannels.statProjectFile, (_sender, path) =>
      returnErrors(() =>
        withFile(path, async ({ stat }) => ({
          success: true,
          size: stat.size,
          modifiedAt: stat.mtimeMs,
        })),
      ),
    ),
    // Opens the file before the user chooses a destination, so that another file can't replace it meanwhile.
    channels.handle(fileChannels.saveProjectFileAs, (_sender, path, suggestedName) =>
      returnErrors(() =>
        withFile(path, (file) =>
          save(textOf(suggestedName) ?? basename(file.path), (destination) =>
            copyOpenedFileToPath(file, destination),
          ),
        ),
      ),
    ),
    channels.handle(fileChannels.openProjectFileDefault, (_sender, path) =>
      returnErrors(() =>
        withFile(path, async (file) => {
          // Runs before the file is opened, so that the rules are in place when a lock file
          // appears. A failure is only logged and doesn't keep the file from opening.
          await excludeLockFiles(dirname(file.path)).catch((error) =>
            logger.warn('[files] lock files could not be excluded from git:', error),
          );
          // The prepared name only decides between opening and revealing. The project file itself
          // is opened, not a copy, so edits are kept.
          return openOrReveal(file.path, prepareOpenFilename(basename(file.path)).opensByDefault);
        }),
      ),
    ),
    channels.handle(fileChannels.saveBytesAs, (_sender, data, suggestedName) =>
      returnErrors(async () => {
        // Checked before the dialog appears, so that nobody chooses a destination for data that is
        // then refused.
        const bytes = checkedBytes(data);
        // The mode is what a newly created file would normally get. With a umask of 0o022, 0o666 &
        // ~0o022 gives 0o644.
        return save(textOf(suggestedName) ?? '', (path) =>
          writeFileAtomically(path, bytes, 0o666 & ~process.umask()),
        );
      }),
    ),
    channels.handle(fileChannels.openBytesDefault, (_sender, data, suggestedName) =>
      returnErrors(async () => openCopy(checkedBytes(data), textOf(suggestedName) ?? '')),
    ),
  );
  // The handlers go first, so that no new request creates a temporary folder after the list of
  // folders was emptied.
  return async () => {
    cleanUps.run();
    await folders.dispose();
  };
}
