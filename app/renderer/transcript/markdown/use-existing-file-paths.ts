import type { Root } from 'mdast';
import { useCallback, useEffect, useMemo, useState } from 'react';
import { linkTargetKind, parseLinkTarget } from '../../services/links/link-target';
import { joinPath, resolveRelativeProjectPath } from '../../services/links/project-path';
import { usePlatform } from '../../services/platform/platform-provider';
import { checkFileExists, type FileExistenceCheck } from './file-existence';
import { findPathCandidates } from './file-path-links';
import { recordFileCheck, wasFileFound } from './found-project-files';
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
 * Returns the paths mentioned in a text that can become links: the file exists, and there is a function that opens it.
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
    () => (canTest ? findPathCandidates(tree, projectPath) : []),
    [canTest, tree, projectPath],
  ).filter((candidate) => canOpen[linkTargetKind(candidate) ?? 'file']);
  // A string, because the effect below would otherwise run on each rendering.
  const wanted = candidates.join('\n');

  /**
   * The checks that were already started, by path. While a text is still arriving, each file is checked once. When it
   * is complete, all files are checked again.
   */
  // biome-ignore lint/correctness/useExhaustiveDependencies: in another folder, the paths mean other files
  const answers = useMemo(
    () => new Map<string, Promise<boolean>>(),
    [fileExists, documentBasePath, projectPath, isGrowing],
  );
  const fileOf = (candidate: string) =>
    resolveRelativeProjectPath(documentBasePath, parseLinkTarget(candidate).path, projectPath);
  const foundBefore = (candidate: string) => wasFileFound(`${projectPath} ${fileOf(candidate)}`);
  const [found, setFound] = useState<ReadonlySet<string>>(
    () => new Set(candidates.filter(foundBefore)),
  );
  const [shownFor, setShownFor] = useState(wanted);
  if (shownFor !== wanted) {
    setShownFor(wanted);
    const more = candidates.filter((one) => !found.has(one) && foundBefore(one));
    if (more.length > 0) setFound(new Set([...found, ...more]));
  }

  // biome-ignore lint/correctness/useExhaustiveDependencies: `fileOf` only depends on the folders in the list
  useEffect(() => {
    if (!wanted) return;
    let isCurrent = true;
    const ask = async (candidate: string) => {
      const file = fileOf(candidate);
      const answer = answers.get(file) ?? checkFileExists(fileExists, file);
      answers.set(file, answer);
      const isThere = await answer;
      recordFileCheck(`${projectPath} ${file}`, isThere);
      return isThere;
    };
    const askAll = async () => {
      const asked = wanted.split('\n');
      const existing = await Promise.all(asked.map(ask));
      const paths = new Set(asked.filter((_, index) => existing[index]));
      if (!isCurrent) return;
      // Keeps the same set if the files haven't changed, so that the text isn't rendered again.
      setFound((known) => ([...known].join() === [...paths].join() ? known : paths));
    };
    void askAll();
    return () => {
      isCurrent = false;
    };
  }, [wanted, answers, fileExists, documentBasePath, projectPath]);

  // While new checks are running, this still contains the files that were found before, so that their links stay.
  return found;
}
