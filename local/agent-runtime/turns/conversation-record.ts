import type { PermissionMode } from '../../runtime-link';
import { CloudRefusal, type CloudRequests } from '../cloud/cloud-requests';
import { type ModelSelection, parseModelSelection } from '../models/model';
import { readPermissionMode } from './permission-rules';

/** The properties of a conversation that a turn needs. */
export interface ConversationRecord {
  /** The folder on this computer in which the conversation works, according to the cloud service. */
  folder: string | null;
  /** Whether the conversation was given a folder to change files in. Otherwise, it can only read the project folder. */
  isBound: boolean;
  isWorktree: boolean;
  /** The branch that the conversation's work will be merged into. */
  baseBranch: string | null;
  /**
   * Whether the chat has unmerged changes that exist only on the computer of a former host, who has left the project.
   */
  hasWorkElsewhere: boolean;
  /** The main checkout of the repository. It differs from `folder` if that is a worktree. */
  project: string | null;
  /** The project's ID in the cloud service, which is the same for all members. */
  projectId: string | null;
  /** The UI library that the owner has chosen for new pages, instead of the one that the project already used. */
  uiLibrary: string | null;
  permissionMode: PermissionMode;
  modelSelection: ModelSelection | null;
}

type Fields = Record<string, unknown>;

function toRecord(value: unknown): Fields {
  return typeof value === 'object' && value !== null ? (value as Fields) : {};
}

function firstText(...values: unknown[]): string | null {
  const found = values.find((value) => typeof value === 'string' && value.trim() !== '');
  return typeof found === 'string' ? found : null;
}

/** Returns the folder that was assigned to the conversation, or null if there is none. */
function getAssignedFolder(git: Fields): string | null {
  return git.mode === 'worktree'
    ? firstText(git.worktree_path, git.resolved_project_path)
    : firstText(git.resolved_project_path, git.repo_root);
}

/** Returns the folder of the conversation's project on its host computer, or null if there is none. */
async function projectCheckout(requests: CloudRequests, conversation: Fields, signal: AbortSignal) {
  const deviceId = firstText(toRecord(conversation.host_runtime).device_id);
  const projectId = firstText(conversation.project_id);
  if (!deviceId || !projectId) return null;
  const path = `/projects/devices/${encodeURIComponent(deviceId)}/checkouts`;
  const response: unknown = await requests.json({ path, signal });
  const checkouts = Array.isArray(response) ? response.map(toRecord) : [];
  const checkout = checkouts.find(({ project_id }) => project_id === projectId);
  return firstText(checkout?.local_path);
}

async function chosenUiLibrary(requests: CloudRequests, projectId: string, signal: AbortSignal) {
  const path = `/projects/${encodeURIComponent(projectId)}/foundation-policy`;
  try {
    const policy = await requests.json({ path, signal });
    return firstText(toRecord(policy.foundation_exception).requested_library_or_stack);
  } catch (error) {
    if (error instanceof CloudRefusal && error.status < 500) return null;
    throw error;
  }
}

/** Requests a conversation from the cloud service, and returns the properties that a turn needs. */
export async function readConversation(
  requests: CloudRequests,
  conversationId: string,
  signal: AbortSignal,
): Promise<ConversationRecord> {
  const path = `/chat/conversations/${encodeURIComponent(conversationId)}`;
  const conversation = await requests.json({ path, signal });
  const metadata = toRecord(conversation.metadata);
  const git = toRecord(metadata.git);
  const assignedFolder = getAssignedFolder(git);
  const hostFolder = firstText(toRecord(conversation.host_runtime).workspace_path);
  const projectId = firstText(conversation.project_id);
  const [uiLibrary, folder] = await Promise.all([
    projectId && chosenUiLibrary(requests, projectId, signal),
    assignedFolder ?? hostFolder ?? projectCheckout(requests, conversation, signal),
  ]);
  return {
    isBound: assignedFolder !== null,
    isWorktree: git.mode === 'worktree',
    baseBranch: firstText(git.base_branch),
    hasWorkElsewhere: metadata.has_work_elsewhere === true,
    project: firstText(git.repo_root),
    projectId,
    uiLibrary,
    folder,
    permissionMode: readPermissionMode(conversation.permission_mode) ?? 'ask_first',
    modelSelection: parseModelSelection(conversation.model_selection),
  };
}
