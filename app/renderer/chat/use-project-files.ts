/*
 * Gives a chat's answers access to project files, either through the host of a remote conversation
 * or through the local platform. If both a remote conversation and a local path are present, the
 * remote one is used for checking and opening files. Calling `filesChanged` raises a revision,
 * which creates a new `fileExists` function and thereby causes new checks.
 */
import { useCallback, useMemo, useRef, useState } from 'react';
import { hostFiles } from '../services/cloud/host-operations/host-files';
import { openLinkedFolder } from '../services/links/open-linked-folder';
import { joinPath, pathBaseName } from '../services/links/project-path';
import type { ProjectSurface } from '../services/placement/project-surface';
import { usePlatform } from '../services/platform/platform-provider';
import type { FileExistenceCheck } from '../transcript/markdown/file-existence';

const NOT_OPENED = 'The file could not be opened.';

/** Finds and opens the project files that the answers in a chat mention. */
export function useProjectFiles(
  { projectPath, remoteConversationId }: ProjectSurface,
  onError: (message: string) => void,
) {
  const platform = usePlatform();
  /** Increases whenever the project's files may have changed. */
  const [revision, setRevision] = useState(0);
  const schedulerScope = useRef<FileExistenceCheck | null>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new function makes callers check all files again
  const fileExists = useMemo(() => {
    // The result of the file query is ignored: if it rejects, the rejection reaches the caller,
    // otherwise the answer is true. The answer is false only when there is neither a remote
    // conversation nor a project path.
    const exists: FileExistenceCheck = async (path) => {
      if (remoteConversationId) await hostFiles.statProjectFile(remoteConversationId, path);
      else if (projectPath) await platform.statFile(joinPath(projectPath, path));
      return Boolean(remoteConversationId || projectPath);
    };
    // All checks made by this hook share one ref, which points to the newest of them. A check is
    // therefore outdated if its `schedulerScope.current` is another function.
    exists.schedulerScope = schedulerScope;
    schedulerScope.current = exists;
    return exists;
  }, [platform, projectPath, remoteConversationId, revision]);

  const openFile = useCallback(
    async (path: string) => {
      try {
        // A remote file has no local path to open, so its bytes are read first and passed on with
        // the base name, such as `a.md` for `docs/a.md`.
        const answer = remoteConversationId
          ? await platform.openBytesDefault(
              await hostFiles.readProjectFileBytes(remoteConversationId, path),
              pathBaseName(path),
            )
          : await platform.openFileDefault(joinPath(projectPath ?? '', path));
        // `||` also replaces an empty error text with the general message.
        if (!answer.success) onError(answer.error || NOT_OPENED);
      } catch (error) {
        onError((error as Error).message || NOT_OPENED);
      }
    },
    [platform, projectPath, remoteConversationId, onError],
  );

  // `openFile` is withheld without a folder, so callers must check for it before offering to open
  // a file.
  return {
    openIfFolder: useCallback(
      (path: string) =>
        openLinkedFolder(platform, { projectPath, remoteConversationId }, path, onError),
      [platform, projectPath, remoteConversationId, onError],
    ),
    fileExists,
    /** Opens a file of the project. Undefined if the chat has no folder. */
    openFile: projectPath || remoteConversationId ? openFile : undefined,
    filesChanged: useCallback(() => setRevision((count) => count + 1), []),
  };
}
