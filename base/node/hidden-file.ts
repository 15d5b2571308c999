import { isIgnoredByGit } from './git';

/**
 * A rule that returns whether a file is hidden from a collaborator. `path` is relative to the checkout. Some files
 * are hidden only if git ignores them.
 */
export type FileHidingRule = (path: string, isIgnored?: boolean) => boolean;

/**
 * Returns whether a rule hides a file from collaborators. Runs git only if the result depends on whether git ignores
 * the file.
 */
export const isFileHiddenByRule = async (
  rule: FileHidingRule,
  folder: string,
  path: string,
  gitPath?: string,
): Promise<boolean> =>
  rule(path) || (rule(path, true) && (await isIgnoredByGit(folder, path, gitPath)));
