import type { PermissionMode } from '../../runtime-link';
import { CloudRefusal, type CloudRequests } from '../cloud/cloud-requests';
import { type ModelSelection, readModelSelection } from '../models/model';
import { readPermissionMode } from './permission-rules';

/** What a turn needs to know of its conversation. */
export interface ConversationRecord {
  /** The folder that the conversation works in on this computer, as the service names it. */
  folder: string | null;
  /** Whether that folder is the conversation's own, and not only the project's. */
  isBound: boolean;
  isWorktree: boolean;
  /** The branch into which its work goes. */
  baseBranch: string | null;
  /** Its former host has left the project, and with him the files that are not merged. */
  hasWorkElsewhere: boolean;
  /** The repository's own checkout, where the folder is a worktree. */
  project: string | null;
  /** Of the project as everyone in it knows it. */
  projectId: string | null;
  /** What the project's owner wants its pages built with, in place of what the project came with. */
  uiLibrary: string | null;
  permissionMode: PermissionMode;
  modelSelection: ModelSelection | null;
}

type Fields = Record<string, unknown>;

function fields(value: unknown): Fields {
  return typeof value === 'object' && value !== null ? (value as Fields) : {};
}

function firstText(...values: unknown[]): string | null {
  const found = values.find((value) => typeof value === 'string' && value.trim() !== '');
  return typeof found === 'string' ? found : null;
}

/** The folder of the conversation's git binding; its own worktree where it has one. */
function boundFolder(git: Fields): string | null {
  return git.mode === 'worktree'
    ? firstText(git.worktree_path, git.resolved_project_path)
    : firstText(git.resolved_project_path, git.repo_root);
}

async function projectCheckout(requests: CloudRequests, conversation: Fields, signal: AbortSignal) {
  const device = firstText(fields(conversation.host_runtime).device_id);
  const project = firstText(conversation.project_id);
  if (!device || !project) return null;
  const path = `/projects/devices/${encodeURIComponent(device)}/checkouts`;
  const checkouts: unknown = await requests.json({ path, signal });
  const found = Array.isArray(checkouts)
    ? checkouts.map(fields).find((checkout) => checkout.project_id === project)
    : undefined;
  return firstText(found?.local_path);
}

async function chosenUiLibrary(requests: CloudRequests, projectId: string, signal: AbortSignal) {
  const path = `/projects/${encodeURIComponent(projectId)}/foundation-policy`;
  try {
    const policy = await requests.json({ path, signal });
    return firstText(fields(policy.foundation_exception).requested_library_or_stack);
  } catch (error) {
    // A service without this choice, or a project that was left.
    if (error instanceof CloudRefusal && error.status < 500) return null;
    throw error;
  }
}

export async function readConversation(
  requests: CloudRequests,
  conversationId: string,
  signal: AbortSignal,
): Promise<ConversationRecord> {
  const path = `/chat/conversations/${encodeURIComponent(conversationId)}`;
  const conversation = await requests.json({ path, signal });
  const metadata = fields(conversation.metadata);
  const git = fields(metadata.git);
  const bound = boundFolder(git);
  const projectId = firstText(conversation.project_id);
  const [uiLibrary, folder] = await Promise.all([
    projectId && chosenUiLibrary(requests, projectId, signal),
    bound ??
      firstText(fields(conversation.host_runtime).workspace_path) ??
      projectCheckout(requests, conversation, signal),
  ]);
  return {
    isBound: bound !== null,
    isWorktree: git.mode === 'worktree',
    baseBranch: firstText(git.base_branch),
    hasWorkElsewhere: metadata.has_work_elsewhere === true,
    project: firstText(git.repo_root),
    projectId,
    uiLibrary,
    folder,
    permissionMode: readPermissionMode(conversation.permission_mode) ?? 'ask_first',
    modelSelection: readModelSelection(conversation.model_selection),
  };
}
