/*
 * Searches the project in two runs of ripgrep. The first only counts the matches in each file,
 * `limitMatchesPerFile` divides the limit among the files, and the second reads lines from just
 * the files that got a share. The lines are then formatted until the answer is full, and matches
 * that were counted but not shown are listed by file. Both runs must use the same pattern options,
 * because the remaining numbers are the counts of the first run minus the shown matches of the
 * second.
 */
import { z } from 'zod';
import { defineTool, MAX_ANSWER_LENGTH } from './agent-tool';
import { type SearchOutput, searchWithRipgrep } from './run-ripgrep';
import {
  type ChosenMatches,
  countMatches,
  type FileMatches,
  limitMatchesPerFile,
} from './search-match-limits';
import { createTextDecoder, toUnixLineEndings } from './text-encoding';

const LONGEST_EXCERPT = 300;
/**
 * Must stay below `LONGEST_EXCERPT`, or the excerpt would end before the match begins.
 */
const SHOWN_BEFORE = 100;
const MAX_LISTED_FILES = 100;

/** Converts a text in ripgrep's output to bytes. ripgrep encodes text in Base64 if it isn't valid UTF-8. */
const data = z.union([
  z.object({ text: z.string() }).transform(({ text }) => Buffer.from(text)),
  z.object({ bytes: z.string() }).transform(({ bytes }) => Buffer.from(bytes, 'base64')),
]);
/**
 * ripgrep's JSON output also has messages of other types, such as `begin` and `summary`. They fail
 * this schema, and `readLine` skips them. `start` is an offset in bytes, not in characters.
 */
const lineSchema = z.object({
  type: z.enum(['match', 'context']),
  data: z.object({
    path: data,
    lines: data,
    line_number: z.number(),
    submatches: z.array(z.object({ start: z.number() })),
  }),
});

interface FoundLine {
  path: string;
  line: number;
  text: string;
  isMatch: boolean;
}

/** Returns the text of a line. If the line is long, returns only the part around the first match. */
function excerpt(line: Buffer, start: number): string {
  const decode = (bytes: Buffer) => createTextDecoder(line, true).read(bytes);
  const text = toUnixLineEndings(decode(line)).trimEnd();
  if (text.length <= LONGEST_EXCERPT) return text;
  // Decodes the bytes before the match to get its position in characters. After ten "ö" in UTF-8,
  // for example, the offset is 20 but the position is 10.
  const from = Math.max(0, decode(line.subarray(0, start)).length - SHOWN_BEFORE);
  const to = from + LONGEST_EXCERPT;
  return `${from > 0 ? '…' : ''}${text.slice(from, to)}${to < text.length ? '…' : ''}`;
}

function readLine(json: string, pathOf: SearchOutput['pathOf']): FoundLine | null {
  const parsed = lineSchema.safeParse(JSON.parse(json));
  if (!parsed.success) return null;
  const { path: named, lines, line_number, submatches } = parsed.data.data;
  const path = pathOf(named.toString());
  if (path === null) return null;
  // Context lines have no submatches, so their excerpt starts at the beginning of the line.
  const text = excerpt(lines, submatches[0]?.start ?? 0);
  return { path, line: line_number, text, isMatch: parsed.data.type === 'match' };
}

/** Formats as many lines as an answer can contain, in the format of grep. */
function listLines(foundLines: readonly FoundLine[], hasContext: boolean): string[] {
  const shownLines: string[] = [];
  let remainingLength = MAX_ANSWER_LENGTH;
  let previousLine: FoundLine | null = null;
  for (const foundLine of foundLines) {
    const { path, line, text, isMatch } = foundLine;
    const followsPrevious = previousLine?.path === path && previousLine.line + 1 === line;
    const isAfterGap = hasContext && previousLine !== null && !followsPrevious;
    const separator = isMatch ? ':' : '-';
    // The `--` shares an entry with the line after it, so that the result has exactly one entry
    // for each line shown. `run` relies on this.
    const shownLine = `${isAfterGap ? '--\n' : ''}${path}${separator}${line}${separator}${text}`;
    remainingLength -= shownLine.length + 1;
    if (remainingLength < 0) break;
    shownLines.push(shownLine);
    previousLine = foundLine;
  }
  return shownLines;
}

function readCount(record: string, pathOf: SearchOutput['pathOf']): FileMatches[] {
  // A path may contain colons. The first group takes as much as it can, so `a:1:2` means 2 matches
  // in `a:1`.
  const [, named = '', count] = /^(.+):(\d+)\r?$/.exec(record) ?? [];
  const path = pathOf(named);
  return path && count ? [{ path, count: Number(count) }] : [];
}

async function findLines(
  folder: string,
  files: readonly ChosenMatches[],
  options: readonly string[],
  signal: AbortSignal,
): Promise<FoundLine[]> {
  const shownFiles = files
    .filter(({ shown }) => shown > 0)
    .map(({ path, shown }) => ({ path, shown, matchCount: 0, lines: [] as FoundLine[] }));
  // If it got no path at all, ripgrep would choose by itself what to search.
  if (shownFiles.length === 0) return [];

  const maxPerFile = Math.max(...shownFiles.map(({ shown }) => shown));
  const { records, pathOf } = await searchWithRipgrep(
    folder,
    { path: '.', files: shownFiles.map(({ path }) => path) },
    ['--json', `--max-count=${maxPerFile}`, ...options],
    signal,
  );

  // The map holds the same objects as `shownFiles`. Lines can therefore arrive in any order of
  // files, and the result still has the order that `limitMatchesPerFile` chose.
  const filesByPath = new Map(shownFiles.map((file) => [file.path, file]));
  // ripgrep accepts only one limit for all files. If a file has a lower limit, this loop leaves out its surplus
  // matches.
  for (const record of records) {
    const line = readLine(record, pathOf);
    const file = line && filesByPath.get(line.path);
    if (!file) continue;
    if (line.isMatch) file.matchCount++;
    if (file.matchCount <= file.shown) file.lines.push(line);
  }
  return shownFiles.flatMap(({ lines }) => lines);
}

/**
 * Lists the files whose matches aren't all displayed. Each line contains a file's path and the number of its remaining
 * matches.
 */
function listFilesWithHiddenMatches(
  files: readonly FileMatches[],
  shownLines: readonly FoundLine[],
): string[] {
  const shownCounts = new Map<string, number>();
  for (const { path, isMatch } of shownLines) {
    if (isMatch) shownCounts.set(path, (shownCounts.get(path) ?? 0) + 1);
  }
  // First lists the files whose matches aren't shown, because the agent doesn't know their names yet.
  const remainingFiles = files
    .toSorted((a, b) => Number(shownCounts.has(a.path)) - Number(shownCounts.has(b.path)))
    .map(({ path, count }) => ({ path, count: count - (shownCounts.get(path) ?? 0) }))
    .filter(({ count }) => count > 0);
  if (remainingFiles.length === 0) return [];

  const list = ['[There are more matches:]'];
  for (const { path, count } of remainingFiles.slice(0, MAX_LISTED_FILES))
    list.push(`${path}: ${count}`);
  const unlistedFiles = remainingFiles.slice(MAX_LISTED_FILES);
  if (unlistedFiles.length > 0) {
    list.push(`[and ${countMatches(unlistedFiles)} in ${unlistedFiles.length} other files]`);
  }
  return list;
}

function patternOptions(query: string, isRegex: boolean): string[] {
  if (isRegex) {
    // ripgrep rejects a line break in a pattern without `--multiline`, whether it is a real one or
    // written as `\n`. The automatic engine also permits lookbehind. Joined to `--regexp=`, a
    // query that starts with dashes isn't taken for an option.
    return [...(/\n|\\n/.test(query) ? ['--multiline'] : []), '--engine=auto', `--regexp=${query}`];
  }
  if (!query.includes('\n')) return ['--fixed-strings', `--regexp=${query}`];
  // A fixed string couldn't match both kinds of line endings, so the query becomes an escaped
  // expression: `a.b`, a line break and `c` turn into `a\.b\r?\nc`. Escaping must come first, or
  // it would also escape the inserted `\r?\n`.
  const literal = query.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
  return ['--multiline', `--regexp=${literal.replace(/\r?\n/g, '\\r?\\n')}`];
}

export const searchTool = defineTool({
  name: 'search_code',
  description:
    'Search the text files of the project, except ignored ones. If there are many matches, you get a few from each file, and the number of others.',
  onlyReads: true,
  input: z.object({
    query: z.string().min(1),
    path: z.string().default('.').describe('Search only in this file or folder.'),
    path_glob: z.string().optional().describe('Search only files that match, such as "**/*.ts".'),
    regex: z.boolean().default(false).describe('The query is a regular expression.'),
    case_sensitive: z.boolean().default(false),
    context: z.int().min(0).max(20).default(0).describe('Lines to show around each match.'),
    limit: z.int().min(1).max(500).default(100).describe('Maximum matches.'),
  }),
  view: ({ query, path }) => ({
    verb: 'Search',
    target: path === '.' ? `'${query}'` : `'${query}' in ${path}`,
  }),
  async run(input, { folder, signal }) {
    const { query, path, path_glob: glob, regex, case_sensitive, context, limit } = input;
    const pattern = [
      '--crlf',
      ...(case_sensitive ? [] : ['--ignore-case']),
      ...patternOptions(query, regex),
    ];
    const scope = { path, glob };
    // If the path is a single file, ripgrep leaves out its name by default, but `readCount` needs
    // it.
    const counting = ['--count', '--with-filename', ...pattern];
    const counted = await searchWithRipgrep(folder, scope, counting, signal);
    const files = limitMatchesPerFile(
      counted.records.flatMap((record) => readCount(record, counted.pathOf)),
      limit,
    );
    const foundLines = await findLines(folder, files, [`--context=${context}`, ...pattern], signal);
    const shownLines = listLines(foundLines, context > 0);
    // Passes only the lines that fit into the answer, so that matches dropped for lack of room
    // count as remaining.
    const remainingFiles = listFilesWithHiddenMatches(
      files,
      foundLines.slice(0, shownLines.length),
    );
    const notes = [
      ...remainingFiles,
      ...(counted.isCut ? ['[The search stopped early. There may be more matches.]'] : []),
    ];
    // The summary gives all counted matches, not just those shown. If the count stopped early
    // without a result, the note takes the place of “No matches.”
    return {
      text: [...shownLines, ...notes].join('\n') || 'No matches.',
      summary: `${countMatches(files)} matches`,
    };
  },
});
