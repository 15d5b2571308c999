import { z } from 'zod';
import { defineTool } from './agent-tool';
import { type SearchOutput, searchProject } from './search-program';
import { textReader, withPlainLineEnds } from './text-form';

const LONGEST_EXCERPT = 300;
const SHOWN_BEFORE = 100;

/** Text that is no UTF-8 comes as its bytes. */
const data = z.union([
  z.object({ text: z.string() }).transform(({ text }) => Buffer.from(text)),
  z.object({ bytes: z.string() }).transform(({ bytes }) => Buffer.from(bytes, 'base64')),
]);
const matchSchema = z.object({
  type: z.literal('match'),
  data: z.object({
    path: data,
    lines: data,
    line_number: z.number(),
    submatches: z.array(z.object({ start: z.number() })),
  }),
});

interface Hit {
  path: string;
  line: number;
  text: string;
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

function readHit(json: string, pathOf: SearchOutput['pathOf']): Hit | null {
  const match = matchSchema.safeParse(JSON.parse(json));
  if (!match.success) return null;
  const { path: named, lines, line_number, submatches } = match.data.data;
  const path = pathOf(named.toString());
  if (path === null) return null;
  return {
    path,
    line: line_number,
    text: excerpt(lines, submatches[0]?.start ?? 0),
  };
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
    limit: z.int().min(1).max(500).default(100),
  }),
  view: ({ query, path }) => ({
    verb: 'Search',
    target: path === '.' ? `'${query}'` : `'${query}' in ${path}`,
  }),
  async run({ query, path, path_glob, regex, case_sensitive, limit }, { folder, signal }) {
    const { records, isCut, pathOf } = await searchProject(
      folder,
      { path, glob: path_glob },
      [
        '--json',
        '--crlf',
        `--max-count=${limit + 1}`,
        ...(case_sensitive ? [] : ['--ignore-case']),
        ...patternOptions(query, regex),
      ],
      signal,
    );
    const hits: Hit[] = [];
    let hasMore = isCut;
    for (const record of records) {
      const hit = readHit(record, pathOf);
      if (hit && hits.length === limit) {
        hasMore = true;
        break;
      }
      if (hit) hits.push(hit);
    }
    hits.sort((a, b) => (a.path < b.path ? -1 : Number(a.path > b.path)));
    const shown = hits.map((hit) => `${hit.path}:${hit.line}:${hit.text}`);
    if (hasMore) shown.push('[There are more matches.]');
    return { text: shown.join('\n') || 'No matches.', summary: `${hits.length} matches` };
  },
});
