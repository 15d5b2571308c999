import { hasText } from '../../../../../base/common/non-empty-text';
import {
  commitWithoutNewEnvFiles,
  findMissingGitIdentityFields,
  type GitRunOptions,
  getCheckoutRoot,
  runGit,
} from '../../../../../base/node/git';
import { createIpcFailure } from '../../../../shared/ipc-failure';
import type { CollaboratorAccess } from './collaborator-access';
import { forgetFilesLeftUncommitted } from './files-left-uncommitted';
import { removeLegacyHooks } from './legacy-hooks';
import { getNestedRepositoryErrorMessage } from './nested-repositories';
import { readCheckoutStateForCommit } from './publish-state';
import { LONG_LISTS, WorkspaceCommit } from './workspace-commit';

export interface GitIdentity {
  name: string;
  email: string;
}

/**
 * Creates the pending first commit of a project created from a starter, and returns its ID, or null if none is pending.
 */
export type EnsureStarterBaseline = (checkout: string) => Promise<string | null>;

export interface GitCommitOptions extends GitRunOptions {
  /** Exactly the files that have changed. The commit fails if there are other changes. */
  changedFiles?: readonly string[];
  /** Whether to commit only the staged changes. */
  stagedOnly?: boolean;
  allowEmpty?: boolean;
  /** Called with the tree that is about to be committed. If it throws, nothing is committed. */
  beforeCommit?: (tree: string) => void | Promise<void>;
  /** Finds the author if git's settings don't name one. Returns null if there is none. */
  resolveIdentity?: (checkout: string) => Promise<GitIdentity | null>;
  ensureStarterBaseline?: EnsureStarterBaseline;
  /** Set if the commit is made by a collaborator instead of this computer's user. */
  guest?: CollaboratorAccess;
}

export type GitCommitResult = { success: true; commit: string } | { success: false; error: string };

// biome-ignore lint/suspicious/noControlCharactersInRegex: git allows no control characters in an author's name
const FORBIDDEN_IN_IDENTITY = /[<>\x00-\x1f\x7f]/;

/**
 * If git's settings lack the author's name or email, returns `-c` options with the missing settings. Returns null if
 * the author is unknown.
 */
export async function findAuthorOptionsForCommit(
  checkout: string,
  {
    resolveIdentity,
    ...gitOptions
  }: Pick<GitCommitOptions, 'resolveIdentity' | keyof GitRunOptions>,
): Promise<string[] | null> {
  const missingParts = await findMissingGitIdentityFields(checkout, gitOptions);
  if (missingParts.length === 0) return [];
  const identity = (await resolveIdentity?.(checkout)) ?? null;
  if (!identity) return null;
  const isValid = (part: string) => hasText(part) && !FORBIDDEN_IN_IDENTITY.test(part);
  if (!isValid(identity.name) || !isValid(identity.email)) {
    throw new Error('Could not resolve a valid commit identity. Retry Publish.');
  }
  return missingParts.flatMap((part) => ['-c', `user.${part}=${identity[part]}`]);
}

const NO_IDENTITY =
  'Git needs your name and email before it can create a commit. Configure Git, then try again.';
export const NOTHING_STAGED = 'No staged changes to commit.';
const CONFLICTS = 'File conflicts must be resolved before continuing.';

async function hasConflicts(checkout: string, options: GitRunOptions): Promise<boolean> {
  const list = ['diff', '--name-only', '--diff-filter=U'];
  return Boolean(await runGit(list, checkout, { ...options, ...LONG_LISTS }));
}

/** Throws if the checkout has unresolved merge conflicts. */
export async function assertNoFileConflicts(
  checkout: string,
  options: GitRunOptions = {},
): Promise<void> {
  if (await hasConflicts(checkout, options)) throw new Error(CONFLICTS);
}

/** Returns why git would refuse to commit these changes, or null if no reason is found in advance. */
export async function findCommitObstacle(
  checkout: string,
  { stagedOnly, resolveIdentity, ...gitOptions }: GitCommitOptions = {},
): Promise<string | null> {
  const runOptions = { ...gitOptions, ...LONG_LISTS };
  const identity = await findAuthorOptionsForCommit(checkout, { ...gitOptions, resolveIdentity });
  if (!identity) return NO_IDENTITY;
  if (await hasConflicts(checkout, gitOptions)) return CONFLICTS;
  const nestedRepositoryError = await getNestedRepositoryErrorMessage(
    getCheckoutRoot(checkout),
    runOptions,
    stagedOnly,
  );
  if (nestedRepositoryError) return nestedRepositoryError;
  const state = await readCheckoutStateForCommit(checkout, {
    ...gitOptions,
    withoutSubmoduleFiles: true,
  });
  if (stagedOnly) return state.hasStagedChanges ? null : NOTHING_STAGED;
  return state.hasChanges
    ? null
    : 'Only files in submodules have changed. Commit them in the submodules first.';
}

/** Commits the changes of a checkout. The caller must hold the checkout's lock. */
export async function commitWorkspaceChanges(
  project: string,
  message: string,
  options: GitCommitOptions = {},
): Promise<GitCommitResult> {
  const checkout = getCheckoutRoot(project);
  const git = (...args: string[]) => runGit(args, checkout, { ...options, ...LONG_LISTS });
  const identity = await findAuthorOptionsForCommit(checkout, options);
  if (!identity) return createIpcFailure(NO_IDENTITY);
  const text = message.trim();
  if (!text)
    return createIpcFailure('Commit message is required. Draft one first or enter it manually.');
  await assertNoFileConflicts(checkout, options);
  const nestedRepositoryError = await getNestedRepositoryErrorMessage(
    checkout,
    options,
    options.stagedOnly,
  );
  if (nestedRepositoryError) return createIpcFailure(nestedRepositoryError);
  await removeLegacyHooks(checkout, (args) => git(...args));
  const createCommit = () => new WorkspaceCommit(checkout, text, identity, options).make();
  const commit = await commitWithoutNewEnvFiles(checkout, createCommit, options);
  if (commit && !options.stagedOnly) await forgetFilesLeftUncommitted(checkout);
  return commit ? { success: true, commit } : createIpcFailure(NOTHING_STAGED);
}

/** Commits a project's changes. If the project is new, finishes its first commit before that. */
export async function createGitCommit(
  checkout: string,
  message: string,
  options: GitCommitOptions = {},
): Promise<GitCommitResult> {
  if (!options.changedFiles) {
    const firstCommit = await options.ensureStarterBaseline?.(checkout);
    if (firstCommit) {
      const { hasChanges } = await readCheckoutStateForCommit(checkout, options);
      if (!hasChanges) return { success: true, commit: firstCommit };
    }
  }
  return commitWorkspaceChanges(checkout, message, options);
}
