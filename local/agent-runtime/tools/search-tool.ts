import { spawn } from 'node:child_process';
import { realpath } from 'node:fs/promises';
import { isAbsolute, relative } from 'node:path';
import { z } from 'zod';
import { defineTool } from './agent-tool';
import { resolveInside, ToolRefusal } from './contained-path';

const LONGEST_LINE = 300;
const SEARCH_TIME_MS = 30_000;

/** The first lines of git's answer; git is ended as soon as there are enough. */
async function gitLines(
  args: string[],
  folder: string,
  limit: number,
  signal: AbortSignal,
): Promise<{ lines: string[]; code: number | null; error: string }> {
  const git = spawn('git', ['-c', 'core.fsmonitor=false', ...args], {
    cwd: folder,
    stdio: ['ignore', 'pipe', 'pipe'],
    signal: AbortSignal.any([signal, AbortSignal.timeout(SEARCH_TIME_MS)]),
    env: { ...process.env, LC_ALL: 'C.UTF-8', GIT_OPTIONAL_LOCKS: '0' },
  });
  let output = '';
  let error = '';
  let lines: string[] = [];
  git.stdout.setEncoding('utf8').on('data', (text: string) => {
    output += text;
    lines = output.split('\n');
    if (lines.length > limit + 1) git.kill();
  });
  git.stderr.setEncoding('utf8').on('data', (text: string) => {
    error = (error + text).slice(0, 500);
  });
  const code = await new Promise<number | null>((resolve, reject) => {
    git.on('error', reject);
    git.on('close', resolve);
  });
  return { lines: lines.filter(Boolean), code, error };
}

export const searchTool = defineTool({
  name: 'search_code',
  description: 'Search the text files of the project, ignored files left out.',
  input: z.object({
    query: z.string().min(1),
    path: z.string().default('.').describe('Search only in this file or folder.'),
    path_glob: z.string().optional().describe('Search only files that match, such as "**/*.ts".'),
    regex: z.boolean().default(false).describe('The query is an extended regular expression.'),
    case_sensitive: z.boolean().default(false),
    limit: z.int().min(1).max(500).default(100),
  }),
  view: ({ query, path }) => ({
    verb: 'Search',
    target: path === '.' ? `'${query}'` : `'${query}' in ${path}`,
  }),
  async run({ query, path, path_glob, regex, case_sensitive, limit }, { folder, signal }) {
    // Git follows such a pattern to wherever its repository reaches, and beyond.
    if (path_glob && (isAbsolute(path_glob) || path_glob.split('/').includes('..'))) {
      throw new ToolRefusal(`${path_glob} is outside the project.`);
    }
    const root = await realpath(folder);
    const place = relative(root, await resolveInside(folder, path));
    const { code: inRepository } = await gitLines(['rev-parse'], root, 1, signal);
    const escaped = place.replace(/[\\*?[\]]/g, '\\$&');
    const pathspec = path_glob
      ? `:(glob)${escaped ? `${escaped}/` : ''}${path_glob}`
      : `:(literal)${place || '.'}`;
    const { lines, code, error } = await gitLines(
      [
        'grep',
        '--no-color',
        '-n',
        '-I',
        inRepository === 0 ? '--untracked' : '--no-index',
        '--exclude-standard',
        regex ? '-E' : '-F',
        ...(case_sensitive ? [] : ['-i']),
        '-e',
        query,
        '--',
        pathspec,
      ],
      root,
      limit,
      signal,
    );
    if (code !== null && code > 1) throw new ToolRefusal(`The search failed: ${error.trim()}`);
    const hits = lines.slice(0, limit).map((line) => line.slice(0, LONGEST_LINE));
    if (lines.length > limit) hits.push('[There are more matches.]');
    return {
      text: hits.join('\n') || 'No matches.',
      summary: `${Math.min(lines.length, limit)} matches`,
    };
  },
});
