/*
 * Makes up branch names from three random words, and turns a branch into a folder path where
 * nothing exists yet. The path uses the slug of the last part of the branch name, so `a/b` and
 * `c/b` compete for the same folder and the second one gets a number. Nothing is created here, so
 * a path counts as free only at the moment of the check.
 */
import { randomInt } from 'node:crypto';
import { lstatSync } from 'node:fs';
import { join } from 'node:path';
import { getWorktreesFolder } from '../../../../../../base/node/git';

export const WORKTREE_BRANCH_PREFIX = 'vostrel/';
const WORKTREE_PATH_FALLBACK_SLUG = 'chat-worktree';
const MAX_SLUG_LENGTH = 80;

export const WORKTREE_BRANCH_GLOSSARY: readonly string[] = `
  anchor amber atlas autumn basil beacon birch brisk bronze cactus candle canyon canopy carbon cedar
  chalk cinder citron clover cobalt comet coral crisp dahlia desert dolphin drift dune ember fern
  fiddle flint forest fossil frost galaxy glade grove harbor hazel hollow indigo island juniper
  lagoon lantern laurel lilac linen lunar maple marble meadow meridian minted misty nectar north
  oasis olive onyx orchid otter parade pebble pepper petal planet prairie quartz quiver raven reef
  ridge river rocket saffron sailor sandal scarlet shadow signal silver solace spring summit sunrise
  thistle thicket timber topaz travel trident velvet violet wander willow window winter wonder zephyr`
  .trim()
  .split(/\s+/);

export type PickIndex = (count: number) => number;

export function buildRandomWorktreeBranchName(pickIndex: PickIndex = randomInt): string {
  const unusedWords = [...WORKTREE_BRANCH_GLOSSARY];
  const words: string[] = [];
  while (words.length < 3) {
    // Removing the picked word keeps the three words different, so the next pick is from one word
    // fewer.
    const [word = ''] = unusedWords.splice(pickIndex(unusedWords.length), 1);
    words.push(word);
  }
  return WORKTREE_BRANCH_PREFIX + words.join('-');
}

/** Returns the name of the folder for a branch. */
export function worktreeBranchSlug(branch: string): string {
  const segment = branch.trim().split('/').filter(Boolean).at(-1) ?? '';
  // `Add login #12` becomes `Add-login-12`, because a run of other characters turns into one dash.
  const slug = segment
    .replace(/[^\w.-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, MAX_SLUG_LENGTH);
  return slug || WORKTREE_PATH_FALLBACK_SLUG;
}

export function uniqueWorktreePath(projectPath: string, branch: string): string {
  const basePath = join(getWorktreesFolder(projectPath), worktreeBranchSlug(branch));
  // `lstatSync` looks at a link itself, so a link to nothing also counts as taken.
  const isTaken = (path: string) => lstatSync(path, { throwIfNoEntry: false }) !== undefined;
  let path = basePath;
  for (let number = 2; isTaken(path); number += 1) path = `${basePath}-${number}`;
  return path;
}
