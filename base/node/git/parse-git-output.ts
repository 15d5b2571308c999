import type { GitSetting } from './git-settings';

/**
 * Removes the whitespace around git's output. For `git rev-parse`, it removes only the line break at the end, because
 * the name of a folder may end with a space.
 */
export const trimGitOutputButNotPaths = (
  gitArguments: readonly string[],
  output: string,
): string => (gitArguments.includes('rev-parse') ? output.replace(/[\r\n]+$/, '') : output.trim());

/** Splits output in which git separates items by NUL bytes, such as paths. */
export const splitAtNul = (output: string): string[] => output.split('\0').filter(Boolean);

/** Returns an ignore rule that matches only this path, even if it contains special characters of git's patterns. */
export const createIgnoreRule = (path: string): string => `/${path.replace(/[\\*?[\] ]/g, '\\$&')}`;

/** Parses the output of `git config --list --null`. A setting without a value means `true`. */
export const parseGitSettings = (listing: string): GitSetting[] =>
  splitAtNul(listing).map((entry) => {
    const end = entry.indexOf('\n');
    return end < 0
      ? { key: entry, value: 'true' }
      : { key: entry.slice(0, end), value: entry.slice(end + 1) };
  });

/**
 * Returns the last value of a setting, which is the one that git uses. The section and the variable in `key` must be in
 * lower case.
 */
export const findSettingValue = (
  settings: readonly GitSetting[],
  key: string,
): string | undefined => settings.findLast((setting) => setting.key === key)?.value;

export interface ListedWorktree {
  path: string;
  /** The checked-out branch, or null if there is none. */
  branch: string | null;
  /** The checked-out commit, or null if there is none. */
  head: string | null;
  /** Whether this is a bare repository, which has no working tree. */
  isBare: boolean;
  /** Whether `git worktree lock` protects the worktree. */
  isLocked: boolean;
}

/**
 * Parses the output of `git worktree list --porcelain -z`. The repository's main worktree comes first. Some of the
 * folders may no longer exist.
 */
export const parseWorktrees = (listing: string): ListedWorktree[] =>
  listing.split('\0\0').flatMap((record) => {
    const [, path] = /^worktree ([^\0]+)/.exec(record) ?? [];
    const [, branch = null] = /\0branch refs\/heads\/([^\0]+)/.exec(record) ?? [];
    const [, head = null] = /\0HEAD (?!0+\0)(\w+)/.exec(record) ?? [];
    const has = (word: string) => new RegExp(`\\0${word}(?:[\\0 ]|$)`).test(record);
    return path ? [{ path, branch, head, isBare: has('bare'), isLocked: has('locked') }] : [];
  });

export const getBranchName = (ref: string): string => ref.replace(/^refs\/heads\//, '');

/** Matches reflog entries of commands that have created a commit. Other commands only move to an existing one. */
export const CREATES_COMMIT =
  /^(?:commit|revert|cherry-pick|am|[^:]*\((?:pick|reword|edit|squash|fixup|continue)\))(?:: (?!fast-forward$)| \()/;
