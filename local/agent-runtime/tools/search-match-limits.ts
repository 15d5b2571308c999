/**
 * Generated files. The agent's searches show only a few matches in them, because such files often repeat a word many
 * times.
 */
const GENERATED = [
  /(^|\/)(package-lock\.json|npm-shrinkwrap\.json|pnpm-lock\.yaml|go\.sum|[^/]*\.lockb?)$/,
  /\.(min\.(js|css)|map|snap|pb\.go|g\.dart)$|_pb2\.py$|[._-]generated\./,
  /(^|\/)(\.vostrel|generated|__generated__|__snapshots__|dist|vendor|node_modules)\//,
];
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

export const countMatches = (
  files: readonly FileMatches[],
  maxPerFile = Number.POSITIVE_INFINITY,
): number => files.reduce((sum, { count }) => sum + Math.min(count, maxPerFile), 0);

/**
 * Chooses how many matches of each file to show. Files that people have written come first, and generated files get the
 * remaining room.
 */
export function limitMatchesPerFile(
  matches: readonly FileMatches[],
  limit: number,
): ChosenMatches[] {
  const files = matches.toSorted((a, b) => (a.path < b.path ? -1 : 1));
  const writtenByHand = files.filter((file) => !isGenerated(file));
  const generated = files.filter(isGenerated);
  const preferred = writtenByHand.length > 0 ? writtenByHand : generated;
  const others = writtenByHand.length > 0 ? generated : [];

  let maxPerPreferredFile = 1;
  while (maxPerPreferredFile < limit && countMatches(preferred, maxPerPreferredFile + 1) <= limit) {
    maxPerPreferredFile++;
  }
  // The number of matches to show for each generated file. It stays 0 if there isn't even enough room for all matches
  // in the files that people have written.
  let maxPerOtherFile = 0;
  if (countMatches(files) <= limit) maxPerOtherFile = limit;
  else if (countMatches(preferred) <= limit) maxPerOtherFile = SHOWN_OF_GENERATED;

  const chosen: ChosenMatches[] = [];
  let remaining = limit;
  const choose = (file: FileMatches, maxPerFile: number) => {
    const shown = Math.min(file.count, maxPerFile, remaining);
    remaining -= shown;
    chosen.push({ ...file, shown });
  };
  for (const file of preferred) choose(file, maxPerPreferredFile);
  for (const file of others) choose(file, maxPerOtherFile);
  return chosen;
}
