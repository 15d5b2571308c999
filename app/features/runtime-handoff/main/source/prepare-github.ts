/*
 * Readies a local checkout for a push to GitHub and returns the credential, workspace, commit
 * identity and warnings that go with it. The work runs under the project's git lock: it ensures
 * that a repository exists, checks that the folder is its root and that the origin fits the linked
 * repository, and then obtains a credential. An existing origin is tried first; without a
 * credential from there, connectRepository takes over. The staleness check runs at the start,
 * around the connection of a repository and just before the result is returned, because the data
 * may change during the slow steps between.
 */
import { realpath } from 'node:fs/promises';
import { getGitHubAddresses } from '../../../../../base/common/github-addresses';
import { isSameRepositoryName } from '../../../../../base/common/repository-name';
import { isSameFolder } from '../../../../../base/node/canonical-path';
import {
  ensureProjectGitRepository,
  runGit,
  withProjectGitLock,
} from '../../../../../base/node/git';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';
import { readGhToken } from '../../../project-source/main/checkouts/github-identity';
import { githubCommitIdentity } from '../../../project-source/main/custody/github/commit-identity';
import type { GitHubCommands } from '../../../project-source/main/custody/github/github-commands';
import { ensureGithubRepository } from '../../../project-source/main/github-sync/ensure-github-repository';
import { prepareAutomaticProjectFiles } from '../private-files/prepare-project-files';
import { assertRepository } from './checkout-checks';
import {
  getGitHubToken,
  isValidGitHubToken,
  readCommitIdentityFromEnvironment,
  readHandoffGitHubCredential,
  readOrigin,
} from './github-credential';
import {
  type CommitIdentity,
  createGitHubSourceHost,
  type HandoffGitHubCredential,
} from './source-host';
import { type HandoffWorkspace, openHandoffWorkspace } from './workspace';

export interface GitHubPreparation {
  credential: HandoffGitHubCredential;
  workspace: HandoffWorkspace;
  identity?: CommitIdentity;
  warnings: string[];
}

interface GitHubPreparationOptions {
  commands: GitHubCommands;
  /** The repository to which the project is linked. */
  knownRepository: string | null;
  /** Throws if any data on which the handoff is based has changed. */
  assertCurrent: () => Promise<void>;
  /** Throws if the account has changed. Needs no request to the cloud service. */
  assertAccount: () => void;
}

/**
 * Limits the lookup of the user's identity to 15 seconds, because the git lock is held while it
 * runs.
 */
const IDENTITY_TIMEOUT_MS = 15_000;

/**
 * The class is not exported, so code elsewhere can recognize this error only by its name.
 */
class GithubHandoffAuthenticationUnavailableError extends Error {
  override readonly name = 'GithubHandoffAuthenticationUnavailableError';
}

/** Connects a checkout without remotes to its repository on GitHub, which is created if necessary. */
async function connectRepository(
  checkout: string,
  { commands, knownRepository, assertCurrent, assertAccount }: GitHubPreparationOptions,
): Promise<HandoffGitHubCredential> {
  // Any output means that at least one remote exists. This also stops a checkout whose origin is
  // valid but yielded no credential, so a repository is never created beside an existing remote.
  if (await runGit(['remote'], checkout)) {
    throw new Error(
      'Choose a GitHub remote named origin before moving this chat. Existing remotes were preserved.',
    );
  }
  await assertCurrent();
  // Here the option named assertCurrent gets the account check, which needs no cloud request. The
  // full check runs before this call and again once a token was found.
  const target = await ensureGithubRepository(checkout, {
    commands,
    knownRepository,
    assertCurrent: assertAccount,
  });
  const origin = await readOrigin(checkout);
  const env = await commands.githubCommandEnvironment([origin], {
    folder: checkout,
    repositoryId: target?.id,
  });
  // The token from the command environment wins over the one from gh. If both are missing, the
  // empty string goes to the validity check below, which turns it into the sign-in error.
  const token = getGitHubToken(env) || (await readGhToken(checkout)) || '';
  if (!isValidGitHubToken(token)) {
    throw new GithubHandoffAuthenticationUnavailableError(
      'Connect GitHub or sign in with gh auth login before continuing in cloud.',
    );
  }
  await assertCurrent();
  // Reads the origin again, because it may have changed while the token was requested.
  const repository = parseGitHubRepositoryFullName(await readOrigin(checkout));
  // Without a known repository, any origin that parses as a GitHub name is accepted. Otherwise the
  // two names must match, or the token would be paired with a repository other than the linked
  // one.
  if (!repository || (knownRepository && !isSameRepositoryName(repository, knownRepository))) {
    throw new Error('GitHub repository changed during preparation.');
  }
  return { repository, token, ...readCommitIdentityFromEnvironment(env) };
}

/**
 * Returns undefined if git itself has both a name and an email address. If only one of them is
 * configured, GitHub is still asked.
 */
async function findIdentity(
  { ask, root }: HandoffWorkspace,
  { identity, token }: HandoffGitHubCredential,
): Promise<CommitIdentity | undefined> {
  if (identity) return identity;
  if ((await ask('config', 'user.name')) && (await ask('config', 'user.email'))) return undefined;
  const { host } = getGitHubAddresses(process.env);
  // The spread comes first, so that this credential's token replaces any token that the user's
  // environment already contains.
  const env = { ...process.env, GH_HOST: host, GH_TOKEN: token, GITHUB_TOKEN: token };
  return githubCommitIdentity(root, env, AbortSignal.timeout(IDENTITY_TIMEOUT_MS));
}

/** Prepares a checkout so that all its work, except private files, can be pushed to GitHub. */
export const prepareHandoffGitHub = (
  checkout: string,
  options: GitHubPreparationOptions,
): Promise<GitHubPreparation> =>
  withProjectGitLock(checkout, async () => {
    const { commands, knownRepository, assertCurrent } = options;
    await assertCurrent();
    await ensureProjectGitRepository(checkout);
    const topLevel = await runGit(['rev-parse', '--show-toplevel'], checkout);
    // In a subfolder, git reports the parent repository's root, so the comparison fails. The real
    // path is used because the reported path may contain symbolic links.
    if (!isSameFolder(await realpath(topLevel), checkout)) {
      throw new Error('Open the repository root before moving this chat.');
    }
    const origin = await readOrigin(checkout);
    const ofOrigin = parseGitHubRepositoryFullName(origin);
    // Counts as a different repository only if both names are known: with ada/shop as origin and
    // ada/blog as the linked one this is true, but with null as the linked one it is falsy.
    const isOther = knownRepository && ofOrigin && !isSameRepositoryName(ofOrigin, knownRepository);
    if (origin && (!ofOrigin || isOther)) {
      throw new Error(
        'The GitHub origin does not match this project. Reconnect the correct repository before moving.',
      );
    }
    const credential =
      (origin && (await readHandoffGitHubCredential(checkout, commands))) ||
      (await connectRepository(checkout, options));
    const workspace = openHandoffWorkspace(checkout, createGitHubSourceHost(credential));
    const warnings = await prepareAutomaticProjectFiles(workspace);
    await assertRepository(workspace);
    const identity = await findIdentity(workspace, credential);
    await assertCurrent();
    return { credential, workspace, identity, warnings };
  });
