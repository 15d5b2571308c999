import { appendFile, mkdir } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { readFileIfPresent } from '../private-file';
import { type GitRunOptions, runGit } from './run-git';

/**
 * Adds ignore rules to the repository's `info/exclude` file, which applies only on this computer. Returns the rules
 * that were new.
 */
export async function addLocalIgnoreRules(
  folder: string,
  ignoreRules: readonly string[],
  gitOptions: GitRunOptions = {},
): Promise<string[]> {
  const path = resolve(
    folder,
    await runGit(['rev-parse', '--git-path', 'info/exclude'], folder, gitOptions),
  );
  const previousText = (await readFileIfPresent(path)) ?? '';
  const present = new Set(previousText.split('\n'));
  const missing = ignoreRules.filter((rule) => !present.has(rule));
  if (missing.length === 0) return [];
  await mkdir(dirname(path), { recursive: true });
  const start = previousText === '' || previousText.endsWith('\n') ? '' : '\n';
  await appendFile(path, `${start}${missing.join('\n')}\n`, { flush: true });
  return missing;
}
