import { isIgnoredByGit } from './git';

/** Which files of a checkout somebody may not see, by their paths there: more of those that git ignores. */
export type HidingRule = (path: string, isIgnored?: boolean) => boolean;

/** Git is asked only where that decides. */
export const isHiddenBy = async (
  hides: HidingRule,
  folder: string,
  path: string,
  gitPath?: string,
): Promise<boolean> =>
  hides(path) || (hides(path, true) && (await isIgnoredByGit(folder, path, gitPath)));
