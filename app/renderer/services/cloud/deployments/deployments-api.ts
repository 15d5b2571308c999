import { isRecord } from '../../../../../base/common/is-record';
import { hasText } from '../../../../../base/common/non-empty-text';
import { apiJson, jsonRequest } from '../../session/api-fetch';
import { isNoResponseError } from '../errors/failure-text';
import { apiPath } from '../request';
import { parseEnvironmentInventory, parseEnvironmentUpdate } from './app-environment';
import type { PublishAllowance } from './deployment-run';
import { parseDeploymentRun, parseDeploymentRunList } from './read-deployments';

/** The commit to build, and the repository that contains it. */
type DeploymentSource = { branch: string; expectedSha: string } & (
  | { sourceProvider: 'vostrel' }
  | { repositoryFullName: string }
);

interface DeploymentCapabilities {
  isLeanPublishEnabled: boolean;
  /**
   * Whether publishing a project on GitHub requires the GitHub App. True if the service's response doesn't say so, and
   * false if the request fails.
   */
  isGitHubAppRequired: boolean;
  /** Whether the service didn't respond. If so, the other values are only defaults. */
  isServiceAway?: boolean;
}

const postAction = async (runId: string, action: 'cancel' | 'undeploy') =>
  parseDeploymentRun(
    await apiJson(`${apiPath`/deployments/${runId}`}/${action}`, { method: 'POST' }),
  );

/** A change of an app's environment variables. */
export interface EnvironmentChange {
  /**
   * The version of the values on which the change is based. The service can refuse the change if there is a newer one.
   */
  baseVersion: number;
  values: Record<string, string>;
  /** The variables in `values` that the app doesn't have yet, each with the service that reads it. */
  additions: { service: string; name: string }[];
}

/** Starts, lists and changes the deployments of projects. */
export const deploymentsApi = {
  /**
   * Returns the features that the service supports. Never throws an error: if the request fails, no feature counts as
   * supported.
   */
  async capabilities(): Promise<DeploymentCapabilities> {
    let isServiceAway = false;
    const answer: unknown = await apiJson('/deployments/capabilities').catch((error) => {
      isServiceAway = isNoResponseError(error);
    });
    const isAnswered = isRecord(answer);
    const { lean_publish_enabled, github_app_required } = isAnswered ? answer : {};
    return {
      isLeanPublishEnabled: lean_publish_enabled === true,
      isGitHubAppRequired: isAnswered && github_app_required !== false,
      isServiceAway,
    };
  },

  usage: (signal: AbortSignal): Promise<PublishAllowance> =>
    apiJson('/deployments/usage', { signal, requireFresh: true }),

  async publish(projectId: string, { expectedSha, branch, ...source }: DeploymentSource) {
    const repository =
      'sourceProvider' in source
        ? { source_provider: source.sourceProvider }
        : { repository_full_name: source.repositoryFullName };
    const body = { project_id: projectId, expected_sha: expectedSha, branch, ...repository };
    return parseDeploymentRun(await apiJson('/deployments', jsonRequest('POST', body)));
  },

  list: async (projectId: string, signal: AbortSignal) =>
    parseDeploymentRunList(
      await apiJson(apiPath`/deployments?project_id=${projectId}`, { signal, requireFresh: true }),
    ),

  /** Lists the files that the published app has saved in its own folder. The next version won't have them. */
  async savedFiles(projectId: string, signal?: AbortSignal): Promise<string[]> {
    const path = apiPath`/deployments/saved-files?project_id=${projectId}`;
    const answer: unknown = await apiJson(path, { signal, requireFresh: true });
    const names = isRecord(answer) && Array.isArray(answer.names) ? answer.names : [];
    return names.filter(hasText);
  },

  /** Sends the environment variables that a deployment is waiting for. */
  submitEnvironmentInput: async (runId: string, values: Record<string, string>) =>
    parseDeploymentRun(
      await apiJson(
        `${apiPath`/deployments/${runId}`}/environment-input`,
        jsonRequest('POST', { values }),
      ),
    ),

  environment: async (projectId: string, signal?: AbortSignal) =>
    parseEnvironmentInventory(
      await apiJson(apiPath`/deployments/environment?project_id=${projectId}`, {
        signal,
        requireFresh: true,
      }),
    ),

  /** Stores new values and deploys the app again with them. If the app is offline, it isn't deployed. */
  async updateEnvironment(projectId: string, change: EnvironmentChange) {
    const { baseVersion, values, additions } = change;
    const body = {
      project_id: projectId,
      base_version: baseVersion,
      values,
      ...(additions.length > 0 && { additions }),
    };
    const answer = await apiJson('/deployments/environment', jsonRequest('PUT', body));
    return parseEnvironmentUpdate(answer);
  },

  cancel: (runId: string) => postAction(runId, 'cancel'),
  undeploy: (runId: string) => postAction(runId, 'undeploy'),
};
