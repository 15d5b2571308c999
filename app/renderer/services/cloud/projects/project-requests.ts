/*
 * Creates, lists, reads, changes and deletes projects, and checks or ends the user's access to
 * them. Projects from the service pass through `normalizeProject` before callers get them, so
 * fields that the service left out have definite values. Creating a project may take two requests,
 * because the service is first asked whether it accepts `project_origin`. Deleting one also
 * removes its unsent texts from this computer.
 */
import type {
  CheckoutBinding,
  CheckoutRegistration,
} from '../../../../features/project-source/contract/checkouts';
import { getUnsentTexts } from '../../kept-texts/texts-of-account';
import { composerDraftScopeKey } from '../../navigation/chat-session-key';
import { apiFetch, jsonRequest } from '../../session/api-fetch';
import { deleteChatOrProject } from '../deletions-in-this-window';
import { readChatApiError } from '../errors/chat-api-error';
import {
  apiPath,
  errorWithDetails,
  errorWithMessage,
  errorWithStatus,
  read,
  send,
} from '../request';
import { normalizeProject, type Project, type ReceivedProject } from './project';

type Answer = Record<string, unknown>;

const getLocalViewPath = (id: string) => `${apiPath`/projects/${id}`}?local_view=true`;

/** Returns whether the service accepts the field `project_origin`. Older versions refuse requests that contain it. */
async function supportsProjectOrigin(): Promise<boolean> {
  const response = await apiFetch('/projects/capabilities');
  // These two statuses mean that the service lacks this path, which counts as a "no". Other
  // failures, such as 500, throw an error, so `createProject` stops before it sends its POST
  // request.
  if (response.status === 404 || response.status === 405) return false;
  if (!response.ok) {
    throw await readChatApiError(response, 'Could not check project creation support.');
  }
  const capabilities: Answer = await response.json();
  // Only the boolean `true` counts; a missing field or a text such as 'yes' gives false.
  return capabilities.project_origin === true;
}

export const projectRequests = {
  async createProject(request: object): Promise<Project> {
    // Copies the request, because the field may be deleted below and the caller's object must stay
    // unchanged.
    const body: Answer = { ...request };
    // Checks for the key, not its value, so even an undefined `project_origin` causes the extra
    // request.
    if ('project_origin' in body) {
      const isSupported = await supportsProjectOrigin();
      if (!isSupported) delete body.project_origin;
    }
    const refusal = errorWithDetails('Failed to create project');
    return normalizeProject(await read('/projects', refusal, jsonRequest('POST', body)));
  },

  async listProjects(): Promise<Project[]> {
    const refusal = errorWithStatus('Failed to list projects');
    const projects = await read<ReceivedProject[]>('/projects?local_view=true', refusal);
    return projects.map(normalizeProject);
  },

  async getProject(id: string, { fresh = false } = {}): Promise<Project> {
    const refusal = errorWithStatus('Failed to get project');
    return normalizeProject(await read(getLocalViewPath(id), refusal, { requireFresh: fresh }));
  },

  /** Registers the project's folder on this computer with the service. */
  registerProjectCheckout: (
    projectId: string,
    registration: Pick<CheckoutRegistration, 'checkout' | 'repository'>,
  ) =>
    read<CheckoutBinding & { _id?: string }>(
      apiPath`/chat/conversations/project-checkouts/${projectId}`,
      errorWithDetails('Failed to connect project checkout'),
      jsonRequest('POST', registration),
    ),

  async hasProjectAccess(id: string): Promise<boolean> {
    const response = await apiFetch(apiPath`/projects/${id}`);
    if (response.ok) return true;
    // Here a refusal is an answer, not an error, so this method calls `apiFetch` directly. Other
    // failures, such as 500, must throw: returning false would present a temporary fault as lost
    // access.
    if (response.status === 403 || response.status === 404) return false;
    return errorWithStatus('Failed to reconcile project access')(response);
  },

  async updateProject(id: string, patch: object): Promise<Project> {
    const refusal = errorWithStatus('Failed to update project');
    return normalizeProject(await read(getLocalViewPath(id), refusal, jsonRequest('PATCH', patch)));
  },

  deleteProject: (id: string): Promise<void> =>
    deleteChatOrProject(id, async () => {
      const refusal = errorWithDetails('Failed to delete project');
      await send(apiPath`/projects/${id}`, { method: 'DELETE' }, refusal);
      // Runs only after the service has confirmed the deletion. If `send` throws, the user keeps
      // both the project and the unsent texts.
      getUnsentTexts().deleteTextsOfChat(composerDraftScopeKey(id, null));
    }),

  async leaveProject(id: string): Promise<void> {
    const refusal = errorWithMessage('Failed to leave project');
    await send(apiPath`/projects/${id}/membership`, { method: 'DELETE' }, refusal);
  },
};
