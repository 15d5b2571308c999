import { excludeFromGit } from './exclude-from-git';
import { ignoreRuleFor, splitList } from './git-lists';
import { topLevelOf } from './repository';
import {
  GIT_MUTATION_COMMAND_TIMEOUT_MS,
  type GitRunOptions,
  listWithGit,
  runGit,
} from './run-git';

const ENVIRONMENT_FILE = /(^|\/)\.env(?:\.(?!example$|sample$|template$)[^/]*)?$/i;

/** By its name alone. */
export const mayHoldSecrets = (path: string): boolean => ENVIRONMENT_FILE.test(path);

const secretsIn = async (root: string, run: GitRunOptions, ...list: string[]) =>
  (
    await listWithGit([...list, '-z'], root, { timeoutMs: GIT_MUTATION_COMMAND_TIMEOUT_MS, ...run })
  ).filter(mayHoldSecrets);

/**
 * Keeps new files with the user's secrets out of the next commit, and out of the list of changes, also
 * when they are staged. What the history has already stays there. Answers those that it has not left
 * out before.
 */
export async function leaveOutSecrets(folder: string, run: GitRunOptions = {}): Promise<string[]> {
  const root = topLevelOf(folder);
  const [untracked, staged] = await Promise.all([
    secretsIn(root, run, 'ls-files', '--others', '--exclude-standard'),
    secretsIn(root, run, 'diff', '--cached', '--no-renames', '--diff-filter=A', '--name-only'),
  ]);
  if (staged.length > 0) {
    const fromInput = ['--pathspec-from-file=-', '--pathspec-file-nul'];
    const unstage = ['--literal-pathspecs', 'rm', '--cached', '--force', '--quiet', ...fromInput];
    await runGit(unstage, root, { ...run, input: staged.join('\0') });
  }
  const secrets = [...untracked, ...staged];
  if (secrets.length > 0) await excludeFromGit(root, secrets.map(ignoreRuleFor), run);
  return secrets;
}

/** All that has been left out so, and not by the project's own rules. */
export async function findLeftOutSecrets(folder: string): Promise<string[]> {
  const root = topLevelOf(folder);
  const ignored = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory'];
  const secrets = await secretsIn(root, {}, ...ignored);
  if (secrets.length === 0) return [];
  const ask = ['check-ignore', '--verbose', '-z', '--stdin'];
  // Each in four parts: the file with the rule, its line, the rule, and what it ignores.
  const parts = splitList(
    await runGit(ask, root, { input: secrets.join('\0'), preserveOutput: true }),
  );
  return parts.filter((_, place) => place % 4 === 3 && parts[place - 3]?.endsWith('info/exclude'));
}

/** A sentence for the user; none where nothing was left out. */
export function tellOfSecrets(paths: readonly string[]): string {
  if (paths.length === 0) return '';
  const [first, second, ...others] = paths.map((path) => `“${path}”`);
  const more = others.length > 0 ? ` and ${others.length} more` : '';
  const names = second ? `${first}${more ? ',' : ' and'} ${second}${more}` : first;
  return `${names} ${second ? 'were' : 'was'} left out, as secrets may be in ${second ? 'them' : 'it'}.`;
}
