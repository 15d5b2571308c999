import { writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import { CleanUps } from '../../../../../base/common/clean-ups';
import { messageOf } from '../../../../../base/common/message-of';
import { writeFileAtomically } from '../../../../../base/node/atomic-file';
import { excludeFromGit, hasGitEntry, topLevelOf } from '../../../../../base/node/git';
import { fileChannels, type SaveAnswer } from '../../../../shared/channels/files';
import type { IpcResult } from '../../../../shared/ipc-result';
import { prepareOpenFilename, safeFilename } from '../../../../shared/safe-filename';
import type { DesktopShell, ShellWindow } from '../../../../shell';
import {
  type AllowedProjectFile,
  codeOf,
  copyOpenedFileToPath,
  isTransientCode,
  MAX_PREVIEW_BYTES,
  withAllowedProjectFile,
} from './allowed-file';
import type { AllowedRoot } from './allowed-roots';
import { OpenWithFolders } from './open-with-folders';
import { readProjectFileBytesWithRetry } from './read-with-retry';

export interface FilePreviewOptions {
  shell: Pick<DesktopShell, 'channels' | 'dialogs' | 'opener'>;
  getAllowedProjectRoots: () => Iterable<AllowedRoot>;
  getMainWindow: () => ShellWindow | null;
  tempRoot?: string;
  logger?: Pick<Console, 'info' | 'warn'>;
}

function errorResult(error: unknown): IpcResult<never> {
  const code = codeOf(error);
  return {
    success: false,
    error: messageOf(error),
    ...(code && { code, retryable: isTransientCode(code) }),
  };
}

/** No channel rejects: whatever goes wrong is part of the answer. */
async function answer<Data extends object>(
  operation: () => Promise<IpcResult<Data>>,
): Promise<IpcResult<Data>> {
  try {
    return await operation();
  } catch (error) {
    return errorResult(error);
  }
}

function checkedBytes(data: unknown): Uint8Array {
  if (!(data instanceof Uint8Array)) throw new Error('Invalid file bytes');
  if (data.length > MAX_PREVIEW_BYTES) throw new Error('File is too large to open');
  return data;
}

const textOf = (value: unknown): string | undefined =>
  typeof value === 'string' ? value : undefined;

/** Programs lay these beside a file for as long as they have it open. */
const LOCK_FILES = ['.~lock.*#', '~$*'];

/** Keeps what other programs need for themselves out of the chat's work. */
async function excludeLockFiles(folder: string): Promise<void> {
  const root = topLevelOf(folder);
  if (hasGitEntry(root)) await excludeFromGit(root, LOCK_FILES);
}

/** The window's way to the files of trusted projects, and from its bytes to other programs. */
export function setupFilePreviewIpc({
  shell: { channels, dialogs, opener },
  getAllowedProjectRoots,
  getMainWindow,
  tempRoot = tmpdir(),
  logger = console,
}: FilePreviewOptions): () => Promise<void> {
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
    if (!path) return { success: true, canceled: true };
    await write(path);
    return { success: true, canceled: false, path };
  }

  async function reveal(path: string, refusal?: unknown): Promise<IpcResult> {
    try {
      await opener.revealPath(path);
      return { success: true };
    } catch {
      const error =
        refusal === undefined ? 'File manager reveal is unavailable' : messageOf(refusal);
      return { success: false, error };
    }
  }

  /** Only what cannot run by itself is opened; everything else is shown where it lies. */
  async function handOver(path: string, opensByDefault: boolean): Promise<IpcResult> {
    if (!opensByDefault) return reveal(path);
    try {
      await opener.openPath(path);
      return { success: true };
    } catch (error) {
      return reveal(path, error);
    }
  }

  /** What has no place on this computer: a copy would not bring back what somebody writes into it. */
  async function openCopy(bytes: Uint8Array, rawName: string): Promise<IpcResult> {
    const { name, opensByDefault } = prepareOpenFilename(rawName);
    const path = join(await folders.create(), name);
    await writeFile(path, bytes, { flag: 'wx', mode: 0o444 });
    return handOver(path, opensByDefault);
  }

  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(fileChannels.readProjectFileBytes, (_sender, path) =>
      answer(async () => ({
        success: true,
        ...(await readProjectFileBytesWithRetry(path, getAllowedProjectRoots, logger)),
      })),
    ),
    channels.handle(fileChannels.statProjectFile, (_sender, path) =>
      answer(() =>
        withFile(path, async ({ stat }) => ({
          success: true,
          size: stat.size,
          modifiedAt: stat.mtimeMs,
        })),
      ),
    ),
    // The file stays open while the user chooses: it is the one that is saved.
    channels.handle(fileChannels.saveProjectFileAs, (_sender, path, suggestedName) =>
      answer(() =>
        withFile(path, (file) =>
          save(textOf(suggestedName) ?? basename(file.path), (destination) =>
            copyOpenedFileToPath(file, destination),
          ),
        ),
      ),
    ),
    channels.handle(fileChannels.openProjectFileDefault, (_sender, path) =>
      answer(() =>
        withFile(path, async (file) => {
          await excludeLockFiles(dirname(file.path)).catch((error) =>
            logger.warn('[files] lock files may be committed:', error),
          );
          return handOver(file.path, prepareOpenFilename(basename(file.path)).opensByDefault);
        }),
      ),
    ),
    channels.handle(fileChannels.saveBytesAs, (_sender, data, suggestedName) =>
      answer(async () => {
        const bytes = checkedBytes(data);
        return save(textOf(suggestedName) ?? '', (path) =>
          writeFileAtomically(path, bytes, 0o666 & ~process.umask()),
        );
      }),
    ),
    channels.handle(fileChannels.openBytesDefault, (_sender, data, suggestedName) =>
      answer(async () => openCopy(checkedBytes(data), textOf(suggestedName) ?? '')),
    ),
  );
  return async () => {
    cleanUps.run();
    await folders.dispose();
  };
}
