/** Where nobody writes by hand: there a word stands often, and says little. */
const GENERATED = [
  /(^|\/)(package-lock\.json|npm-shrinkwrap\.json|pnpm-lock\.yaml|go\.sum|[^/]*\.lockb?)$/,
  /\.(min\.(js|css)|map|snap|pb\.go|g\.dart)$|_pb2\.py$|[._-]generated\./,
  /(^|\/)(\.vostrel|generated|__generated__|__snapshots__|dist|vendor|node_modules)\//,
];
/** Of a generated file, beside others. */
const FEW = 3;

export interface FileMatches {
  path: string;
  count: number;
}
export interface ChosenMatches extends FileMatches {
  /** How many of them to show. */
  shown: number;
}

const isGenerated = ({ path }: FileMatches): boolean => GENERATED.some((form) => form.test(path));

/** With at most so many of each file. */
export const countMatches = (
  files: readonly FileMatches[],
  most = Number.POSITIVE_INFINITY,
): number => files.reduce((sum, { count }) => sum + Math.min(count, most), 0);

/** How many matches to show of each file: of all a few, those first that somebody wrote. */
export function limitMatchesPerFile(found: readonly FileMatches[], limit: number): ChosenMatches[] {
  const files = found.toSorted((a, b) => (a.path < b.path ? -1 : 1));
  const byHand = files.filter((file) => !isGenerated(file));
  const first = byHand.length > 0 ? byHand : files;
  const others = byHand.length > 0 ? files.filter(isGenerated) : [];
  let share = 1;
  while (share < limit && countMatches(first, share + 1) <= limit) share++;
  // Beside matches that say more and have no room there is none for these.
  const shareOfOthers = countMatches(files) <= limit ? limit : countMatches(first) <= limit ? FEW : 0;
  let room = limit;
  const choose = (most: number) => (file: FileMatches) => {
    const shown = Math.min(file.count, most, room);
    room -= shown;
    return { ...file, shown };
  };
  return [...first.map(choose(share)), ...others.map(choose(shareOfOthers))];
}
