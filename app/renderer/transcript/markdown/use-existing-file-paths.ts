import type { Root } from 'mdast';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { linkTargetKind, parseLinkTarget } from '../../services/links/link-target';
import { joinPath, resolveRelativeProjectPath } from '../../services/links/project-path';
import { usePlatform } from '../../services/platform/platform-provider';
import { type FileExistenceCheck, queueFileExistenceCheck } from './file-existence';
import { findPossibleFilePaths } from './file-path-links';
import { didFileExistAtLastCheck, recordFileCheck } from './found-project-files';
import type { MarkdownOptions } from './markdown-options';

function useDefaultExistence(projectPath: string | undefined): FileExistenceCheck {
  const platform = usePlatform();
  return useCallback(
    async (path) => {
      if (!projectPath) return false;
      await platform.statFile(joinPath(projectPath, path));
      return true;
    },
    [platform, projectPath],
  );
}

/**
 * Returns the paths in a text that can be shown as links. This requires that the file exists, and that there is a
 * function that opens it.
 */
export function useExistingFilePaths(
  tree: Root,
  options: MarkdownOptions,
  givenExistence: FileExistenceCheck | undefined,
): ReadonlySet<string> {
  const { documentBasePath = '', projectPath, onOpenDocument, onOpenFile } = options;
  const { isGrowing } = options;
  const ownExistence = useDefaultExistence(projectPath);
  const fileExists = givenExistence ?? ownExistence;

  const canOpen = { markdown: Boolean(onOpenDocument), file: Boolean(onOpenFile) };
  const canTest =
    options.variant === 'chat' &&
    (canOpen.markdown || canOpen.file) &&
    Boolean(projectPath || givenExistence);
  const candidates = useMemo(
    () => (canTest ? findPossibleFilePaths(tree, projectPath) : []),
    [canTest, tree, projectPath],
  ).filter((candidate) => canOpen[linkTargetKind(candidate) ?? 'file']);
  // A string, because a new array would run `useEffect` again after each render.
  const joinedPaths = candidates.join('\n');

  // biome-ignore lint/correctness/useExhaustiveDependencies: in another folder, the paths mean other files
  const startedChecks = useMemo(
    () => new Map<string, Promise<boolean>>(),
    [fileExists, documentBasePath, projectPath, isGrowing],
  );
  const fileOf = (candidate: string) =>
    resolveRelativeProjectPath(documentBasePath, parseLinkTarget(candidate).path, projectPath);
  const foundBefore = (candidate: string) =>
    didFileExistAtLastCheck(`${projectPath} ${fileOf(candidate)}`);
  const [foundPaths, setFoundPaths] = useState<ReadonlySet<string>>(
    () => new Set(candidates.filter(foundBefore)),
  );
  const [previousPaths, setPreviousPaths] = useState(joinedPaths);
  if (previousPaths !== joinedPaths) {
    setPreviousPaths(joinedPaths);
    const newlyFound = candidates.filter((path) => !foundPaths.has(path) && foundBefore(path));
    if (newlyFound.length > 0) setFoundPaths(new Set([...foundPaths, ...newlyFound]));
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: `fileOf` only depends on the folders in the list
  useEffect(() => {
    if (!joinedPaths) return;
    let isCurrent = true;
    const checkPath = async (candidate: string) => {
      const file = fileOf(candidate);
      const check = startedChecks.get(file) ?? queueFileExistenceCheck(fileExists, file);
      startedChecks.set(file, check);
      const exists = await check;
      recordFileCheck(`${projectPath} ${file}`, exists);
      return exists;
    };
    const checkAll = async () => {
      const requestedPaths = joinedPaths.split('\n');
      const existing = await Promise.all(requestedPaths.map(checkPath));
      const paths = new Set(requestedPaths.filter((_, index) => existing[index]));
      if (!isCurrent) return;
      // Keeps the same set if the files haven't changed, so that the text isn't rendered again.
      setFoundPaths((known) => ([...known].join() === [...paths].join() ? known : paths));
    };
    void checkAll();
    return () => {
      isCurrent = false;
    };
  }, [joinedPaths, startedChecks, fileExists, documentBasePath, projectPath]);

  return foundPaths;
}
