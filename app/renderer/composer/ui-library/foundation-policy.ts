import { readChatApiError } from '../../services/cloud/errors/chat-api-error';
import type { Project } from '../../services/cloud/projects/project';
import { apiPath, errorWithDetails, read } from '../../services/cloud/request';
import {
  getWindowStorage,
  readStoredText,
  writeStoredText,
} from '../../services/navigation/window-storage';
import { apiFetch, jsonRequest } from '../../services/session/api-fetch';

export interface FoundationException {
  /** The UI library that was requested, or null for the default one. */
  requested_library_or_stack: string | null;
  [field: string]: unknown;
}

export interface FoundationPolicy {
  /** Whether the user may choose the project's UI library. */
  can_change: boolean;
  foundation_exception: FoundationException | null;
}

const createStorageKey = (projectId: string) => `vostrel.ui-library-choice.${projectId}`;

/**
 * Returns whether the user may choose the UI library, according to the service's last response. Before the first
 * response, assumes that users have this choice in their own projects, unless these were imported.
 */
export function canChooseProjectUiLibrary(
  projectId: string,
  loadedProject: Project | null,
): boolean {
  const lastAnswer = readStoredText(getWindowStorage('localStorage'), createStorageKey(projectId));
  if (lastAnswer) return lastAnswer !== 'no';
  return loadedProject?.project_origin !== 'imported' && loadedProject?.access_role !== 'member';
}

export async function loadFoundationPolicy(projectId: string): Promise<FoundationPolicy> {
  const policy = await readPolicy(projectId);
  writeStoredText(
    getWindowStorage('localStorage'),
    createStorageKey(projectId),
    policy.can_change ? 'yes' : 'no',
  );
  return policy;
}

/**
 * Asks the cloud service whether the user is allowed to choose the UI library. If the service doesn't support this
 * choice, the user isn't allowed to choose.
 */
async function readPolicy(projectId: string): Promise<FoundationPolicy> {
  const response = await apiFetch(apiPath`/projects/${projectId}/foundation-policy`);
  if (response.ok) return response.json();
  if ([404, 405].includes(response.status))
    return { can_change: false, foundation_exception: null };
  throw await readChatApiError(response, 'Could not load UI library settings.');
}

export const saveFoundationException = (
  projectId: string,
  sourceUserMessageId: string,
  library: string | null,
) =>
  read<FoundationException>(
    apiPath`/projects/${projectId}/foundation-exception`,
    errorWithDetails('Could not save the UI library choice.'),
    jsonRequest('PUT', {
      source_user_message_id: sourceUserMessageId,
      requested_library_or_stack: library,
      reason: library
        ? 'Owner confirmed the requested UI library in the app'
        : 'Owner chose the shadcn foundation in the app',
    }),
  );
