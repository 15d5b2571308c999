import { isSameFolder } from '../../../base/node/canonical-path';
import { sendToCloud } from '../../../base/node/cloud-request';
import type { ListedProject } from '../../features/project-source/main/roots/project-access-cleanup';
import { resolveAccountId } from '../../shared/access-token';

export interface ProjectSource {
  name: string;
  /** Who hosts the project's code; null if it isn't hosted, or the provider is unknown. */
  provider: 'vostrel' | 'github' | null;
  path: string | null;
  /** The full name on GitHub, such as "owner/repository". */
  repository: string | null;
}

export interface ProjectClientOptions {
  apiBaseUrl: string;
  /**
   * Returns the access token, or null if no user is signed in. Rejects if an expired token can't be renewed at the
   * moment.
   */
  accessTokenForRequest: () => Promise<string | null>;
  getAccessToken: () => string | null;
  /** Returns the ID of this computer. The cloud service needs it to find the project's folder on this computer. */
  getDeviceId: () => string;
  fetchImpl?: typeof fetch;
}

export interface ProjectClient {
  listProjects(): Promise<ListedProject[]>;
  /** Returns null if the project can't be read. */
  readProjectSource(projectId: string): Promise<ProjectSource | null>;
  /** Returns which git host stores the project's code. Returns null if `projectPath` isn't the project's folder. */
  getProjectSourceForPath(
    projectId: string,
    projectPath: string,
  ): Promise<ProjectSource['provider']>;
  getCheckoutLinkAuth(): { accessToken: string; accountId: string } | null;
}

const REQUEST_TIMEOUT_MS = 10_000;

const textOrNull = (value: unknown): string | null => (typeof value === 'string' ? value : null);

/** Creates functions that read projects from the cloud service. */
export function createProjectClient({
  apiBaseUrl,
  accessTokenForRequest,
  getAccessToken,
  getDeviceId,
  fetchImpl,
}: ProjectClientOptions): ProjectClient {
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

  const calls: ProjectClient = {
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
