import { realpath } from 'node:fs/promises';
import { messageOf } from '../../../../../base/common/message-of';
import { isSameRepositoryName } from '../../../../../base/common/repository-name';
import {
  GIT_HOOK_TIMEOUT_MS,
  getAndClearExcludedFilesMessage,
  isChatWorktree,
  resolvedGitPath,
  returnOnGitError,
  runGit,
  withProjectGitLock,
} from '../../../../../base/node/git';
import { readGitHubOrigin } from '../../../../../base/node/github-repository-name';
import { createIpcFailure } from '../../../../shared/ipc-failure';
import type { OwnFilesAnswer, OwnFilesQuestion } from '../../contract/git-actions';
import type { FolderQuestion } from '../../contract/github';
import type { GitPublishState } from '../../contract/publish-state';
import { githubCommitIdentity } from '../custody/github/commit-identity';
import type { GitHubCommands } from '../custody/github/github-commands';
import { withGhSignIn } from '../custody/github/token-environment';
import { createGitCommit } from '../publishing/commit';
import { type CommitRefusals, readyWorkspaceForCommit } from '../publishing/commit-workspace';
import {
  type GithubPublishState,
  resolveGithubPublishState,
  TRUNKS,
} from '../publishing/github-publish-state';
import { tellOfHookChanges } from '../publishing/hook-changes';
import { findInnerRepository } from '../publishing/inner-repository';
import { commitWithDraft } from '../publishing/kept-message';
import { plainMessage } from '../publishing/plain-message';
import { readStateForCommit } from '../publishing/publish-state';
import { type GitPushTarget, pushGitBranch } from '../publishing/push';
import { explainRefusedPush } from '../publishing/replaced-commit';
import { tellWhatOthersLack } from '../publishing/what-others-lack';
import {
  approveCommits,
  checkUserCommitsBeforePush,
  createOwnFilesFailure,
  findCommitsToAskAbout,
  prepareUserFilesForCommit,
} from '../workspace/own-work/user-consent';
import type { GitHubRepositoryTarget } from './creation-receipt';
import { ensureGithubRepository } from './ensure-github-repository';
import { mergeNewerCommits } from './merge-newer-commits';

interface GitHubSyncOptions {
  commands: GitHubCommands;
  gitPath?: string;
  knownRepository: string | null;
  repositoryName: string;
  /** Throws if the sync should stop, for example because the project or the account has changed. */
  assertCurrent: () => void;
  /** Drafts a commit message. Fails if no model is available. */
  draftMessage: (root: string, branch: string) => Promise<string>;
  /** Merges newer commits from GitHub into the branch before the push. */
  mergeNewer?: boolean;
  ownFiles?: OwnFilesAnswer;
  sendsOwnCommits?: boolean;
  /** Tells the cloud service which repository was created for the project. */
  registerRepository?: (repository: GitHubRepositoryTarget) => Promise<void>;
}

interface SyncedRepository {
  repositoryFullName: string;
  branch: string;
  commit: string;
  createdCommit: boolean;
  /** Submodules with uncommitted changes, which can only be committed inside them. */
  leftBehind: string[];
  /** Other information for the user. */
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

/** The error for newer commits on GitHub that conflict with the user's. */
export class UnmergedCommits extends GitHubSyncError {
  constructor(readonly branch: string) {
    super(
      'GITHUB_MERGE_REFUSED',
      'The newer commits on GitHub and yours don’t fit together by themselves. Your work stays as it is.',
    );
  }
}

/** The error if the user first has to decide whether to commit and push his own files and commits. */
export class UnaskedFiles extends GitHubSyncError {
  constructor(readonly question: OwnFilesQuestion & FolderQuestion) {
    super('OWN_FILES', createOwnFilesFailure(question).error);
  }
}

const GITHUB_REQUEST_TIMEOUT_MS = 10_000;

/** Returns the author for commits: the one from git's settings, or else that of the GitHub account. */
export async function committerOf(root: string, { commands }: Pick<GitHubSyncOptions, 'commands'>) {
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

const isSent = async () => true;

/**
 * Checks that the user has agreed to push his own files and commits, and throws the question to him otherwise. In the
 * project folder, all changes are his own. Returns a note about files that he has excluded.
 */
async function settleOwnWork(
  root: string,
  { hasChanges }: GitPublishState,
  { gitPath, ownFiles: answer, sendsOwnCommits }: GitHubSyncOptions,
): Promise<string> {
  const isOfChat = isChatWorktree(root);
  const settleCommits = async () => {
    const refusal = await checkUserCommitsBeforePush(root, { isSent, sendsOwnCommits });
    if (refusal) throw new GitHubSyncError(refusal.code ?? '', refusal.error);
  };
  if (isOfChat || !hasChanges) await settleCommits();
  if (!hasChanges) return '';
  if (isOfChat) {
    const { question, note } = await prepareUserFilesForCommit(root, answer, { isSent });
    if (question) throw new UnaskedFiles({ ...question, isProjectFolder: false });
    return note ?? '';
  }
  // Makes git ignore nested worktrees of this repository. Any other nested repository prevents the commit.
  const nestedRepositoryError = await findInnerRepository(root, { gitPath });
  if (nestedRepositoryError) throw new GitHubSyncError('COMMIT_REFUSED', nestedRepositoryError);
  const read = { gitPath, withoutSubmoduleFiles: true };
  const { changedFiles } = await readStateForCommit(root, read);
  const knownNames = new Set(answer?.names);
  const { branch, commits, wasAsked } = await findCommitsToAskAbout(root, isSent);
  const isAsked = (sendsOwnCommits && wasAsked) || commits.length === 0;
  if (!isAsked || !changedFiles.every((name) => knownNames.has(name))) {
    const subjects = commits.map(({ subject }) => subject);
    throw new UnaskedFiles({
      ownFiles: changedFiles,
      isProjectFolder: true,
      ...(subjects.length > 0 && { ownCommits: { branch, subjects } }),
    });
  }
  await settleCommits();
  return '';
}

/** Commits all changes, and returns whether there were any. */
async function commitChanges(
  root: string,
  state: GitPublishState,
  syncOptions: GitHubSyncOptions,
): Promise<boolean> {
  const { gitPath = resolvedGitPath } = syncOptions;
  const { hasHead } = state;
  const readState = () => readStateForCommit(root, { gitPath, withoutSubmoduleFiles: true });
  const hasChanges = state.hasChanges && (await readState()).hasChanges;
  if (!hasChanges && hasHead) return false;
  const committer = await committerOf(root, syncOptions);
  const options = { ...committer, gitPath, allowEmpty: !hasChanges };
  const commit = (message: string) => createGitCommit(root, message, options);
  // Uses a standard message if no model is available.
  const draft = () =>
    syncOptions
      .draftMessage(root, state.branch)
      .catch(() => plainMessage(root, 'Back up latest changes'));
  const result = await (hasHead
    ? commitWithDraft(root, state, draft, commit)
    : commit('Initial backup')
  ).catch((error) => {
    if (error instanceof Error && 'code' in error) throw error;
    return createIpcFailure(messageOf(error));
  });
  if (result.success) return true;
  // The commit may have failed only because someone else has already committed the changes.
  const currentState = await readState();
  if (currentState.hasHead && !currentState.hasChanges) return false;
  throw new GitHubSyncError('COMMIT_REFUSED', result.error);
}

const REFUSALS: CommitRefusals = {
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
 * Pushes the project's main branch to an empty repository before a chat's branch. GitHub makes the first branch that it
 * gets the default one.
 */
async function pushTrunkFirst(
  root: string,
  { localBranch, remoteUrl }: GithubPublishState,
  env: NodeJS.ProcessEnv,
  gitPath?: string,
): Promise<void> {
  if (TRUNKS.includes(localBranch)) return;
  const run = { env, gitPath, timeoutMs: GIT_HOOK_TIMEOUT_MS };
  const git = (...args: string[]) => runGit(args, root, run);
  const find = (name: string) =>
    git('rev-parse', '--verify', '--quiet', `refs/heads/${name}`).catch(returnOnGitError(''));
  for (const trunk of TRUNKS) {
    if (!(await find(trunk))) continue;
    if (await git('ls-remote', '--heads', remoteUrl)) return;
    await git(
      'push',
      '--no-follow-tags',
      '--',
      remoteUrl,
      `refs/heads/${trunk}:refs/heads/${trunk}`,
    );
    return;
  }
}

/** Returns the environment in which git may push to a repository on GitHub. */
export async function networkOf(
  root: string,
  url: string,
  { commands, repositoryId }: Pick<GitHubSyncOptions, 'commands'> & { repositoryId?: string },
): Promise<NodeJS.ProcessEnv> {
  const request = { folder: root, purpose: 'write' as const, repositoryId };
  return withGhSignIn(await commands.githubCommandEnvironment([url], request));
}

/** Pushes exactly this commit to its branch on GitHub. */
export async function pushToGitHub(
  root: string,
  state: GithubPublishState & Pick<GitPushTarget, 'replaces'>,
  {
    commands,
    gitPath,
    repositoryId,
    hasTrunk,
    isSeenLater,
  }: Pick<GitHubSyncOptions, 'commands' | 'gitPath'> & {
    repositoryId?: string;
    /** Whether the repository on GitHub already has the project's main branch. */
    hasTrunk?: boolean;
    isSeenLater?: boolean;
  },
): Promise<void> {
  const { remoteUrl: url, remoteName: remote, branch, expectedSha: sha, localBranch } = state;
  const env = await networkOf(root, url, { commands, repositoryId });
  if (!hasTrunk) await pushTrunkFirst(root, state, env, gitPath);
  const target = { url, remote, branch, sha, localBranch, replaces: state.replaces };
  const result = await pushGitBranch(root, { env, gitPath, target, isSeenLater }).catch(
    explainRefusedPush(root, localBranch, { remote, env }),
  );
  if (!result.success) throw new Error(result.error || 'Could not push the project to GitHub.');
}

async function sync(root: string, options: GitHubSyncOptions): Promise<SyncedRepository> {
  const { assertCurrent, commands, gitPath, knownRepository, registerRepository } = options;
  assertCurrent();
  const state = await readyWorkspaceForCommit(root, REFUSALS, gitPath);
  const leftOut = await settleOwnWork(root, state, options);
  const createdCommit = await commitChanges(root, state, options);
  // Remembers that the user has agreed to push this commit, so that he isn't asked again if the push fails.
  if (createdCommit) approveCommits(await runGit(['rev-parse', 'HEAD'], root, { gitPath }));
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
  const expected = knownRepository ?? repository?.fullName;
  if (!origin || (expected && !isSameRepositoryName(expected, origin))) {
    throw new GitHubSyncError(
      'GITHUB_SOURCE_CHANGED',
      'The workspace remote does not match this project’s GitHub repository.',
    );
  }
  const { changedFiles: leftBehind } = await readStateForCommit(root, { gitPath });
  const resolveTarget = () =>
    resolveGithubPublishState(root, {
      gitPath,
      allowUnpushed: true,
      withoutSubmoduleFiles: true,
      preferredRemote: 'origin',
    });
  let target = await resolveTarget();
  if (options.mergeNewer) {
    const network = await networkOf(root, target.remoteUrl, {
      commands,
      repositoryId: repository?.id,
    });
    const committer = await committerOf(root, options);
    if (!(await mergeNewerCommits(root, target, { network, committer, gitPath }))) {
      throw new UnmergedCommits(`${target.remoteName}/${target.branch}`);
    }
    assertCurrent();
    target = await resolveTarget();
  }
  const { repositoryFullName, branch, expectedSha: commit } = target;
  assertCurrent();
  await registerRepository?.({ fullName: repositoryFullName, id: repository?.id });
  assertCurrent();
  await pushToGitHub(root, target, { commands, gitPath, repositoryId: repository?.id });
  assertCurrent();
  const commitNotices = [getAndClearExcludedFilesMessage(root), tellOfHookChanges(root)];
  const notices = [leftOut, ...commitNotices, await tellWhatOthersLack(root)];
  const notice = notices.filter(Boolean).join(' ');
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
