import { realpath, stat } from 'node:fs/promises';
import { relative } from 'node:path';
import picomatch from 'picomatch';
import { SETTING } from '../../../base/common/setting-names';
import { runProgram } from '../../../base/node/run-program';
import { getHidingRuleForCurrentToolCall, resolvePathInside, ToolRefusal } from './contained-path';

const PATIENCE_MS = 30_000;
const MOST_OUTPUT_BYTES = 32 * 1024 * 1024;

export interface SearchOutput {
  /** The lines of the output. With the option `--null`, NUL bytes separate them. */
  records: string[];
  /** Whether the search ended early, so that results are missing. */
  isCut: boolean;
  /**
   * Converts a path in ripgrep's output to a path in the project. Returns null for a file that isn't part of the
   * search.
   */
  pathOf: (named: string) => string | null;
}

/** The files to search: a file or folder, a folder's files whose paths match a glob, or a list of files. */
export interface SearchScope {
  path: string;
  glob?: string | undefined;
  files?: readonly string[];
}

/**
 * Returns the content of an ignore file that limits ripgrep's search to files that match a glob. With the option
 * `--glob`, ripgrep would also search files that git ignores.
 */
function createIgnoreFile(glob: string): string {
  const pattern = glob.replaceAll('\n', '?').replace(/^\.?\//, '');
  return pattern.startsWith('!') ? pattern.slice(1) : ['*', '!*/', `!${pattern}`, ''].join('\n');
}

function createPathFilter(glob: string): (path: string) => boolean {
  const pattern = glob.replace(/^\.?\//, '');
  const fits = picomatch(pattern, { dot: true, basename: !/\/./.test(pattern) });
  // A file name may contain line breaks, which the glob's wildcards don't match.
  return (path) => fits(path.replaceAll('\n', ' '));
}

/** Runs ripgrep in the project, without the files that git ignores. */
export async function searchWithRipgrep(
  folder: string,
  scope: SearchScope,
  ripgrepArguments: string[],
  signal: AbortSignal,
): Promise<SearchOutput> {
  const { path, glob, files } = scope;
  const root = await realpath(folder);
  const resolvedPath = await resolvePathInside(folder, path);
  await stat(resolvedPath).catch(() => {
    throw new ToolRefusal(`${path} does not exist.`);
  });
  const hides = getHidingRuleForCurrentToolCall();
  const { code, stdout, stderr, failure } = await runProgram(
    process.env[SETTING.ripgrepPath] || 'rg',
    [
      '--no-config',
      '--no-messages',
      '--hidden',
      '--no-require-git',
      // Disables files such as `.ignore`, which could make ripgrep search files that git ignores.
      ...(hides ? ['--no-ignore-dot'] : []),
      ...ripgrepArguments,
      ...(glob ? ['--ignore-file=/dev/stdin'] : []),
      '--glob=!.git',
      '--',
      // Passes relative paths, because ripgrep doesn't match a glob such as `src/*.ts` with absolute paths.
      ...(files ?? [relative(root, resolvedPath)]).map((name) => `./${name}`),
    ],
    {
      cwd: root,
      signal,
      timeoutMs: PATIENCE_MS,
      maxOutputBytes: MOST_OUTPUT_BYTES,
      ...(glob && { input: createIgnoreFile(glob) }),
    },
  );
  signal.throwIfAborted();
  if (failure === 'not-started') {
    throw new ToolRefusal('This computer has no ripgrep. Search with a command instead.');
  }
  const isCut = failure !== null;
  const records = stdout.toString().split(ripgrepArguments.includes('--null') ? '\0' : '\n');
  // Removes the last record. It follows the last separator, so it is empty or incomplete.
  records.pop();
  if (records.length === 0 && (code ?? 0) > 1 && stderr.trim()) {
    throw new ToolRefusal(`The search failed: ${stderr.trim().slice(0, 1_000)}`);
  }
  const isWanted = glob ? createPathFilter(glob) : () => true;
  const pathOf = (named: string) => {
    const path = named.replace(/^\.\/+/, '');
    return isWanted(path) && !hides?.(path) ? path : null;
  };
  return { records, isCut, pathOf };
}
