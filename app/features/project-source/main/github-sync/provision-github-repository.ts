/*
 * Creates a GitHub repository for a project and, if permitted, pushes the checked-out branch to
 * it. Under the project's git lock, facts about the folder decide a route, and only the `github`
 * route without an existing repository goes further. The account check, `git init`, creation and
 * push then follow in this order, so that a refusal comes before the next lasting change. Because
 * the project or account can change during an await, `isCurrent` is asked again along the way.
 * Failures come back as result objects, not as exceptions.
 */
import { realpath } from 'node:fs/promises';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { isSameRepositoryName } from '../../../../../base/common/repository-name';
import {
  initializeGitRepository,
  resolvedGitPath,
  returnOnGitError,
  runGit,
  withProjectGitLock,
} from '../../../../../base/node/git';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';
import type { GitHubProvisionResult } from '../../contract/github';
import type { GitHubAccess } from '../checkouts/github-connection';
import { type CustodyProbeFacts, gatherCustodyProbe } from '../custody/custody-probe';
import { decideCustodyRoute } from '../custody/custody-route';
import { resolveGithubPublishState } from '../publishing/github-publish-state';
import type { GitHubRepositoryTarget } from './created-repository-record';
import { ensureGithubRepository } from './ensure-github-repository';
import { GithubRepositoryCreationError } from './github-repository-api';
import { pushToGitHub } from './sync-github-repository';

interface ProvisioningRequest {
  projectPath: string;
  /**
   * Necessary but not sufficient for a push, because the probe must also report the folder as
   * `pushEligible`.
   */
  allowPush: boolean;
  repositoryName: string;
  /** The GitHub account that the user has confirmed. */
  expectedAccount: string;
  /** Returns false after the project or the account has changed. */
  isCurrent: () => boolean;
}

interface ProvisioningOptions extends CustodyProbeFacts {
  github: Pick<GitHubAccess, 'commands'>;
}

const CHANGED = 'Project access changed, so no GitHub repository was created.';
const OTHER_ACCOUNT =
  'Could not verify that the GitHub CLI is still signed in to the account you were shown, so no repository was created. Try again.';
const NOT_CREATED = 'Could not create the GitHub repository.';
const NOT_PUSHED = 'The repository was created, but pushing failed. Your next publish will retry.';

/** Errors of `gh` with their messages for the user. The first match counts. */
const REFUSALS: [pattern: RegExp, sentence: string][] = [
  [
    /required scopes|missing required scope/i,
    'Your GitHub CLI sign-in is missing the "repo" scope. Run: gh auth refresh -s repo',
  ],
  [
    /could not resolve host|network/i,
    'GitHub could not be reached. Check your connection and try again.',
  ],
];

/**
 * Searches the error's cause, not its own message, for known `gh` output. For example, a cause
 * containing "missing required scope" yields the sentence about `gh auth refresh`. Without a
 * match, the creation error's own message is used. Errors of other classes get the general
 * sentence, so that their raw text isn't shown to the user.
 */
function describeCreationFailure(error: unknown): string {
  if (!(error instanceof GithubRepositoryCreationError)) return NOT_CREATED;
  const output = error.cause === undefined ? '' : getErrorMessage(error.cause);
  const refusal = REFUSALS.find(([pattern]) => pattern.test(output));
  return refusal?.[1] ?? error.message;
}

/** Pushes the branch that is checked out. Returns the error message if that fails, otherwise null. */
async function pushInitialBranch(
  folder: string,
  { fullName, id }: GitHubRepositoryTarget,
  isCurrent: () => boolean,
  { commands }: Pick<GitHubAccess, 'commands'>,
): Promise<string | null> {
  // Git pushes to all push URLs of a remote, so one matching URL among several isn't enough.
  const readUrls = runGit(['remote', 'get-url', '--push', '--all', 'origin'], folder);
  // The push URLs. An empty string means that git found none, for example because there is no origin. Null means that
  // git was stopped before it could answer.
  const pushUrls = await readUrls.catch(returnOnGitError('')).catch(() => null);
  if (pushUrls === null) return NOT_PUSHED;
  const leadsToRepository = (url: string) =>
    isSameRepositoryName(parseGitHubRepositoryFullName(url) ?? '', fullName);
  // Splitting an empty string gives one empty entry, so the comparison also runs if git found no
  // URL, instead of `every` passing on an empty list.
  if (!pushUrls.split('\n').every(leadsToRepository)) {
    return "The repository was created, but your commits were not pushed because this folder's Git settings send pushes somewhere else.";
  }
  // Asked again because reading the URLs took time, and a push can't be taken back.
  if (!isCurrent()) {
    return 'The repository was created, but project access changed before your commits were pushed.';
  }
  try {
    const state = await resolveGithubPublishState(folder, {
      allowUnpushed: true,
      allowsUncommittedChanges: true,
      preferredRemote: 'origin',
    });
    // `hasTrunk` is left out, so a main branch is pushed first if another branch is checked out
    // and the repository is still empty.
    await pushToGitHub(folder, state, { commands, repositoryId: id });
    return null;
  } catch (error) {
    console.error('The first push to GitHub failed:', getErrorMessage(error));
    return NOT_PUSHED;
  }
}

/**
 * Expects the caller to hold the git lock. `provisioned` tells whether this call created the
 * repository, so it stays true if only the push fails.
 */
async function provision(
  folder: string,
  { allowPush, repositoryName, expectedAccount, isCurrent }: ProvisioningRequest,
  options: ProvisioningOptions,
): Promise<GitHubProvisionResult> {
  const { commands } = options.github;
  const probe = await gatherCustodyProbe(folder, options);
  const route = decideCustodyRoute(probe);
  const refuse = (error: string) => ({ provisioned: false, route, error });
  // Another route isn't a failure, so the result has no error.
  if (route !== 'github') return { provisioned: false, route };
  const { existingGitHubRepo } = probe;
  if (existingGitHubRepo) {
    const repositoryFullName = existingGitHubRepo;
    return { provisioned: false, route, alreadyPresent: true, repositoryFullName };
  }
  // Compared before anything is written. The expected account is also passed on to the creation
  // step.
  if (probe.ghAccount !== expectedAccount) return refuse(OTHER_ACCOUNT);
  if (!isCurrent()) return refuse(CHANGED);
  const initialization = await initializeGitRepository(folder);
  if (initialization.code !== 0) {
    return refuse('Could not initialize a Git repository for this project.');
  }

  let created: GitHubRepositoryTarget | null;
  try {
    created = await ensureGithubRepository(folder, {
      commands,
      repositoryName,
      expectedAccount,
      gitPath: resolvedGitPath,
      // Turns the boolean check into one that throws, which stops the creation midway. The catch
      // below makes a refusal of it.
      assertCurrent() {
        if (!isCurrent())
          throw new GithubRepositoryCreationError('PROJECT_ACCESS_CHANGED', CHANGED);
      },
    });
  } catch (error) {
    // The error can name a repository that was created before a later step failed. Its name is
    // then reported although `provisioned` is false. For other errors, the value is undefined and
    // the spread adds nothing.
    const { createdRepository } = error instanceof GithubRepositoryCreationError ? error : {};
    return {
      ...refuse(describeCreationFailure(error)),
      ...(createdRepository && { repositoryFullName: createdRepository.fullName }),
      pushed: false,
    };
  }
  if (!created) return refuse(NOT_CREATED);
  const result = { provisioned: true, route, repositoryFullName: created.fullName };
  if (!allowPush || !probe.pushEligible) return { ...result, pushed: false };
  const error = await pushInitialBranch(folder, created, isCurrent, options.github);
  return error ? { ...result, pushed: false, error } : { ...result, pushed: true };
}

/** Creates a private repository on GitHub for a project. Never throws, but returns an error message. */
export async function provisionGitHubRepository(
  request: ProvisioningRequest,
  options: ProvisioningOptions,
): Promise<GitHubProvisionResult> {
  try {
    // Resolves symbolic links first, so that different paths to the same folder use the same lock.
    const folder = await realpath(request.projectPath);
    return await withProjectGitLock(folder, () => provision(folder, request, options));
  } catch (error) {
    console.error(
      'Could not inspect the project before creating its GitHub repository:',
      getErrorMessage(error),
    );
    // The error may have come before a route was decided, so the result names a fixed one.
    return { provisioned: false, route: 'local', error: NOT_CREATED };
  }
}
