import type { GitSetting } from './git-settings';

/** What git has printed, without the end of its line. Names of folders may end with a blank, too. */
export const trimAnswer = (args: readonly string[], text: string): string =>
  args.includes('rev-parse') ? text.replace(/[\r\n]+$/, '') : text.trim();

/** What git separates by zero bytes, such as paths. */
export const splitList = (output: string): string[] => output.split('\0').filter(Boolean);

/** What ignores this one path, whatever git's pattern language would read in it. */
export const ignoreRuleFor = (path: string): string => `/${path.replace(/[\\*?[\] ]/g, '\\$&')}`;

/** From `git config --list --null`; a setting without a value is a switch that is on. */
export const parseGitSettings = (listing: string): GitSetting[] =>
  splitList(listing).map((entry) => {
    const end = entry.indexOf('\n');
    return end < 0
      ? { key: entry, value: 'true' }
      : { key: entry.slice(0, end), value: entry.slice(end + 1) };
  });

/** The value that counts. The key is written as git lists it, where only names in the middle keep their letters. */
export const settingOf = (settings: readonly GitSetting[], key: string): string | undefined =>
  settings.findLast((setting) => setting.key === key)?.value;

export interface ListedWorktree {
  path: string;
  /** Null while none is checked out. */
  branch: string | null;
  /** The commit that is checked out; null where there is none. */
  head: string | null;
  /** Only the repository itself, without files. */
  isBare: boolean;
  /** Somebody needs it as it is. */
  isLocked: boolean;
}

/**
 * From `git worktree list --porcelain -z`: the checkouts that git knows of a repository, its own first.
 * Some may be gone from the disk.
 */
export const parseWorktrees = (listing: string): ListedWorktree[] =>
  listing.split('\0\0').flatMap((record) => {
    const [, path] = /^worktree ([^\0]+)/.exec(record) ?? [];
    const [, branch = null] = /\0branch refs\/heads\/([^\0]+)/.exec(record) ?? [];
    const [, head = null] = /\0HEAD (?!0+\0)(\w+)/.exec(record) ?? [];
    const has = (word: string) => new RegExp(`\\0${word}(?:[\\0 ]|$)`).test(record);
    return path ? [{ path, branch, head, isBare: has('bare'), isLocked: has('locked') }] : [];
  });

/** Git's own short names differ where a tag is called like the branch. */
export const branchNameOf = (ref: string): string => ref.replace(/^refs\/heads\//, '');
