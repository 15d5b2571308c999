import { stat } from 'node:fs/promises';
import { SETTING } from '../../../base/common/setting-names';
import { runProgram } from '../../../base/node/run-program';
import { resolveInside, ToolRefusal } from './contained-path';

const PATIENCE_MS = 30_000;
const MOST_OUTPUT_BYTES = 32 * 1024 * 1024;

export interface SearchOutput {
  /** Each ends with a line end or, with "--null", a zero byte. */
  records: string[];
  /** There would have been more, had it gone on. */
  isCut: boolean;
}

/** Where to look: all of a place in the project, or only the files there whose paths match. */
export interface SearchScope {
  path: string;
  glob?: string | undefined;
}

/**
 * ripgrep shows ignored folders that a pattern fits, as "src/**" fits all below it. What such a
 * pattern means is a place.
 */
function withoutWholeFolders({ path, glob = '' }: SearchScope): SearchScope {
  const [isWhole, folder] = /^(?:([^*?[{]+)\/)?\*\*(?:\/\*\*?)*$|^\*$/.exec(glob) ?? [];
  if (!isWhole || (folder && path !== '.')) return { path, glob };
  return { path: folder ?? path };
}

/** Lets ripgrep look through the files of the project, but for those that git ignores. */
export async function searchProject(
  folder: string,
  scope: SearchScope,
  parameters: string[],
  signal: AbortSignal,
): Promise<SearchOutput> {
  const { path, glob } = withoutWholeFolders(scope);
  const place = await resolveInside(folder, path);
  await stat(place).catch(() => {
    throw new ToolRefusal(`${path} does not exist.`);
  });
  const { code, stdout, stderr, failure } = await runProgram(
    process.env[SETTING.ripgrepPath] || 'rg',
    [
      // The user's own settings could change the form of the answer.
      '--no-config',
      '--no-messages',
      '--hidden',
      '--no-require-git',
      ...parameters,
      ...(glob ? [`--glob=${glob}`] : []),
      // The last pattern that fits a path decides.
      '--glob=!.git',
      '--',
      place,
    ],
    { cwd: folder, signal, timeoutMs: PATIENCE_MS, maxOutputBytes: MOST_OUTPUT_BYTES },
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
  return { records, isCut };
}
