import { realpath } from 'node:fs/promises';
import { hasText } from '../../../../../base/common/non-empty-text';
import { hasGitEntry, returnOnGitError } from '../../../../../base/node/git';
import { readGitHubOrigin } from '../../../../../base/node/github-repository-name';
import { PublishPreparationError } from '../publishing/github-publish-state';
import { listGitWorktrees } from '../roots/worktree-list';
import { sendDeploymentRequest } from './deployment-request';
import type { DeploymentPublisherOptions } from './publisher-options';
import { PublishApiError } from './response-json';

export interface PublishedProject {
  name: string;
  /** The real path of the project folder. */
  root: string;
  repository: string | null;
  isLinked: boolean;
  isManaged: boolean;
  provider: 'vostrel' | 'github' | null;
}

/** Fails unless the workspace is the project folder or one of its worktrees. */
async function assertBelongsToProject(workspace: string, projectFolder: string): Promise<void> {
  if (workspace === projectFolder) return;
  const listedPaths = await listGitWorktrees(projectFolder).catch(returnOnGitError([]));
  const worktrees = await Promise.all(listedPaths.map((path) => realpath(path).catch(() => null)));
  if (!worktrees.includes(workspace)) {
    throw new Error('The selected project does not match this workspace.');
  }
}

/** Reads the project from the cloud service. Fails unless the user owns the project and the workspace belongs to it. */
async function readProject(
  projectId: string,
  workspace: string,
  accessToken: string,
  { apiBaseUrl, getDeviceId }: DeploymentPublisherOptions,
  signal?: AbortSignal,
): Promise<PublishedProject> {
  const path = `/projects/${encodeURIComponent(projectId)}`;
  const record = await sendDeploymentRequest(apiBaseUrl, path, {
    accessToken,
    signal,
    redirect: 'error',
    headers: { 'X-Vostrel-Device-Id': getDeviceId() },
  });
  if (record.access_role === 'member') {
    throw new PublishPreparationError(
      'OWNER_ONLY',
      'Only the owner of this project can publish it.',
    );
  }
  if (typeof record.path !== 'string') throw new Error('Project has no publishable workspace.');
  const root = await realpath(record.path).catch(() => {
    throw new Error('The project workspace is unavailable.');
  });
  await assertBelongsToProject(workspace, root);

  const { repository_full_name: repository, source_provider: provider } = record;
  return {
    root,
    name: hasText(record.name) ? record.name : '',
    repository: hasText(repository) ? repository : null,
    isLinked: record.repository_link_status === 'linked' || hasText(repository),
    isManaged: record.custody_state === 'managed',
    provider: provider === 'vostrel' || provider === 'github' ? provider : null,
  };
}

const isExplained = (error: unknown) =>
  error instanceof PublishApiError || error instanceof PublishPreparationError;

/**
 * Reads the project that is to be published. Replaces unexpected errors with a message that tells the user what to do.
 */
export async function readPublishedProject(
  projectId: string,
  workspace: string,
  accessToken: string,
  options: DeploymentPublisherOptions,
  signal?: AbortSignal,
): Promise<PublishedProject> {
  try {
    return await readProject(projectId, workspace, accessToken, options, signal);
  } catch (error) {
    if (signal?.aborted || isExplained(error)) throw error;
    console.error('The project to publish could not be read:', error);
    throw new PublishPreparationError(
      'PROJECT_LOOKUP_FAILED',
      'Could not load the project for publishing. Check your connection and click Publish again.',
    );
  }
}

/** Returns the git host that stores the project's code, or will store it. */
export async function chooseGitHostForProject(
  { root, provider, isLinked, isManaged }: PublishedProject,
  { getSourceStorageProvider }: Pick<DeploymentPublisherOptions, 'getSourceStorageProvider'>,
): Promise<'vostrel' | 'github'> {
  if (provider) return provider;
  if (isLinked) return 'github';
  // Checks for a GitHub remote before `isManaged`, because the user may have moved the project from Vostrel Git to
  // GitHub.
  const origin = await readGitHubOrigin(root);
  if (origin.repository) return 'github';
  if (isManaged) return 'vostrel';
  return hasGitEntry(root) ? 'github' : getSourceStorageProvider();
}

/** Returns whether publishing pushes to GitHub. Otherwise, it pushes to Vostrel Git, which runs on this computer. */
export async function isPublishedToGitHub(
  projectId: string,
  workspace: string,
  options: DeploymentPublisherOptions,
): Promise<boolean> {
  const accessToken = await options.getAccessToken();
  if (!accessToken) throw new Error('Sign in before publishing.');
  const project = await readPublishedProject(projectId, workspace, accessToken, options);
  const provider = await chooseGitHostForProject(project, options);
  return provider === 'github';
}
