import { realpath } from 'node:fs/promises';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { isSameRepositoryName } from '../../../../../base/common/repository-name';
import {
  describeFilesNewlyExcludedFromCommits,
  GIT_HOOK_TIMEOUT_MS,
  isChatWorktree,
  resolvedGitPath,
  returnOnGitError,
  runGit,
  withProjectGitLock,
} from '../../../../../base/node/git';
import { readGitHubOrigin } from '../../../../../base/node/github-repository-name';
import type { UserFilesDecision, UserFilesToConfirm } from '../../contract/git-actions';
import type { FolderQuestion } from '../../contract/github';
import type { GitPublishState } from '../../contract/publish-state';
import { githubCommitIdentity } from '../custody/github/commit-identity';
import type { GitHubCommands } from '../custody/github/github-commands';
import { addGhCredentialHelper } from '../custody/github/token-environment';
import { createGitCommit, type GitCommitResult } from '../publishing/commit';
import { adaptToCommitMessageStyle } from '../publishing/commit-message-style';
import { commitWithDraft } from '../publishing/commit-with-draft';
import { assertCommittableAndReadState, type CommitErrors } from '../publishing/committable-state';
import {
  type GithubPublishState,
  resolveGithubPublishState,
  TRUNKS,
} from '../publishing/github-publish-state';
import { getAndClearGitHookChangesMessage } from '../publishing/hook-changes';
import { getNestedRepositoryErrorMessage } from '../publishing/nested-repositories';
import { readCheckoutStateForCommit } from '../publishing/publish-state';
import { type GitPushTarget, pushGitBranch } from '../publishing/push';
import { createRefusedPushErrorHandler } from '../publishing/replaced-commit';
import { describeUnavailableSubmodules } from '../publishing/unavailable-submodules';
import {
  areChangesLeftOut,
  createQuestionAboutUncommittedFiles,
} from '../workspace/actions/uncommitted-files-question';
import {
  applyUserFilesDecisionOrAsk,
  checkConsentToPushUserCommits,
  createCommitConsentFailure,
  findUserCommitsNeedingPushConsent,
  rememberPushApproval,
} from '../workspace/own-work/user-consent';
import type { GitHubRepositoryTarget } from './created-repository-record';
import { ensureGithubRepository } from './ensure-github-repository';
import { mergeNewCommitsFromGitHub } from './merge-newer-commits';

interface GitHubSyncOptions {
  commands: GitHubCommands;
  gitPath?: string;
  knownRepository: string | null;
  repositoryName: string;
  /** Throws if the sync should stop, for example because the project or the account has changed. */
  assertCurrent: () => void;
  /** Drafts a commit message. Fails if no model is available. */
  draftMessage: (root: string, branch: string) => Promise<string>;
  /** Whether to merge newer commits from GitHub into the branch before the push. */
  mergeNewer?: boolean;
  ownFiles?: UserFilesDecision;
  includesUncommittedFiles?: boolean;
  sendsOwnCommits?: boolean;
  /** Tells the cloud service which repository was created for the project. */
  registerRepository?: (repository: GitHubRepositoryTarget) => Promise<void>;
}

interface SyncedRepository {
  repositoryFullName: string;
  branch: string;
  commit: string;
  createdCommit: boolean;
  /**
   * Submodules with uncommitted changes. This commit doesn't contain them, because they have to be committed inside the
   * submodule.
   */
  leftBehind: string[];
  notice?: string;
}

export class GitHubSyncError extends Error {
  override readonly name = 'GitHubSyncError';

  constructor(
    readonly code: string,
    message: string,
    readonly retryable?: true,
  ) {
    super(message);
  }
}

export class UnmergedCommitsError extends GitHubSyncError {
  constructor(readonly branch: string) {
    super(
      'GITHUB_MERGE_REFUSED',
      'Newer commits on GitHub conflict with yours. Your files and commits are unchanged.',
    );
  }
}

/** The error if the user first has to decide whether to commit their own files and push their own commits. */
export class MissingConsentError extends GitHubSyncError {
  constructor(readonly question: UserFilesToConfirm & FolderQuestion) {
    super('OWN_FILES', createCommitConsentFailure(question).error);
  }
}

/** The error if the user first has to decide whether to include files that an earlier commit has left out. */
export class UncommittedFilesError extends GitHubSyncError {
  constructor(
    message: string,
    readonly uncommittedFiles: string[],
  ) {
    super('UNCOMMITTED_FILES', message);
  }
}

const GITHUB_REQUEST_TIMEOUT_MS = 10_000;

/**
 * Returns the environment for creating commits, and a function that finds the author on GitHub in case git has no name
 * and email.
 */
export async function getIdentityForNewCommits(
  root: string,
  { commands }: Pick<GitHubSyncOptions, 'commands'>,
) {
  const getEnvironment = (purpose: 'identity' | 'setup') =>
    commands.githubCommandEnvironment([], { folder: root, purpose });
  return {
    env: await getEnvironment('identity'),
    resolveIdentity: async () => {
      const env = await getEnvironment('setup');
      return githubCommitIdentity(root, env, AbortSignal.timeout(GITHUB_REQUEST_TIMEOUT_MS));
    },
  };
}

/** Always true, because everything that is committed here gets pushed to GitHub. */
const isSent = async () => true;

/** Throws if the user hasn't agreed to push their own commits. */
async function assertUserCommitsMayBeSent(
  root: string,
  { sendsOwnCommits }: GitHubSyncOptions,
): Promise<void> {
  const refusal = await checkConsentToPushUserCommits(root, {
    isSent,
    hasUserApprovedPush: sendsOwnCommits,
  });
  if (refusal) throw new GitHubSyncError(refusal.code ?? '', refusal.error);
}

/**
 * Throws unless the user has agreed to push all changed files of the project folder, and the commits that the user has
 * made. The error contains the question to ask the user.
 */
async function assertFolderWasConfirmed(root: string, options: GitHubSyncOptions): Promise<void> {
  const { gitPath, ownFiles: confirmation, sendsOwnCommits } = options;
  // This call also makes git ignore nested worktrees of this repository.
  const nestedRepositoryError = await getNestedRepositoryErrorMessage(root, { gitPath });
  if (nestedRepositoryError) throw new GitHubSyncError('COMMIT_REFUSED', nestedRepositoryError);

  const { changedFiles } = await readCheckoutStateForCommit(root, {
    gitPath,
    withoutSubmoduleFiles: true,
  });
  const confirmedFiles = new Set(confirmation?.names);
  const areFilesConfirmed = changedFiles.every((name) => confirmedFiles.has(name));
  const { branch, commits, wasAsked } = await findUserCommitsNeedingPushConsent(root, isSent);
  // The user's consent to a push only counts for commits that were listed when Vostrel asked for it.
  const areCommitsConfirmed = commits.length === 0 || (sendsOwnCommits && wasAsked);
  if (areFilesConfirmed && areCommitsConfirmed) return;

  const subjects = commits.map(({ subject }) => subject);
  throw new MissingConsentError({
    ownFiles: changedFiles,
    isProjectFolder: true,
    ...(subjects.length > 0 && { ownCommits: { branch, subjects } }),
  });
}

/**
 * Checks that the user has agreed to push their own files and commits. Otherwise, throws an error with the question for
 * the user. Returns a note about files that the user has excluded.
 */
async function assertUsersWorkMayBeSent(
  root: string,
  { hasChanges }: GitPublishState,
  keepsChangesUncommitted: boolean,
  options: GitHubSyncOptions,
): Promise<string> {
  if (!hasChanges) {
    await assertUserCommitsMayBeSent(root, options);
    return '';
  }
  // In a chat's worktree, only some of the changes belong to the user. Only these changes need the user's consent
  // before they are pushed to GitHub.
  if (isChatWorktree(root)) {
    if (!keepsChangesUncommitted && options.includesUncommittedFiles === undefined) {
      const question = await createQuestionAboutUncommittedFiles(root, isSent);
      if (question) throw new UncommittedFilesError(question.error, question.uncommittedFiles);
    }
    await assertUserCommitsMayBeSent(root, options);
    if (keepsChangesUncommitted) return '';
    const { question, note } = await applyUserFilesDecisionOrAsk(root, options.ownFiles, {
      isSent,
    });
    if (question) throw new MissingConsentError({ ...question, isProjectFolder: false });
    return note ?? '';
  }
  await assertFolderWasConfirmed(root, options);
  await assertUserCommitsMayBeSent(root, options);
  return '';
}

/** Commits all changes, and returns whether there were any. */
async function commitChanges(
  root: string,
  state: GitPublishState,
  options: GitHubSyncOptions,
): Promise<boolean> {
  const { gitPath = resolvedGitPath, draftMessage } = options;
  const readState = () =>
    readCheckoutStateForCommit(root, { gitPath, withoutSubmoduleFiles: true });
  const hasChanges = state.hasChanges && (await readState()).hasChanges;
  if (!hasChanges && state.hasHead) return false;

  const committer = await getIdentityForNewCommits(root, options);
  const commit = (message: string) =>
    createGitCommit(root, message, { ...committer, gitPath, allowEmpty: !hasChanges });
  // Falls back to a standard commit message if no model is available.
  const draft = () =>
    draftMessage(root, state.branch).catch(() =>
      adaptToCommitMessageStyle(root, 'Back up latest changes'),
    );
  let result: GitCommitResult;
  try {
    result = state.hasHead
      ? await commitWithDraft(root, state, draft, commit)
      : await commit('Initial backup');
  } catch (error) {
    // Rethrows an error that has a code, because such an error already has a message for the user.
    if (error instanceof Error && 'code' in error) throw error;
    result = { success: false, error: getErrorMessage(error) };
  }
  if (result.success) return true;

  // The commit may have failed only because someone else has already committed the changes.
  const currentState = await readState();
  if (currentState.hasHead && !currentState.hasChanges) return false;
  throw new GitHubSyncError('COMMIT_REFUSED', result.error);
}

const REFUSALS: CommitErrors = {
  notRoot: () =>
    new GitHubSyncError(
      'PROJECT_NOT_REPOSITORY_ROOT',
      'Open the repository root before backing it up so files outside this project are not committed.',
    ),
  operationInProgress: () =>
    new GitHubSyncError(
      'GIT_OPERATION_IN_PROGRESS',
      'Finish or abort the Git operation in progress before backing up this project.',
    ),
  detached: () =>
    new GitHubSyncError(
      'DETACHED_HEAD',
      'Check out a local branch before backing up this project.',
    ),
};

/**
 * If the repository is empty, pushes the project's main branch before a chat's branch, because GitHub makes the first
 * branch the default one.
 */
async function pushMainBranchFirst(
  root: string,
  { localBranch, remoteUrl }: GithubPublishState,
  env: NodeJS.ProcessEnv,
  gitPath?: string,
): Promise<void> {
  if (TRUNKS.includes(localBranch)) return;
  const runOptions = { env, gitPath, timeoutMs: GIT_HOOK_TIMEOUT_MS };
  const git = (...args: string[]) => runGit(args, root, runOptions);
  for (const mainBranch of TRUNKS) {
    const ref = `refs/heads/${mainBranch}`;
    const readCommit = git('rev-parse', '--verify', '--quiet', ref);
    const commit = await readCommit.catch(returnOnGitError(''));
    if (!commit) continue;
    const remoteBranches = await git('ls-remote', '--heads', remoteUrl);
    const isEmpty = !remoteBranches;
    if (isEmpty) await git('push', '--no-follow-tags', '--', remoteUrl, `${ref}:${ref}`);
    return;
  }
}

/** Returns the environment variables with which git can push to a repository on GitHub. */
export async function getGitHubPushEnvironment(
  root: string,
  url: string,
  { commands, repositoryId }: Pick<GitHubSyncOptions, 'commands'> & { repositoryId?: string },
): Promise<NodeJS.ProcessEnv> {
  const request = { folder: root, purpose: 'write' as const, repositoryId };
  return addGhCredentialHelper(await commands.githubCommandEnvironment([url], request));
}

/** Pushes exactly this commit to its branch on GitHub. */
export async function pushToGitHub(
  root: string,
  state: GithubPublishState & Pick<GitPushTarget, 'replaceableRemoteCommit'>,
  {
    commands,
    gitPath,
    repositoryId,
    hasTrunk,
    isRemoteCommitCheckedByCaller,
  }: Pick<GitHubSyncOptions, 'commands' | 'gitPath'> & {
    repositoryId?: string;
    /** Whether the repository on GitHub already has the project's main branch. */
    hasTrunk?: boolean;
    isRemoteCommitCheckedByCaller?: boolean;
  },
): Promise<void> {
  const {
    remoteUrl: url,
    remoteName: remote,
    branch,
    expectedSha: sha,
    localBranch,
    replaceableRemoteCommit,
  } = state;
  const env = await getGitHubPushEnvironment(root, url, { commands, repositoryId });
  if (!hasTrunk) await pushMainBranchFirst(root, state, env, gitPath);
  const target = { url, remote, branch, sha, localBranch, replaceableRemoteCommit };
  const result = await pushGitBranch(root, {
    env,
    gitPath,
    target,
    isRemoteCommitCheckedByCaller,
  }).catch(createRefusedPushErrorHandler(root, localBranch, { remote, env }));
  if (!result.success) throw new Error(result.error || 'Could not push the project to GitHub.');
}

async function sync(root: string, options: GitHubSyncOptions): Promise<SyncedRepository> {
  const { assertCurrent, commands, gitPath, knownRepository, registerRepository } = options;
  assertCurrent();
  const state = await assertCommittableAndReadState(root, REFUSALS, gitPath);
  const keepsChangesUncommitted =
    isChatWorktree(root) &&
    (await areChangesLeftOut(root, state, options.includesUncommittedFiles));
  const excludedFilesNote = await assertUsersWorkMayBeSent(
    root,
    state,
    keepsChangesUncommitted,
    options,
  );
  const createdCommit = !keepsChangesUncommitted && (await commitChanges(root, state, options));
  // Remembers that the user has agreed to push this commit, so that the user isn't asked again if the push fails.
  if (createdCommit) rememberPushApproval(await runGit(['rev-parse', 'HEAD'], root, { gitPath }));
  assertCurrent();
  const repository = await ensureGithubRepository(root, {
    assertCurrent,
    commands,
    gitPath,
    knownRepository,
    repositoryName: options.repositoryName,
    signal: AbortSignal.timeout(GITHUB_REQUEST_TIMEOUT_MS),
  });
  const { repository: origin } = await readGitHubOrigin(root, { gitPath });
  const expectedRepository = knownRepository ?? repository?.fullName;
  const isExpected =
    origin && (!expectedRepository || isSameRepositoryName(expectedRepository, origin));
  if (!isExpected) {
    throw new GitHubSyncError(
      'GITHUB_SOURCE_CHANGED',
      'The workspace remote does not match this project’s GitHub repository.',
    );
  }
  // If the user has chosen to leave the changes uncommitted, there is no need to report them.
  const { changedFiles: leftBehind } = keepsChangesUncommitted
    ? { changedFiles: [] }
    : await readCheckoutStateForCommit(root, { gitPath });
  const resolveTarget = () =>
    resolveGithubPublishState(root, {
      gitPath,
      allowUnpushed: true,
      allowsUncommittedChanges: keepsChangesUncommitted,
      withoutSubmoduleFiles: true,
      preferredRemote: 'origin',
    });
  let target = await resolveTarget();
  if (options.mergeNewer) {
    const network = await getGitHubPushEnvironment(root, target.remoteUrl, {
      commands,
      repositoryId: repository?.id,
    });
    const committer = await getIdentityForNewCommits(root, options);
    const isMerged = await mergeNewCommitsFromGitHub(root, target, { network, committer, gitPath });
    if (!isMerged) throw new UnmergedCommitsError(`${target.remoteName}/${target.branch}`);
    assertCurrent();
    target = await resolveTarget();
  }
  const { repositoryFullName, branch, expectedSha: commit } = target;
  assertCurrent();
  await registerRepository?.({ fullName: repositoryFullName, id: repository?.id });
  assertCurrent();
  await pushToGitHub(root, target, { commands, gitPath, repositoryId: repository?.id });
  assertCurrent();
  const commitNotices = [
    describeFilesNewlyExcludedFromCommits(root),
    getAndClearGitHookChangesMessage(root),
  ];
  const submoduleWarning = await describeUnavailableSubmodules(root);
  const notice = [excludedFilesNote, ...commitNotices, submoduleWarning].filter(Boolean).join(' ');
  return {
    repositoryFullName,
    branch,
    commit,
    createdCommit,
    leftBehind,
    ...(notice && { notice }),
  };
}

/** Commits all changes of a workspace and pushes its branch to GitHub. Creates the repository if there is none. */
export async function syncGithubRepository(
  workspace: string,
  options: GitHubSyncOptions,
): Promise<SyncedRepository> {
  const root = await realpath(workspace);
  return withProjectGitLock(root, () => sync(root, options));
}
