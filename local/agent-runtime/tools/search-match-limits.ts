/** Matches the paths of generated files, in which a word may occur many times without being helpful. */
const GENERATED = [
  /(^|\/)(package-lock\.json|npm-shrinkwrap\.json|pnpm-lock\.yaml|go\.sum|[^/]*\.lockb?)$/,
  /\.(min\.(js|css)|map|snap|pb\.go|g\.dart)$|_pb2\.py$|[._-]generated\./,
  /(^|\/)(\.vostrel|generated|__generated__|__snapshots__|dist|vendor|node_modules)\//,
];
/** How many matches of a generated file to show if there are matches in other files, too. */
const SHOWN_OF_GENERATED = 3;

export interface FileMatches {
  path: string;
  count: number;
}
export interface ChosenMatches extends FileMatches {
  /** How many of the matches to show. */
  shown: number;
}

const isGenerated = ({ path }: FileMatches): boolean => GENERATED.some((form) => form.test(path));

/** Adds up the matches, but counts only a limited number for each file. */
export const countMatches = (
  files: readonly FileMatches[],
  maxPerFile = Number.POSITIVE_INFINITY,
): number => files.reduce((sum, { count }) => sum + Math.min(count, maxPerFile), 0);

/**
 * Chooses how many matches of each file to show: a few of every file, but first those in files that were written by
 * hand.
 */
export function limitMatchesPerFile(
  matches: readonly FileMatches[],
  limit: number,
): ChosenMatches[] {
  const files = matches.toSorted((a, b) => (a.path < b.path ? -1 : 1));
  const byHand = files.filter((file) => !isGenerated(file));
  const preferred = byHand.length > 0 ? byHand : files;
  const others = byHand.length > 0 ? files.filter(isGenerated) : [];
  let share = 1;
  while (share < limit && countMatches(preferred, share + 1) <= limit) share++;
  // If there isn't enough room for all matches in other files, generated files get none.
  const shareOfOthers =
    countMatches(files) <= limit
      ? limit
      : countMatches(preferred) <= limit
        ? SHOWN_OF_GENERATED
        : 0;
  let room = limit;
  const choose = (most: number) => (file: FileMatches) => {
    const shownCount = Math.min(file.count, most, room);
    room -= shownCount;
    return { ...file, shown: shownCount };
  };
  return [...preferred.map(choose(share)), ...others.map(choose(shareOfOthers))];
}
