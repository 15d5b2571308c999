import { hasText } from '../../../../../base/common/non-empty-text';
import {
  findMissingIdentityParts,
  type GitRunOptions,
  runGit,
  topLevelOf,
  withoutSecrets,
} from '../../../../../base/node/git';
import { createIpcFailure } from '../../../../shared/ipc-failure';
import type { GuestView } from './guest-view';
import { findInnerRepository } from './inner-repository';
import { removeLegacyHooks } from './legacy-hooks';
import { readStateForCommit } from './publish-state';
import { LONG_LISTS, WorkspaceCommit } from './workspace-commit';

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
  /** Set when somebody else commits than this computer's user. */
  guest?: GuestView;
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
export const NOTHING_STAGED = 'No staged changes to commit.';
const CONFLICTS = 'File conflicts must be resolved before continuing.';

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
  const state = await readStateForCommit(checkout, { ...run, withoutSubmoduleFiles: true });
  if (stagedOnly) return state.hasStagedChanges ? null : NOTHING_STAGED;
  return state.hasChanges
    ? null
    : 'Only files in submodules have changed. Commit them there first.';
}

/** Commits what has changed. The caller holds the checkout's lock. */
export async function commitWorkspaceChanges(
  project: string,
  message: string,
  options: GitCommitOptions = {},
): Promise<GitCommitResult> {
  const checkout = topLevelOf(project);
  const git = (...args: string[]) => runGit(args, checkout, { ...options, ...LONG_LISTS });
  const identity = await findMissingIdentity(checkout, options);
  if (!identity) return createIpcFailure(NO_IDENTITY);
  const text = message.trim();
  if (!text)
    return createIpcFailure('Commit message is required. Draft one first or enter it manually.');
  if (await hasConflicts(git)) throw new Error(CONFLICTS);
  const inner = await findInnerRepository(checkout, options, options.stagedOnly);
  if (inner) return createIpcFailure(inner);
  await removeLegacyHooks(checkout, (args) => git(...args));
  const make = () => new WorkspaceCommit(checkout, text, identity, options).make();
  const commit = await withoutSecrets(checkout, make, options);
  return commit ? { success: true, commit } : createIpcFailure(NOTHING_STAGED);
}

/** Commits a project's changes, after its first commit where it is new. */
export async function createGitCommit(
  checkout: string,
  message: string,
  options: GitCommitOptions = {},
): Promise<GitCommitResult> {
  const baseline = options.changedFiles
    ? null
    : ((await options.ensureStarterBaseline?.(checkout)) ?? null);
  if (baseline && !(await readStateForCommit(checkout, options)).hasChanges) {
    return { success: true, commit: baseline };
  }
  return commitWorkspaceChanges(checkout, message, options);
}
