import { isSameFolder } from '../../../base/node/canonical-path';
import { sendToCloud } from '../../../base/node/cloud-request';
import type { ListedProject } from '../../features/project-source/main/roots/project-access-cleanup';
import { resolveAccountId } from '../../shared/access-token';

export interface ProjectSource {
  name: string;
  /** Where the project's code lives; null for none, and for a place that is not known here. */
  provider: 'vostrel' | 'github' | null;
  path: string | null;
  /** The full name on GitHub. */
  repository: string | null;
}

export interface ProjectCallOptions {
  apiBaseUrl: string;
  /** Waits for a renewal that is under way, and fails while there can be none. */
  accessTokenForRequest: () => Promise<string | null>;
  getAccessToken: () => string | null;
  /** The paths of projects are this computer's folders. */
  getDeviceId: () => string;
  fetchImpl?: typeof fetch;
}

export interface ProjectCalls {
  listProjects(): Promise<ListedProject[]>;
  /** Null for whatever the cloud service does not answer. */
  readProjectSource(projectId: string): Promise<ProjectSource | null>;
  /** The provider, when the project's folder is this one. */
  getProjectSourceForPath(
    projectId: string,
    projectPath: string,
  ): Promise<ProjectSource['provider']>;
  getCheckoutLinkAuth(): { accessToken: string; accountId: string } | null;
}

const REQUEST_TIMEOUT_MS = 10_000;

const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null);

/** What services of the main process ask the cloud service about projects. */
export function createProjectCalls({
  apiBaseUrl,
  accessTokenForRequest,
  getAccessToken,
  getDeviceId,
  fetchImpl,
}: ProjectCallOptions): ProjectCalls {
  const read = (path: string, accessToken: string) =>
    sendToCloud(
      apiBaseUrl,
      path,
      {
        accessToken,
        headers: { 'X-Vostrel-Device-Id': getDeviceId() },
        timeoutMs: REQUEST_TIMEOUT_MS,
      },
      fetchImpl,
    );

  const calls: ProjectCalls = {
    async listProjects() {
      const token = await accessTokenForRequest();
      if (!token) throw new Error('Authentication required');
      const response = await read('/projects', token);
      if (!response.ok) throw new Error(`Failed to refresh project access: ${response.status}`);
      return (await response.json()) as ListedProject[];
    },

    async readProjectSource(projectId) {
      const token = await accessTokenForRequest();
      if (!token) return null;
      const response = await read(`/projects/${encodeURIComponent(projectId)}`, token);
      const project = response.ok
        ? ((await response.json().catch(() => null)) as Record<string, unknown> | null)
        : null;
      if (project?.id !== projectId) return null;
      const provider = project.source_provider;
      return {
        name: textOrNull(project.name) ?? '',
        provider: provider === 'vostrel' || provider === 'github' ? provider : null,
        path: textOrNull(project.path),
        repository: textOrNull(project.repository_full_name),
      };
    },

    async getProjectSourceForPath(projectId, projectPath) {
      const source = await calls.readProjectSource(projectId);
      return source?.path && isSameFolder(source.path, projectPath) ? source.provider : null;
    },

    getCheckoutLinkAuth() {
      const accessToken = getAccessToken();
      const accountId = resolveAccountId(accessToken);
      return accessToken && accountId ? { accessToken, accountId } : null;
    },
  };
  return calls;
}
