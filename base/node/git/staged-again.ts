import { type GitRunOptions, listWithGit, runGit } from './run-git';

const nothingToStage = async () => {};

/**
 * Notes what of a repository's index will be taken out of it for a while, or all of it where no paths are
 * named. Answers how to stage again what is missing then.
 */
export async function noteStaged(
  root: string,
  paths: readonly string[],
  { env, gitPath }: GitRunOptions = {},
): Promise<() => Promise<void>> {
  const list = (...form: string[]) =>
    listWithGit(['--literal-pathspecs', 'ls-files', ...form, '-z', '--', ...paths], root, {
      env,
      gitPath,
    });
  const entries = await list('--stage');
  if (entries.length === 0) return nothingToStage;
  return async () => {
    const present = new Set(await list());
    const missing = entries.filter((entry) => !present.has(entry.slice(entry.indexOf('\t') + 1)));
    if (missing.length === 0) return;
    const input = missing.map((entry) => `${entry}\0`).join('');
    await runGit(['update-index', '-z', '--index-info'], root, { env, gitPath, input });
  };
}
