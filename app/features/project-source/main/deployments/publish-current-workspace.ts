/*
 * Publishes a workspace folder as a deployment, or previews that step, and turns failures into
 * error responses. A request is checked and its path resolved first. It then passes two in-process
 * guards, one for the folder and, inside it, one for the project. Under both, the Git host's own
 * function commits and merges the work and hands back a deployment request that is still running.
 * The outcome of that request is combined with notes about the user's files and folder. The sets
 * behind the guards live in this module, so another process is not held back by them.
 */
import { realpath } from 'node:fs/promises';
import { isRecord } from '../../../../../base/common/is-record';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { hasText } from '../../../../../base/common/non-empty-text';
import {
  describeFilesNewlyExcludedFromCommits,
  findReasonCheckoutIsUnusable,
  isChatWorktree,
  withProjectGitLock,
} from '../../../../../base/node/git';
import {
  createIpcFailure,
  DISK_FULL,
  isLocalDiskFullMessage,
} from '../../../../shared/ipc-failure';
import type { IpcResult } from '../../../../shared/ipc-result';
import type { PublishPlan, PublishWorkspaceResult } from '../../contract/publishing';
import {
  describeProjectFolderUpdate,
  updateProjectFolder,
} from '../merged-work/update-project-folder';
import { PublishPreparationError } from '../publishing/github-publish-state';
import { getAndClearGitHookChangesMessage } from '../publishing/hook-changes';
import { describeUnavailableSubmodules } from '../publishing/unavailable-submodules';
import {
  checkConsentToPushUserCommits,
  deleteExcludedFilesFromWorktree,
  type IsSentToExternalHost,
} from '../workspace/own-work/user-consent';
import { CANCELLED, sendDeploymentRequest } from './deployment-request';
import type { DeploymentSource } from './deployment-source';
import { publishFromGitHub } from './publish-from-github';
import { publishFromVostrelGit } from './publish-from-vostrel-git';
import { createPublishPlan, findMergeTarget, hasPublishableAppBeforeBuild } from './publish-plan';
import { chooseGitHostForProject, readPublishedProject } from './published-project';
import type { DeploymentPublisherOptions } from './publisher-options';

const LOST_WORKTREE =
  'This chat’s worktree is missing. Select “Repair worktree” above the message field, then publish again.';

const inProgress = (message: string) => new PublishPreparationError('PUBLISH_IN_PROGRESS', message);

/** The folders and projects that this process is publishing. */
const publishingWorkspaces = new Set<string>();
/**
 * Holds project roots, while the set above holds workspace paths. Two worktrees of one project
 * have different paths, so both pass the first guard and collide here.
 */
const publishingProjects = new Set<string>();

/**
 * Runs an operation. If another one is already running for the same path, throws an error with `busyMessage` instead.
 */
async function runExclusively<Result>(
  running: Set<string>,
  path: string,
  busyMessage: string,
  work: () => Promise<Result>,
): Promise<Result> {
  // Nothing is awaited between this check and the `add` below, so two calls in this process can't
  // both get through.
  if (running.has(path)) throw inProgress(busyMessage);
  running.add(path);
  try {
    // The `await` keeps `finally` from running until the work has settled. Returning the bare
    // promise would free the path at once.
    return await work();
  } finally {
    running.delete(path);
  }
}

/**
 * Throws on each kind of failure and leaves it to `publishCurrentWorkspace` to build the response.
 * `workspace` must already be a real path, because it is compared with the project's root further
 * down.
 */
async function publish(
  projectId: string,
  workspace: string,
  options: DeploymentPublisherOptions,
  signal?: AbortSignal,
): Promise<PublishWorkspaceResult> {
  const { apiBaseUrl, getAccessToken, isProjectRootRegistered } = options;
  const accessToken = await getAccessToken();
  if (!accessToken) throw new Error('Sign in before publishing.');
  signal?.throwIfAborted();
  // The folder can be unregistered, or the publish cancelled, during any await. This is therefore
  // repeated after slow steps and also passed to the Git host's function through `context`.
  const assertCurrent = () => {
    if (!isProjectRootRegistered(workspace)) {
      throw new Error('Workspace changed while preparing the deployment. Please try again.');
    }
    signal?.throwIfAborted();
  };
  // Has to come before the project guard, because `project.root` is the key of that guard.
  const project = await readPublishedProject(projectId, workspace, accessToken, options, signal);
  const busyMessage =
    'Another worktree for this project is already publishing. Wait for it to finish.';
  return runExclusively(publishingProjects, project.root, busyMessage, async () => {
    assertCurrent();
    const sourceProvider = await chooseGitHostForProject(project, options);
    const isManaged = sourceProvider === 'vostrel';
    await hasPublishableAppBeforeBuild(workspace, () => findMergeTarget(workspace, !isManaged));
    assertCurrent();
    // For GitHub projects `isSent` resolves to true, for projects on Vostrel's own host to false.
    // The approval is set in both cases, so a refusal below has some other cause than a missing
    // approval.
    const consent = { isSent: async () => !isManaged, hasUserApprovedPush: true };
    const refusal = await checkConsentToPushUserCommits(workspace, consent);
    if (refusal) throw new PublishPreparationError(refusal.code ?? '', refusal.error);
    // Runs before the host's function commits the folder's changes, so that excluded files are
    // gone from the worktree by then. The lock covers just this call; `publishFromGitHub` takes a
    // project lock again for its own steps.
    const excludedFilesNote = await withProjectGitLock(workspace, () =>
      deleteExcludedFilesFromWorktree(workspace, consent.isSent),
    );
    const requestDeployment = (source: DeploymentSource) =>
      sendDeploymentRequest(apiBaseUrl, '/deployments', {
        method: 'POST',
        accessToken,
        signal,
        body: { project_id: projectId, ...source },
        redirect: isManaged ? 'error' : 'follow',
      });
    const publishSource = isManaged ? publishFromVostrelGit : publishFromGitHub;
    const context = { projectId, workspace, project, accessToken, options, signal, assertCurrent };
    // Waits for the commit and merge, but not for the service's answer: `published.deployment` is
    // a promise, which `Promise.all` below awaits along with the folder update.
    const published = await publishSource(context, requestDeployment);
    // Updates the project folder even if the deployment is refused, because the commits are already merged.
    const [deployment, folderUpdate, submoduleWarning] = await Promise.all([
      published.deployment,
      updateProjectFolder(workspace, published.branch),
      describeUnavailableSubmodules(workspace),
    ]);
    if (typeof deployment.id !== 'string') {
      throw new Error('The deployment service did not create a run.');
    }
    // When the project folder itself was published, there is no second folder whose update the
    // user needs to hear about.
    const isProjectFolder = workspace === project.root;
    const notices = [
      excludedFilesNote,
      isProjectFolder ? '' : describeProjectFolderUpdate('', folderUpdate).trim(),
      describeFilesNewlyExcludedFromCommits(workspace),
      getAndClearGitHookChangesMessage(workspace),
      submoduleWarning,
    ];
    // Empty notes are dropped before joining, so '', 'A.', '' and 'B.' become 'A. B.'. If nothing
    // remains, the spread below adds no `notice` key at all.
    const notice = notices.filter(Boolean).join(' ');
    return {
      success: true,
      runId: deployment.id,
      deployment,
      ...(notice && { notice }),
    };
  });
}

/** Returns the real path of a folder if it can be published, otherwise an error response. */
async function checkWorkspace(
  projectPath: string,
  { isProjectRootRegistered }: Pick<DeploymentPublisherOptions, 'isProjectRootRegistered'>,
) {
  // Comes before `realpath`, which fails for a missing folder and would lead to the less helpful
  // “not a registered project” answer.
  if (isChatWorktree(projectPath) && findReasonCheckoutIsUnusable(projectPath)) {
    return createIpcFailure(LOST_WORKTREE, 'WORKTREE_MISSING');
  }
  // Resolving symbolic links gives one folder one spelling, so that the registration check and the
  // guard on running publishes see the same path however the folder was opened.
  const workspace = await realpath(projectPath).catch(() => null);
  if (!workspace || !isProjectRootRegistered(workspace)) {
    return createIpcFailure('Workspace is not a registered project.', 'UNREGISTERED_WORKSPACE');
  }
  return { success: true as const, workspace };
}

function createErrorResponse(error: unknown) {
  const { code } = error as { code?: unknown };
  const message =
    error instanceof Error ? getErrorMessage(error) : 'Could not publish the workspace.';
  // A full disk gets the shared message in place of the raw one. Codes that aren't text, or are
  // empty, are left out, such as the '' that `publish` uses when a refusal has no code.
  return createIpcFailure(
    isLocalDiskFullMessage(message) ? DISK_FULL : message,
    hasText(code) ? code : undefined,
  );
}

/** Returns a preview of what publishing would do. Never throws, but returns an error response. */
export async function tryCreatePublishPlan(
  projectPath: unknown,
  baseBranch: string | null,
  options: Pick<DeploymentPublisherOptions, 'isProjectRootRegistered'> & {
    isSent: IsSentToExternalHost;
  },
): Promise<IpcResult<PublishPlan>> {
  const check = await checkWorkspace(hasText(projectPath) ? projectPath : '', options);
  if (!check.success) return check;
  try {
    const plan = await createPublishPlan(check.workspace, baseBranch, options.isSent);
    return { success: true, ...plan };
  } catch (error) {
    return createErrorResponse(error);
  }
}

/** Publishes a project folder or a chat's worktree. Never throws, but returns an error response. */
export async function publishCurrentWorkspace(
  request: unknown,
  options: DeploymentPublisherOptions,
  signal?: AbortSignal,
): Promise<PublishWorkspaceResult> {
  // A request that isn't an object becomes an empty one, so the check below rejects it like a
  // request with missing fields.
  const { projectId, projectPath } = isRecord(request) ? request : {};
  if (!hasText(projectId) || !hasText(projectPath)) {
    return createIpcFailure('Project and workspace are required.');
  }
  const check = await checkWorkspace(projectPath, options);
  if (!check.success) return check;
  const { workspace } = check;
  if (signal?.aborted) return createIpcFailure(CANCELLED, 'CANCELLED');
  const busyMessage = 'This workspace is already publishing. Wait for it to finish.';
  try {
    // The `await` is needed here: without it, a rejection would skip the `catch` below and reach
    // the caller.
    return await runExclusively(publishingWorkspaces, workspace, busyMessage, () =>
      publish(projectId, workspace, options, signal),
    );
  } catch (error) {
    // Cancelling can surface as different errors, depending on the step it interrupts. Once the
    // signal is aborted, whatever was thrown is reported as a cancellation and not logged.
    if (signal?.aborted) return createIpcFailure(CANCELLED, 'CANCELLED');
    console.error('Could not publish:', error);
    return createErrorResponse(error);
  }
}
