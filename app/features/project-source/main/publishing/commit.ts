import { messageOf } from '../../../../../base/common/message-of';
import { hasText } from '../../../../../base/common/non-empty-text';
import {
  findMissingIdentityParts,
  GIT_HOOK_TIMEOUT_MS,
  GIT_LIST_MAX_OUTPUT_BYTES,
  GIT_MUTATION_COMMAND_TIMEOUT_MS,
  type GitRunOptions,
  leaveOutSecrets,
  listWithGit,
  mayHoldSecrets,
  runGit,
  topLevelOf,
} from '../../../../../base/node/git';
import { refuse } from '../../../../shared/ipc-failure';
import { describeCommitRefusal } from './commit-refusal';
import { assertExactCommitScope } from './commit-scope';
import { findInnerRepository } from './inner-repository';
import { removeLegacyHooks } from './legacy-hooks';
import { readGitPublishState } from './publish-state';

export interface GitIdentity {
  name: string;
  email: string;
}

/** Finishes the first commit of a project that was made from a starter; null where none is due. */
export type EnsureStarterBaseline = (checkout: string) => Promise<string | null>;

export interface GitCommitOptions extends GitRunOptions {
  /** All that may be in the commit. */
  changedFiles?: readonly string[];
  /** The index as it is. */
  stagedOnly?: boolean;
  allowEmpty?: boolean;
  /** Hears which tree is about to be committed; it can still refuse. */
  beforeCommit?: (tree: string) => void | Promise<void>;
  /** Asked when git does not know its user; null when nobody else does. */
  resolveIdentity?: (checkout: string) => Promise<GitIdentity | null>;
  ensureStarterBaseline?: EnsureStarterBaseline;
}

export type GitCommitResult = { success: true; commit: string } | { success: false; error: string };

// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what must not be there.
const FORBIDDEN_IN_IDENTITY = /[<>\x00-\x1f\x7f]/;

/** The settings that a commit needs because git lacks them; null when nobody knows them. */
export async function findMissingIdentity(
  checkout: string,
  { resolveIdentity, ...run }: Pick<GitCommitOptions, 'resolveIdentity' | keyof GitRunOptions>,
): Promise<string[] | null> {
  const missing = await findMissingIdentityParts(checkout, run);
  if (missing.length === 0) return [];
  const found = (await resolveIdentity?.(checkout)) ?? null;
  if (!found) return null;
  if (![found.name, found.email].every((v) => hasText(v) && !FORBIDDEN_IN_IDENTITY.test(v))) {
    throw new Error('Could not resolve a valid commit identity. Retry Publish.');
  }
  return missing.flatMap((part) => ['-c', `user.${part}=${found[part]}`]);
}

const NO_IDENTITY =
  'Git needs your name and email before it can create a commit. Configure Git, then try again.';
const NOTHING_STAGED = 'No staged changes to commit.';
const CONFLICTS = 'File conflicts must be resolved before continuing.';

/** A clean-up may change tens of thousands of files. */
const LONG_LISTS = {
  timeoutMs: GIT_MUTATION_COMMAND_TIMEOUT_MS,
  maxOutputBytes: GIT_LIST_MAX_OUTPUT_BYTES,
};

const HOOK_MESSAGE = 'Apply what a hook of the project has changed';

const hasConflicts = async (git: (...args: string[]) => Promise<string>) =>
  Boolean(await git('diff', '--name-only', '--diff-filter=U'));

/** Why git would refuse a commit of these changes, as far as that can be known before; null for nothing. */
export async function findCommitObstacle(
  checkout: string,
  { stagedOnly, resolveIdentity, ...run }: GitCommitOptions = {},
): Promise<string | null> {
  const patient = { ...run, ...LONG_LISTS };
  const git = (...args: string[]) => runGit(args, checkout, patient);
  if (!(await findMissingIdentity(checkout, { ...run, resolveIdentity }))) return NO_IDENTITY;
  if (await hasConflicts(git)) return CONFLICTS;
  const inner = await findInnerRepository(topLevelOf(checkout), patient, stagedOnly);
  if (inner) return inner;
  if (stagedOnly) return (await git('diff', '--cached', '--name-only')) ? null : NOTHING_STAGED;
  const status = ['status', '--porcelain', '--ignore-submodules=dirty'];
  return (await git('--no-optional-locks', ...status))
    ? null
    : 'Only files in submodules have changed. Commit them there first.';
}

/** Outside a sparse checkout git adds files only when it is told to. */
export const sparseOption = async (
  checkout: string,
  run: GitRunOptions = {},
): Promise<string[]> => {
  const setting = ['config', '--bool', 'core.sparseCheckout'];
  const isSparse = await runGit(setting, checkout, run).catch(() => '');
  return isSparse === 'true' ? ['--sparse'] : [];
};

/** When nothing comes of the commit, the user's own choice of what is staged stands again. */
async function restoringStaged<Result>(
  checkout: string,
  { env, gitPath }: GitRunOptions,
  commit: () => Promise<Result>,
): Promise<Result> {
  // Whoever cancels the commit doesn't cancel this.
  const timeoutMs = GIT_MUTATION_COMMAND_TIMEOUT_MS;
  const git = (...args: string[]) => runGit(args, checkout, { env, gitPath, timeoutMs });
  const readHead = () => git('rev-parse', '--revs-only', 'HEAD');
  const [head, tree] = [await readHead(), await git('write-tree')];
  const restore = async () => {
    // What fails after the commit, such as a slow hook, has left it there.
    if ((await readHead()) === head) await git('read-tree', '-m', tree);
  };
  try {
    return await commit();
  } catch (error) {
    await restore().catch((reason) => console.warn('[git] staged changes not restored', reason));
    throw error;
  }
}

/** Commits what has changed. The caller holds the checkout's lock. */
export async function commitWorkspaceChanges(
  project: string,
  message: string,
  {
    changedFiles: scope,
    stagedOnly,
    allowEmpty,
    beforeCommit,
    resolveIdentity,
    ...run
  }: GitCommitOptions = {},
): Promise<GitCommitResult> {
  const checkout = topLevelOf(project);
  const git = (...args: string[]) => runGit(args, checkout, run);
  const readHead = () => git('rev-parse', '--revs-only', 'HEAD');
  const listPaths = (...args: string[]) =>
    listWithGit([...args, '-z'], checkout, { ...run, ...LONG_LISTS });
  const listStaged = () => listPaths('diff', '--cached', '--no-renames', '--name-only');

  const identity = await findMissingIdentity(checkout, { ...run, resolveIdentity });
  if (!identity) return refuse(NO_IDENTITY);
  const text = message.trim();
  if (!text) return refuse('Commit message is required. Draft one first or enter it manually.');
  if (await hasConflicts((...args) => runGit(args, checkout, { ...run, ...LONG_LISTS }))) {
    throw new Error(CONFLICTS);
  }
  const inner = await findInnerRepository(checkout, run, stagedOnly);
  if (inner) return refuse(inner);
  await removeLegacyHooks((args) => git(...args));

  let toStage: string[] = [];
  if (scope) {
    const staged = await listStaged();
    toStage = [
      ...(await listPaths('diff', '--no-renames', '--name-only')),
      ...(await listPaths('ls-files', '--others', '--exclude-standard')),
    ];
    assertExactCommitScope(scope, [...staged, ...toStage]);
  }
  const sparse = await sparseOption(checkout, run);
  // By way of the input: a command line holds only so many paths.
  const stagePaths = (paths: readonly string[]) => {
    const fromInput = ['--pathspec-from-file=-', '--pathspec-file-nul'];
    return runGit(['--literal-pathspecs', 'add', '-A', ...sparse, ...fromInput], checkout, {
      ...run,
      input: [...new Set(paths)].join('\0'),
    });
  };
  const stage = async () => {
    if (!scope) await git('add', '-A', ...sparse);
    else if (toStage.length > 0) await stagePaths(toStage);
  };
  const commitIndex = async (words: string) => {
    const head = await readHead();
    // Quiet: the list of a first commit's files can be longer than what may be read.
    const empty = allowEmpty ? ['--allow-empty'] : [];
    await runGit([...identity, 'commit', '--quiet', ...empty, '-m', words], checkout, {
      ...run,
      timeoutMs: run.timeoutMs ?? GIT_HOOK_TIMEOUT_MS,
    }).catch(async (error) => {
      // What fails after the commit, such as a slow hook, has left it there.
      throw (await readHead()) === head ? new Error(describeCommitRefusal(error)) : error;
    });
  };
  const commitStaged = async (): Promise<string[] | null> => {
    let staged = await listStaged();
    // They may have come while the message was drafted.
    if (staged.some(mayHoldSecrets)) {
      await leaveOutSecrets(checkout, run);
      staged = await listStaged();
    }
    if (staged.length === 0 && !allowEmpty) return null;
    if (scope) assertExactCommitScope(scope, staged);
    if (beforeCommit) await beforeCommit(await git('write-tree'));
    await commitIndex(text);
    return staged;
  };
  /** Some hooks format files and leave it to the user to stage them. */
  const commitHookChanges = async (committed: readonly string[]) => {
    const changed = await listPaths(
      'diff',
      '--no-renames',
      '--ignore-submodules=dirty',
      '--name-only',
    );
    const known = new Set(committed);
    const byHook = changed.filter((path) => known.has(path));
    if (byHook.length === 0) return;
    await stagePaths(byHook);
    // What the user wanted is done: this may wait for the next time.
    await commitIndex(HOOK_MESSAGE).catch((error) =>
      console.warn('[git] what a hook has changed is not committed:', messageOf(error)),
    );
  };
  const committed = stagedOnly
    ? await commitStaged()
    : await restoringStaged(checkout, run, async () => {
        await stage();
        return commitStaged();
      });
  if (!committed) return refuse(NOTHING_STAGED);
  if (!stagedOnly && !scope && !beforeCommit) await commitHookChanges(committed);
  return { success: true, commit: await readHead() };
}

/** The same, after the first commit of a new project. */
export async function createGitCommit(
  checkout: string,
  message: string,
  options: GitCommitOptions = {},
): Promise<GitCommitResult> {
  const baseline = options.changedFiles
    ? null
    : ((await options.ensureStarterBaseline?.(checkout)) ?? null);
  if (baseline && !(await readGitPublishState(checkout, options)).hasChanges) {
    return { success: true, commit: baseline };
  }
  return commitWorkspaceChanges(checkout, message, options);
}
