import { isRecord } from '../../../../../base/common/is-record';
import { hasText } from '../../../../../base/common/non-empty-text';
import { apiJson, jsonRequest } from '../../session/api-fetch';
import { isUnanswered } from '../errors/failure-text';
import { apiPath } from '../request';
import { parseEnvironmentInventory, parseEnvironmentUpdate } from './app-environment';
import type { PublishAllowance } from './deployment-run';
import { parseDeploymentRun, parseDeploymentRunList } from './read-deployments';

/** The commit to build, and where the service finds it. */
type DeploymentSource = { branch: string; expectedSha: string } & (
  | { sourceProvider: 'vostrel' }
  | { repositoryFullName: string }
);

interface DeploymentCapabilities {
  /** New projects can begin as an app that can be published. */
  isLeanPublishEnabled: boolean;
  /** Projects on GitHub need the GitHub App for it; the service may not say. */
  isGitHubAppRequired: boolean;
  /** The service has said nothing, so that all of this is only assumed. */
  isServiceAway?: boolean;
}

const act = async (runId: string, action: 'cancel' | 'undeploy') =>
  parseDeploymentRun(
    await apiJson(`${apiPath`/deployments/${runId}`}/${action}`, { method: 'POST' }),
  );

/** What an app's environment becomes. */
export interface EnvironmentChange {
  /** The version that the user has seen. */
  baseVersion: number;
  values: Record<string, string>;
  /** Names among them that the app has not had. */
  additions: { service: string; name: string }[];
}

/** The publishes of projects as the cloud service keeps them. */
export const deploymentsApi = {
  /** Never fails: in doubt nothing is offered. */
  async capabilities(): Promise<DeploymentCapabilities> {
    let isServiceAway = false;
    const answer: unknown = await apiJson('/deployments/capabilities').catch((error) => {
      isServiceAway = isUnanswered(error);
    });
    const { lean_publish_enabled, github_app_required } = isRecord(answer) ? answer : {};
    return {
      isLeanPublishEnabled: lean_publish_enabled === true,
      isGitHubAppRequired: github_app_required !== false,
      isServiceAway,
    };
  },

  usage: (signal: AbortSignal): Promise<PublishAllowance> =>
    apiJson('/deployments/usage', { signal, requireFresh: true }),

  async publish(projectId: string, { expectedSha, branch, ...source }: DeploymentSource) {
    const place =
      'sourceProvider' in source
        ? { source_provider: source.sourceProvider }
        : { repository_full_name: source.repositoryFullName };
    const body = { project_id: projectId, expected_sha: expectedSha, branch, ...place };
    return parseDeploymentRun(await apiJson('/deployments', jsonRequest('POST', body)));
  },

  list: async (projectId: string, signal: AbortSignal) =>
    parseDeploymentRunList(
      await apiJson(apiPath`/deployments?project_id=${projectId}`, { signal, requireFresh: true }),
    ),

  /** What the live version has saved beside its code: the next one begins without. */
  async savedFiles(projectId: string, signal?: AbortSignal): Promise<string[]> {
    const path = apiPath`/deployments/saved-files?project_id=${projectId}`;
    const answer: unknown = await apiJson(path, { signal, requireFresh: true });
    const names = isRecord(answer) && Array.isArray(answer.names) ? answer.names : [];
    return names.filter(hasText);
  },

  /** Gives a run what it waits for. */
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

  /** Publishes the app again, with these values in place of the former ones; one that is offline stays so. */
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

  cancel: (runId: string) => act(runId, 'cancel'),
  undeploy: (runId: string) => act(runId, 'undeploy'),
};
