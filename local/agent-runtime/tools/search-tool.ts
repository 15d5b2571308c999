import { z } from 'zod';
import { defineTool, LONGEST_ANSWER } from './agent-tool';
import { type SearchOutput, searchProject } from './search-program';
import { textReader, withPlainLineEnds } from './text-form';

const LONGEST_EXCERPT = 300;
const SHOWN_BEFORE = 100;

/** Text that is no UTF-8 comes as its bytes. */
const data = z.union([
  z.object({ text: z.string() }).transform(({ text }) => Buffer.from(text)),
  z.object({ bytes: z.string() }).transform(({ bytes }) => Buffer.from(bytes, 'base64')),
]);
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

/** Of a long line the part around the first match. */
function excerpt(line: Buffer, start: number): string {
  const decode = (bytes: Buffer) => textReader(line, true).read(bytes);
  const text = withPlainLineEnds(decode(line)).trimEnd();
  if (text.length <= LONGEST_EXCERPT) return text;
  const from = Math.max(0, decode(line.subarray(0, start)).length - SHOWN_BEFORE);
  const to = from + LONGEST_EXCERPT;
  return `${from > 0 ? '…' : ''}${text.slice(from, to)}${to < text.length ? '…' : ''}`;
}

function readLine(json: string, pathOf: SearchOutput['pathOf']): FoundLine | null {
  const found = lineSchema.safeParse(JSON.parse(json));
  if (!found.success) return null;
  const { path: named, lines, line_number, submatches } = found.data.data;
  const path = pathOf(named.toString());
  if (path === null) return null;
  const text = excerpt(lines, submatches[0]?.start ?? 0);
  return { path, line: line_number, text, isMatch: found.data.type === 'match' };
}

/** As many whole lines as an answer takes; those around a match are marked as grep does. */
function listLines(found: readonly FoundLine[], hasContext: boolean): string[] {
  const shown: string[] = [];
  let room = LONGEST_ANSWER;
  for (const [index, { path, line, text, isMatch }] of found.entries()) {
    const before = found[index - 1];
    const isGap = hasContext && before && (before.path !== path || before.line + 1 !== line);
    const mark = isMatch ? ':' : '-';
    const next = `${isGap ? '--\n' : ''}${path}${mark}${line}${mark}${text}`;
    room -= next.length + 1;
    if (room < 0) break;
    shown.push(next);
  }
  return shown;
}

function patternOptions(query: string, isRegex: boolean): string[] {
  if (isRegex) {
    return [...(/\n|\\n/.test(query) ? ['--multiline'] : []), '--engine=auto', `--regexp=${query}`];
  }
  if (!query.includes('\n')) return ['--fixed-strings', `--regexp=${query}`];
  const literal = query.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&');
  return ['--multiline', `--regexp=${literal.replace(/\r?\n/g, '\\r?\\n')}`];
}

export const searchTool = defineTool({
  name: 'search_code',
  description: 'Search the text files of the project, ignored files left out.',
  onlyReads: true,
  input: z.object({
    query: z.string().min(1),
    path: z.string().default('.').describe('Search only in this file or folder.'),
    path_glob: z.string().optional().describe('Search only files that match, such as "**/*.ts".'),
    regex: z.boolean().default(false).describe('The query is a regular expression.'),
    case_sensitive: z.boolean().default(false),
    context: z.int().min(0).max(20).default(0).describe('Lines to show around each match.'),
    limit: z.int().min(1).max(500).default(100).describe('Most matches to show.'),
  }),
  view: ({ query, path }) => ({
    verb: 'Search',
    target: path === '.' ? `'${query}'` : `'${query}' in ${path}`,
  }),
  async run(input, { folder, signal }) {
    const { query, path, path_glob, regex, case_sensitive, context, limit } = input;
    const { records, isCut, pathOf } = await searchProject(
      folder,
      { path, glob: path_glob },
      [
        '--json',
        '--crlf',
        `--max-count=${limit + 1}`,
        `--context=${context}`,
        ...(case_sensitive ? [] : ['--ignore-case']),
        ...patternOptions(query, regex),
      ],
      signal,
    );
    const found: FoundLine[] = [];
    let matches = 0;
    let hasMore = isCut;
    for (const record of records) {
      const line = readLine(record, pathOf);
      if (line?.isMatch && matches === limit) {
        hasMore = true;
        break;
      }
      if (line?.isMatch) matches++;
      if (line) found.push(line);
    }
    found.sort((a, b) => (a.path < b.path ? -1 : Number(a.path > b.path)));
    const shown = listLines(found, context > 0);
    if (hasMore || shown.length < found.length) shown.push('[There are more matches.]');
    return { text: shown.join('\n') || 'No matches.', summary: `${matches} matches` };
  },
});
