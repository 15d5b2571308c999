import { canonicalPathKey } from '../canonical-path';
import { excludeFromGit } from './exclude-from-git';
import { ifNothing } from './git-answers';
import { topLevelOf } from './git-folder';
import { ignoreRuleFor, splitList } from './git-lists';
import { type GitRunOptions, listWithGit, runGit } from './run-git';

const ENVIRONMENT_FILE = /(^|\/)\.env(?:\.(?!example$|sample$|template$)[^/]*)?$/i;

/**
 * By its name alone. No commit that Vostrel or an agent makes takes new ones along: whatever else may
 * hold a secret is for the user to commit or to ignore.
 */
export const isPrivateEnvFile = (path: string): boolean => ENVIRONMENT_FILE.test(path);

const secretsIn = async (root: string, run: GitRunOptions, ...list: string[]) =>
  (await listWithGit([...list, '-z'], root, run)).filter(isPrivateEnvFile);

/** What a merge or the like brings along is in the history of others already. */
const BRINGING = ['MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REBASE_HEAD', 'REVERT_HEAD^'];

/** Those of staged files that only this checkout has: left out, the others would be deleted for all. */
async function withoutBrought(
  root: string,
  staged: readonly string[],
  run: GitRunOptions,
): Promise<string[]> {
  if (staged.length === 0) return [];
  const listIn = (commit: string) => secretsIn(root, run, 'ls-tree', '-r', '--name-only', commit);
  const brought = await Promise.all(BRINGING.map((commit) => listIn(commit).catch(ifNothing([]))));
  const isBrought = new Set(brought.flat());
  return staged.filter((path) => !isBrought.has(path));
}

/** What was left out without anybody hearing of it yet, by checkout. */
const untold = new Map<string, string[]>();

/**
 * Keeps new files with the user's secrets out of the next commit, and out of the list of changes, also
 * when they are staged. What the history has already stays there.
 */
export async function leaveOutSecrets(folder: string, run: GitRunOptions = {}): Promise<void> {
  const root = topLevelOf(folder);
  const [untracked, added] = await Promise.all([
    secretsIn(root, run, 'ls-files', '--others', '--exclude-standard'),
    secretsIn(root, run, 'diff', '--cached', '--no-renames', '--diff-filter=A', '--name-only'),
  ]);
  const staged = await withoutBrought(root, added, run);
  if (staged.length > 0) {
    const fromInput = ['--pathspec-from-file=-', '--pathspec-file-nul'];
    const unstage = ['--literal-pathspecs', 'rm', '--cached', '--force', '--quiet', ...fromInput];
    await runGit(unstage, root, { ...run, input: staged.join('\0') });
  }
  const secrets = [...untracked, ...staged];
  if (secrets.length === 0) return;
  await excludeFromGit(root, secrets.map(ignoreRuleFor), run);
  const key = canonicalPathKey(root);
  untold.set(key, [...new Set([...(untold.get(key) ?? []), ...secrets])]);
}

/** A sentence about what was left out since the last one; none where nothing was. */
export function tellOfSecrets(folder: string): string {
  const key = canonicalPathKey(topLevelOf(folder));
  const paths = untold.get(key) ?? [];
  untold.delete(key);
  return describe(paths);
}

/**
 * A sentence about all secrets that are left out, for somebody who finds nothing to commit; what the
 * project itself ignores aside.
 */
export async function tellOfAllSecrets(folder: string): Promise<string> {
  const root = topLevelOf(folder);
  const ignored = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory'];
  const secrets = await secretsIn(root, {}, ...ignored);
  if (secrets.length === 0) return '';
  const ask = ['check-ignore', '--verbose', '-z', '--stdin'];
  // Each in four parts: the file with the rule, its line, the rule, and what it ignores.
  const parts = splitList(
    await runGit(ask, root, { input: secrets.join('\0'), preserveOutput: true }),
  );
  const isOurs = (place: number) => parts[place - 3]?.endsWith('info/exclude');
  return describe(parts.filter((_, place) => place % 4 === 3 && isOurs(place)));
}

function describe(paths: readonly string[]): string {
  if (paths.length === 0) return '';
  const [first, second, ...others] = paths.map((path) => `“${path}”`);
  const more = others.length > 0 ? ` and ${others.length} more` : '';
  const names = second ? `${first}${more ? ',' : ' and'} ${second}${more}` : first;
  return `${names} ${second ? 'were' : 'was'} left out, as secrets may be in ${second ? 'them' : 'it'}.`;
}
