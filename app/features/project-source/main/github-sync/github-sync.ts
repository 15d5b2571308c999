/*
 * Answers a request to back up a project on GitHub. The handler checks the request, the sign-in
 * and the folder, locks the folder, and passes a cleaned copy of the request to `syncProject`.
 * That function checks the workspace against the project's record and leaves the git work to
 * `syncGithubRepository`. Failures that the user can resolve become answers with extra data for
 * the next attempt, and the others are thrown for the handler to convert.
 */
import { createFence } from '../../../../../base/common/fence';
import { hasText } from '../../../../../base/common/non-empty-text';
import { canonicalPathKey, isSameFolder } from '../../../../../base/node/canonical-path';
import { createIpcFailure } from '../../../../shared/ipc-failure';
import type { GitHubSyncAnswer, GitHubSyncRequest } from '../../contract/github';
import type { CheckoutServices } from '../checkouts/checkout-services';
import { suggestedRepositoryName } from '../custody/custody-route';
import { draftGitCommitMessageForProject } from '../workspace/actions/suggest-commit-message';
import { listWorktrees } from '../workspace/worktrees/branches';
import { registerProjectRepository } from './register-project-repository';
import { repositorySyncIpcError } from './sync-failure';
import {
  GitHubSyncError,
  MissingConsentError,
  syncGithubRepository,
  UncommittedFilesError,
  UnmergedCommitsError,
} from './sync-github-repository';

/** A project's record in the cloud service. Its path is the folder on this computer. */
export interface SyncedProject {
  name: string;
  /**
   * Only `vostrel` rules out a backup. A project without a provider is synced like one on GitHub.
   */
  provider: 'vostrel' | 'github' | null;
  path: string | null;
  /**
   * Null until a repository is registered. Only then does a sync get the function that registers
   * one.
   */
  repository: string | null;
}

interface GitHubSyncServices
  extends Pick<
    CheckoutServices,
    | 'apiBaseUrl'
    | 'commitDrafts'
    | 'deviceSession'
    | 'getAccessToken'
    | 'getBackend'
    | 'getCheckoutLinkAuth'
    | 'github'
    | 'readProjectSource'
    | 'roots'
  > {}

/**
 * If git can't list the worktrees, the answer is false, so the workspace is refused.
 */
async function isWorktreeOf(project: string, workspace: string): Promise<boolean> {
  const worktrees = await listWorktrees(project).catch(() => []);
  return worktrees.some(({ path }) => isSameFolder(path, workspace));
}

/** Returns the next name to try, such as “shop-2” after “shop”. */
function createNextName(name: string): string {
  // Only one to four final digits count as a counter: “shop-2” gives “shop-3”, but “shop-12345”
  // gives “shop-12345-2”. Without a counter, the number starts at 1, so “shop” gives “shop-2”.
  const [, start = name, number = '1'] = /^(.+)-(\d{1,4})$/.exec(name) ?? [];
  return `${start}-${Number(number) + 1}`;
}

async function syncProject(
  {
    projectId,
    projectPath: workspace,
    repositoryName,
    mergeNewer,
    ownFiles,
    includesUncommittedFiles,
    sendsOwnCommits,
    ...chat
  }: GitHubSyncRequest,
  services: GitHubSyncServices & { github: NonNullable<CheckoutServices['github']> },
): Promise<GitHubSyncAnswer> {
  const { getCheckoutLinkAuth, github, roots } = services;
  // Read before the first `await`, so that the later authorization refers to the state in which
  // this sync began.
  const generation = roots.registry.generation();
  const isCurrent = createFence(
    roots.registry.generation,
    github.generation,
    () => getCheckoutLinkAuth()?.accountId,
  );
  // Must be called after waiting, before acting on the result. It is also passed on, so that the
  // sync and the registration can stop if the folders, GitHub access or account have changed
  // meanwhile.
  const assertCurrent = () => {
    if (isCurrent()) return;
    throw new GitHubSyncError(
      'PROJECT_ACCESS_CHANGED',
      'Project or GitHub access changed while backing it up. Try again.',
    );
  };

  const project = await services.readProjectSource(projectId);
  assertCurrent();
  if (!project?.path) throw new Error('Could not verify this project before backing it up.');
  if (project.provider === 'vostrel') {
    return createIpcFailure(
      'This project uses Vostrel Git. GitHub backup is not available for this project.',
      'SOURCE_PROVIDER_MISMATCH',
    );
  }
  const { path, repository: knownRepository } = project;
  // The handler has authorized only the workspace. The project's folder comes from the record and
  // needs its own check.
  const isAuthorized = await roots.authorize(path, generation);
  if (!isAuthorized) {
    throw new GitHubSyncError(
      'PROJECT_ACCESS_CHANGED',
      'The selected project workspace is unavailable.',
    );
  }
  // Compares the paths first, so git has to list the worktrees only if the workspace isn't the
  // project's folder.
  const isOfProject = isSameFolder(path, workspace) || (await isWorktreeOf(path, workspace));
  if (!isOfProject) {
    throw new GitHubSyncError(
      'PROJECT_ACCESS_CHANGED',
      'The selected project does not match this workspace.',
    );
  }
  const name = repositoryName ?? suggestedRepositoryName(path);
  const result = await syncGithubRepository(workspace, {
    assertCurrent,
    commands: github.commands,
    knownRepository,
    mergeNewer,
    ownFiles,
    includesUncommittedFiles,
    sendsOwnCommits,
    repositoryName: name,
    draftMessage: (root, branch) =>
      draftGitCommitMessageForProject(
        root,
        {
          branch,
          conversation_title: chat.conversationTitle ?? null,
          model_selection: chat.modelSelection ?? null,
        },
        services.commitDrafts,
      ),
    ...(!knownRepository && {
      // Left out if the record already names a repository, so that a sync can't replace it.
      registerRepository: (repository) =>
        registerProjectRepository(
          repository,
          { id: projectId, name: project.name, path },
          { ...services, github, assertCurrent },
        ),
    }),
  }).catch((error) => {
    // These failures carry what the next request needs: the question, the files, the branch or
    // another name. Any other error is thrown again, and the handler turns it into a response.
    const failure = repositorySyncIpcError(error);
    if (error instanceof MissingConsentError) return { ...failure, ...error.question };
    if (error instanceof UncommittedFilesError) {
      return { ...failure, uncommittedFiles: error.uncommittedFiles };
    }
    if (error instanceof UnmergedCommitsError) return { ...failure, unmerged: error.branch };
    if (failure.code !== 'GITHUB_REPOSITORY_NAME_TAKEN') throw error;
    return { ...failure, otherName: createNextName(name) };
  });
  // A failure from the `catch` above already has `success`, while the result of a finished sync
  // doesn't.
  return 'success' in result ? result : { success: true, ...result, at: Date.now() };
}

/**
 * Creates the function that handles “Sync GitHub”. It refuses a second sync of the same folder while one is running. It
 * never throws, but returns an error response.
 */
export function createGithubSyncHandler(services: GitHubSyncServices) {
  // Belongs to this one handler, so handlers created separately don't block each other.
  const githubSyncs = new Set<string>();

  return async (request: unknown): Promise<GitHubSyncAnswer> => {
    const {
      projectId,
      projectPath,
      repositoryName,
      mergeNewer,
      ownFiles,
      includesUncommittedFiles,
      sendsOwnCommits,
      conversationTitle,
      modelSelection,
    } = (request ?? {}) as Partial<GitHubSyncRequest>;
    if (!hasText(projectId) || !hasText(projectPath)) {
      return createIpcFailure('A project is required before it can be backed up.');
    }
    const { getCheckoutLinkAuth, github, roots } = services;
    if (!getCheckoutLinkAuth() || !github) {
      return createIpcFailure(
        'Connect the Vostrel GitHub App in Settings to back up this project.',
        'GITHUB_AUTH_REQUIRED',
      );
    }
    await roots.waitUntilLoaded();
    if (!(await roots.authorize(projectPath)))
      return createIpcFailure('Project path is not authorized.');
    // Gives different spellings of the same folder one key, so that they share the lock.
    const workspace = canonicalPathKey(projectPath);
    if (githubSyncs.has(workspace)) {
      return createIpcFailure('This project is already being backed up.', 'SYNC_IN_PROGRESS');
    }
    // No `await` may come between the check and this line, or two requests could both pass the
    // check.
    githubSyncs.add(workspace);
    try {
      // Consent counts only if it is exactly `true`. A blank name becomes undefined, so that the
      // suggested name is used.
      const checkedRequest = {
        projectId,
        projectPath,
        mergeNewer: mergeNewer === true,
        ownFiles,
        includesUncommittedFiles,
        conversationTitle,
        modelSelection,
        sendsOwnCommits: sendsOwnCommits === true,
        repositoryName: hasText(repositoryName) ? repositoryName : undefined,
      };
      // Without `await`, the lock would be released while the sync is still running, and the
      // `catch` would miss its errors.
      return await syncProject(checkedRequest, { ...services, github });
    } catch (error) {
      console.error('GitHub sync failed:', repositorySyncIpcError(error).error);
      return repositorySyncIpcError(error);
    } finally {
      githubSyncs.delete(workspace);
    }
  };
}
