import { realpath, stat } from 'node:fs/promises';
import { relative } from 'node:path';
import picomatch from 'picomatch';
import { SETTING } from '../../../base/common/setting-names';
import { runProgram } from '../../../base/node/run-program';
import { getCurrentHidingRule, resolvePathInside, ToolRefusal } from './contained-path';

const PATIENCE_MS = 30_000;
const MOST_OUTPUT_BYTES = 32 * 1024 * 1024;

export interface SearchOutput {
  /** Each ends with a line end or, with "--null", a zero byte. */
  records: string[];
  /** There would have been more, had it gone on. */
  isCut: boolean;
  /** The path in the project of one that ripgrep names; null when it was not asked for. */
  pathOf: (named: string) => string | null;
}

/** Where to look: all of a place in the project, only the files there whose paths match, or these files. */
export interface SearchScope {
  path: string;
  glob?: string | undefined;
  files?: readonly string[];
}

/**
 * Lets ripgrep see only what fits the pattern. Given as its own option a pattern would also bring back
 * what git ignores; as the weakest of the ignore files it does not.
 */
function ignoringOthers(glob: string): string {
  const pattern = glob.replaceAll('\n', '?').replace(/^\.?\//, '');
  return pattern.startsWith('!') ? pattern.slice(1) : ['*', '!*/', `!${pattern}`, ''].join('\n');
}

/** An exception in a project's own ignore file is stronger than the pattern: that is put right here. */
function pathTest(glob: string): (path: string) => boolean {
  const pattern = glob.replace(/^\.?\//, '');
  const fits = picomatch(pattern, { dot: true, basename: !/\/./.test(pattern) });
  // Its wildcards stop at the end of a line, which a name may hold.
  return (path) => fits(path.replaceAll('\n', ' '));
}

/** Lets ripgrep look through the files of the project, but for those that git ignores. */
export async function searchWithRipgrep(
  folder: string,
  scope: SearchScope,
  parameters: string[],
  signal: AbortSignal,
): Promise<SearchOutput> {
  const { path, glob, files } = scope;
  const root = await realpath(folder);
  const place = await resolvePathInside(folder, path);
  await stat(place).catch(() => {
    throw new ToolRefusal(`${path} does not exist.`);
  });
  const hides = getCurrentHidingRule();
  const { code, stdout, stderr, failure } = await runProgram(
    process.env[SETTING.ripgrepPath] || 'rg',
    [
      // The user's own settings could change the form of the answer.
      '--no-config',
      '--no-messages',
      '--hidden',
      '--no-require-git',
      // In a file of their own, rules for searches alone can bring back what git ignores.
      ...(hides ? ['--no-ignore-dot'] : []),
      ...parameters,
      ...(glob ? ['--ignore-file=/dev/stdin'] : []),
      '--glob=!.git',
      '--',
      // Patterns with folders fit only paths that begin in the project.
      ...(files ?? [relative(root, place)]).map((name) => `./${name}`),
    ],
    {
      cwd: root,
      signal,
      timeoutMs: PATIENCE_MS,
      maxOutputBytes: MOST_OUTPUT_BYTES,
      ...(glob && { input: ignoringOthers(glob) }),
    },
  );
  signal.throwIfAborted();
  if (failure === 'not-started') {
    throw new ToolRefusal('This computer has no ripgrep. Search with a command instead.');
  }
  const isCut = failure !== null;
  const records = stdout.toString().split(parameters.includes('--null') ? '\0' : '\n');
  // What follows the last end is nothing, or a part of a record.
  records.pop();
  if (records.length === 0 && (code ?? 0) > 1 && stderr.trim()) {
    throw new ToolRefusal(`The search failed: ${stderr.trim().slice(0, 1_000)}`);
  }
  const isWanted = glob ? pathTest(glob) : () => true;
  const pathOf = (named: string) => {
    const path = named.replace(/^\.\/+/, '');
    return isWanted(path) && !hides?.(path) ? path : null;
  };
  return { records, isCut, pathOf };
}
