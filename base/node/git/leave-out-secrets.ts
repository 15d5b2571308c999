import { basename } from 'node:path';
import { canonicalPathKey } from '../canonical-path';
import { excludeFromGit } from './exclude-from-git';
import { ifNothing } from './git-answers';
import { topLevelOf } from './git-folder';
import { ignoreRuleFor, splitList } from './git-lists';
import { type GitRunOptions, listWithGit, runGit } from './run-git';
import { noteStaged } from './staged-again';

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

/** New files with the user's secrets, and which of them are staged. What the history has already is no such. */
async function findSecrets(root: string, run: GitRunOptions) {
  const [others, added] = await Promise.all([
    listWithGit(['ls-files', '--others', '--exclude-standard', '-z'], root, run),
    secretsIn(root, run, 'diff', '--cached', '--no-renames', '--diff-filter=A', '--name-only'),
  ]);
  return { others, staged: await withoutBrought(root, added, run) };
}

const foldersOf = (path: string) =>
  [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index + 1));

/**
 * What no commit takes along, for whoever asks the user before one: as `git status` names it, which tells of
 * a new folder instead of its files.
 */
export async function listSecrets(
  folder: string,
  run: GitRunOptions = {},
): Promise<ReadonlySet<string>> {
  const { others, staged } = await findSecrets(topLevelOf(folder), run);
  const untracked = others.filter(isPrivateEnvFile);
  const holdsNoMore = (above: string) =>
    others.every((path) => !path.startsWith(above) || isPrivateEnvFile(path));
  const folders = [...new Set(untracked.flatMap(foldersOf))].filter(holdsNoMore);
  return new Set([...staged, ...untracked, ...folders]);
}

/** What was left out without anybody hearing of it yet, by checkout. */
const untold = new Map<string, string[]>();

function note(root: string, secrets: readonly string[]): void {
  const key = canonicalPathKey(root);
  untold.set(key, [...new Set([...(untold.get(key) ?? []), ...secrets])]);
}

/** Not the variables of `process.env`. */
const NAMED_FILE = /(?<![\w)\]?])\.env[\w.-]*/g;

/** Of the names in a text, those that files with secrets have: none that comes yet is ever committed. */
export async function leaveOutNamedSecrets(folder: string, text: string): Promise<void> {
  const names = [...text.matchAll(NAMED_FILE)].map(([name]) => name);
  const rules = [...new Set(names.filter(isPrivateEnvFile))];
  const added = await excludeFromGit(folder, rules);
  if (added.length === 0) return;
  const root = topLevelOf(folder);
  // Git goes on committing what the project has of them.
  const kept = await listWithGit(
    ['ls-files', '-z', '--', ...added.map((name) => `*${name}`)],
    root,
  );
  const isKept = (name: string) => kept.some((path) => basename(path) === name);
  note(
    root,
    added.filter((name) => !isKept(name)),
  );
}

/**
 * Keeps new files with the user's secrets out of the next commit, and out of the list of changes, also
 * when they are staged. Answers how to stage them again, which whoever commits owes their user.
 */
export async function leaveOutSecrets(
  folder: string,
  run: GitRunOptions = {},
): Promise<() => Promise<void>> {
  const root = topLevelOf(folder);
  const { others, staged } = await findSecrets(root, run);
  const secrets = [...others.filter(isPrivateEnvFile), ...staged];
  if (secrets.length === 0) return async () => {};
  await excludeFromGit(root, secrets.map(ignoreRuleFor), run);
  note(root, secrets);
  if (staged.length === 0) return async () => {};
  const stageAgain = await noteStaged(root, staged, run);
  const fromInput = ['--pathspec-from-file=-', '--pathspec-file-nul'];
  const unstage = ['--literal-pathspecs', 'rm', '--cached', '--force', '--quiet', ...fromInput];
  await runGit(unstage, root, { ...run, input: staged.join('\0') });
  return stageAgain;
}

/** Does what commits while the user's secrets are out of the way; those that he has staged are so again then. */
export async function withoutSecrets<Result>(
  folder: string,
  work: () => Promise<Result>,
  run: GitRunOptions = {},
): Promise<Result> {
  const stageAgain = await leaveOutSecrets(folder, run);
  try {
    return await work();
  } finally {
    await stageAgain().catch((error) => console.warn('[git] secrets not staged again:', error));
  }
}

const WAY_ON = 'To commit such a file yourself, use git add -f.';

/** What was left out since the last time, and what to do about it; nothing where nothing was. */
export function tellOfSecrets(folder: string, wayOn = WAY_ON): string {
  const key = canonicalPathKey(topLevelOf(folder));
  const paths = untold.get(key) ?? [];
  untold.delete(key);
  return describe(paths, wayOn);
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

function describe(paths: readonly string[], wayOn = WAY_ON): string {
  if (paths.length === 0) return '';
  const [first, second, ...others] = paths.map((path) => `“${path}”`);
  const more = others.length > 0 ? ` and ${others.length} more` : '';
  const names = second ? `${first}${more ? ',' : ' and'} ${second}${more}` : first;
  return `${names} ${second ? 'were' : 'was'} left out, as secrets may be in ${second ? 'them' : 'it'}. ${wayOn}`;
}
