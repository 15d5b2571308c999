import type { PublishPlan } from '../../../features/project-source/contract/publishing';
import { deploymentsApi } from '../../services/cloud/deployments/deployments-api';
import { hostOperationClient } from '../../services/cloud/host-operations/host-operation-client';
import { platformService } from '../../services/platform/platform-service';
import { platformCapabilities } from '../../services/session/platform-capabilities';
import type { WorkToPublish } from './publish-flow';

const FROM_VOSTREL_GIT =
  'Could not publish from Vostrel Git. Check your connection and click Publish again.';

/**
 * Publishes the work of a chat that runs in the cloud. The chat's sandbox pushes a commit, which the cloud service then
 * builds.
 */
async function publishCloudWorkspace(projectId: string, conversationId: string): Promise<void> {
  const receipt = await hostOperationClient.publishCloudSource(conversationId);
  if (!receipt.success) {
    throw new Error(receipt.error || 'Could not save and push the cloud workspace.');
  }
  // The response names the provider only for projects in Vostrel Git. All other projects are on GitHub.
  if ('sourceProvider' in receipt) {
    const { forgeProjectId, ...source } = receipt;
    if (forgeProjectId !== projectId) {
      throw new Error(
        'The Vostrel Git project changed during Publish. Retry from the current project.',
      );
    }
    await deploymentsApi.publish(projectId, source).catch(() => {
      throw new Error(FROM_VOSTREL_GIT);
    });
    return;
  }
  const { prepareGithubPublish } = platformCapabilities().publish;
  const prepared = await prepareGithubPublish(projectId, receipt.repositoryFullName);
  if (!prepared?.success) {
    throw new Error(prepared?.error || 'Could not prepare GitHub for publishing.');
  }
  await deploymentsApi.publish(projectId, receipt);
}

/** Returns what would be published from a folder on this computer, or null if the work is in the cloud. */
export async function getPublishPlan(work: WorkToPublish): Promise<PublishPlan | null> {
  const { baseBranch, cloudConversationId, projectId, projectPath } = work;
  if (cloudConversationId || !projectPath) return null;
  const answer = await platformService.lookBeforePublish(projectPath, baseBranch, projectId);
  if (!answer.success) throw new Error(answer.error || 'Could not check the project for changes.');
  return answer;
}

const SAVED_FILES_TIMEOUT_MS = 10_000;

/** Returns the names of saved files that the next version won't contain. */
export const listFilesMissingFromNextVersion = (projectId: string): Promise<string[]> =>
  deploymentsApi.savedFiles(projectId, AbortSignal.timeout(SAVED_FILES_TIMEOUT_MS));

/**
 * Publishes the files of a chat, from its folder on this computer or from its cloud sandbox. Returns a message to show
 * to the user, or null if there is none.
 */
export async function publishWorkspace(work: WorkToPublish): Promise<string | null> {
  const { projectId, projectPath, cloudConversationId } = work;
  if (cloudConversationId) {
    await publishCloudWorkspace(projectId, cloudConversationId);
    return null;
  }
  if (!projectPath) throw new Error('The local project workspace is unavailable.');
  const answer = await platformService.publishCurrentWorkspace({ projectId, projectPath });
  if (!answer.success) throw new Error(answer.error || 'Could not queue the publish.');
  return answer.notice ?? null;
}
