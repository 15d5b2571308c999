import { basename } from 'node:path';
import { canonicalPathKey } from '../canonical-path';
import { addLocalIgnoreRules } from './exclude-from-git';
import { returnOnGitError } from './git-failures';
import { getCheckoutRoot } from './git-folder';
import { createIgnoreRule, splitAtNul } from './parse-git-output';
import { saveStagedFilesToRestoreLater } from './restage-files';
import { type GitRunOptions, runGit, runGitAndSplitOutputAtNul } from './run-git';

const ENVIRONMENT_FILE = /(^|\/)\.env(?:\.(?!example$|sample$|template$)[^/]*)?$/i;

/**
 * Returns whether a file is an environment file that may contain secrets, judging by its name. Commits by Vostrel or by
 * agents never add such a file. The user decides whether to commit other files with secrets.
 */
export const isPrivateEnvFile = (path: string): boolean => ENVIRONMENT_FILE.test(path);

const secretsIn = async (root: string, run: GitRunOptions, ...list: string[]) =>
  (await runGitAndSplitOutputAtNul([...list, '-z'], root, run)).filter(isPrivateEnvFile);

/**
 * The commits whose changes an unfinished merge, cherry-pick, rebase or revert is applying. For a revert, this is the
 * parent of the reverted commit.
 */
const APPLIED_COMMITS = ['MERGE_HEAD', 'CHERRY_PICK_HEAD', 'REBASE_HEAD', 'REVERT_HEAD^'];

/**
 * Returns the staged files that can be left out of the next commit. Files from an unfinished merge, cherry-pick, rebase
 * or revert must stay in the commit. For example, a merge commit that leaves out a file of the merged branch would
 * delete this file.
 */
async function findStagedFilesToExclude(
  root: string,
  staged: readonly string[],
  run: GitRunOptions,
): Promise<string[]> {
  if (staged.length === 0) return [];
  const listIn = (commit: string) => secretsIn(root, run, 'ls-tree', '-r', '--name-only', commit);
  const appliedFiles = await Promise.all(
    APPLIED_COMMITS.map((commit) => listIn(commit).catch(returnOnGitError([]))),
  );
  const appliedPaths = new Set(appliedFiles.flat());
  return staged.filter((path) => !appliedPaths.has(path));
}

/** Lists all untracked files, and the new environment files that are staged. */
async function listNewFiles(root: string, run: GitRunOptions) {
  const [untracked, added] = await Promise.all([
    runGitAndSplitOutputAtNul(['ls-files', '--others', '--exclude-standard', '-z'], root, run),
    secretsIn(root, run, 'diff', '--cached', '--no-renames', '--diff-filter=A', '--name-only'),
  ]);
  return { untracked, staged: await findStagedFilesToExclude(root, added, run) };
}

const foldersOf = (path: string) =>
  [...path.matchAll(/\//g)].map(({ index }) => path.slice(0, index + 1));

/**
 * Lists the new environment files, which commits leave out. Also lists new folders that contain only such files,
 * because `git status` shows the folder instead of its files.
 */
export async function listNewEnvFiles(
  folder: string,
  gitOptions: GitRunOptions = {},
): Promise<ReadonlySet<string>> {
  const { untracked, staged } = await listNewFiles(getCheckoutRoot(folder), gitOptions);
  const untrackedEnvFiles = untracked.filter(isPrivateEnvFile);
  const containsOnlyEnvFiles = (parentFolder: string) =>
    untracked.every((path) => !path.startsWith(parentFolder) || isPrivateEnvFile(path));
  const parentFolders = new Set(untrackedEnvFiles.flatMap(foldersOf));
  const excludedFolders = [...parentFolders].filter(containsOnlyEnvFiles);
  return new Set([...staged, ...untrackedEnvFiles, ...excludedFolders]);
}

/**
 * The files that were left out of commits and that `describeFilesNewlyExcludedFromCommits` hasn't reported yet, by
 * checkout.
 */
const unreported = new Map<string, string[]>();

function addUnreported(root: string, secrets: readonly string[]): void {
  const key = canonicalPathKey(root);
  unreported.set(key, [...new Set([...(unreported.get(key) ?? []), ...secrets])]);
}

/** Matches the names of environment files in a command, but not `process.env` in code. */
const NAMED_FILE = /(?<![\w)\]?])\.env[\w.-]*/g;

/**
 * Makes git ignore all environment files that are named in a text, for example in an agent's command. This includes
 * files that don't exist yet.
 */
export async function makeGitIgnoreEnvFiles(
  checkoutFolder: string,
  commandNamingEnvFiles: string,
): Promise<void> {
  const names = [...commandNamingEnvFiles.matchAll(NAMED_FILE)].map(([name]) => name);
  const rules = [...new Set(names.filter(isPrivateEnvFile))];
  const added = await addLocalIgnoreRules(checkoutFolder, rules);
  if (added.length === 0) return;
  const root = getCheckoutRoot(checkoutFolder);
  const patterns = added.map((name) => `*${name}`);
  // Tracked files are committed even if an ignore rule matches them, so don't report them as left out.
  const trackedFiles = await runGitAndSplitOutputAtNul(['ls-files', '-z', '--', ...patterns], root);
  const trackedNames = new Set(trackedFiles.map((path) => basename(path)));
  const namesToReport = added.filter((name) => !trackedNames.has(name));
  addUnreported(root, namesToReport);
}

/**
 * Keeps new environment files out of the next commit and the list of changes. If some are staged, unstages them. Call
 * the returned function after the commit to stage them again.
 */
export async function excludeNewEnvFilesFromCommit(
  folder: string,
  gitOptions: GitRunOptions = {},
): Promise<() => Promise<void>> {
  const root = getCheckoutRoot(folder);
  const { untracked, staged } = await listNewFiles(root, gitOptions);
  const secrets = [...untracked.filter(isPrivateEnvFile), ...staged];
  if (secrets.length === 0) return async () => {};
  await addLocalIgnoreRules(root, secrets.map(createIgnoreRule), gitOptions);
  addUnreported(root, secrets);
  if (staged.length === 0) return async () => {};
  const stageAgain = await saveStagedFilesToRestoreLater(root, staged, gitOptions);
  const fromInput = ['--pathspec-from-file=-', '--pathspec-file-nul'];
  const unstage = ['--literal-pathspecs', 'rm', '--cached', '--force', '--quiet', ...fromInput];
  await runGit(unstage, root, { ...gitOptions, input: staged.join('\0') });
  return stageAgain;
}

/**
 * Runs `commit` so that the created commit contains no new environment files. If some are staged, unstages them before,
 * and stages them again afterwards.
 */
export async function commitWithoutNewEnvFiles<Result>(
  folder: string,
  commit: () => Promise<Result>,
  gitOptions: GitRunOptions = {},
): Promise<Result> {
  const stageAgain = await excludeNewEnvFilesFromCommit(folder, gitOptions);
  try {
    return await commit();
  } finally {
    await stageAgain().catch((error) =>
      console.warn('[git] Could not stage the excluded files again:', error),
    );
  }
}

const HOW_TO_COMMIT = 'To commit such a file yourself, use git add -f.';

/**
 * Returns a message about the files that were left out of commits since the last call, and how to commit them. Returns
 * an empty string if there are none.
 */
export function describeFilesNewlyExcludedFromCommits(
  folder: string,
  advice = HOW_TO_COMMIT,
): string {
  const key = canonicalPathKey(getCheckoutRoot(folder));
  const paths = unreported.get(key) ?? [];
  unreported.delete(key);
  return describeLeftOut(paths, advice);
}

/**
 * Returns a message that explains to a user why there is nothing to commit. It names the environment files that are
 * left out of commits because of ignore rules that Vostrel has added.
 */
export async function describeFilesExcludedFromCommits(folder: string): Promise<string> {
  const root = getCheckoutRoot(folder);
  const ignored = ['ls-files', '--others', '--ignored', '--exclude-standard', '--directory'];
  const secrets = await secretsIn(root, {}, ...ignored);
  if (secrets.length === 0) return '';
  const gitArguments = ['check-ignore', '--verbose', '-z', '--stdin'];
  // `git check-ignore --verbose` prints four fields for each path: the file with the rule, the line number, the rule
  // and the path.
  const fields = splitAtNul(
    await runGit(gitArguments, root, { input: secrets.join('\0'), preserveOutput: true }),
  );
  // Returns whether a path is ignored because of a rule that Vostrel added to `info/exclude`.
  const isExcludedByVostrel = (pathIndex: number) =>
    fields[pathIndex - 3]?.endsWith('info/exclude');
  return describeLeftOut(
    fields.filter((_, index) => index % 4 === 3 && isExcludedByVostrel(index)),
  );
}

function describeLeftOut(paths: readonly string[], advice = HOW_TO_COMMIT): string {
  if (paths.length === 0) return '';
  const [first, second, ...otherPaths] = paths.map((path) => `“${path}”`);
  const more = otherPaths.length > 0 ? ` and ${otherPaths.length} more` : '';
  const names = second ? `${first}${more ? ',' : ' and'} ${second}${more}` : first;
  return `${names} ${second ? 'were' : 'was'} left out because ${second ? 'they' : 'it'} may contain secrets. ${advice}`;
}
