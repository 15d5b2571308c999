import type { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import type { ChatFolderKind } from '../../../../../base/common/collaborator-permissions';
import { isSameFolder } from '../../../../../base/node/canonical-path';
import {
  getProjectFolderOfWorktree,
  isChatWorktree,
  isCollaboratorWorktree,
} from '../../../../../base/node/git';
import { isFolder } from '../../../../../base/node/is-folder';
import type { ConversationRecord } from '../../contract/conversation-record';
import type { AllowedRoot } from '../files/allowed-roots';
import { withValidatedPersistedGitProjectBinding } from '../workspace/actions/validate-binding';
import type { ConversationGitCalls } from '../workspace/git-context';
import { findCheckout } from '../workspace/worktrees/checkout';
import { getText } from './host-operation';

const OUT_OF_REACH =
  'This chat’s folder can’t be opened on the host’s computer. Ask the host to check it.';

export interface GuestPlaceServices {
  conversations: Pick<ConversationGitCalls, 'fetchConversationForPromptContext'>;
  getAllowedProjectRoots: () => Iterable<AllowedRoot>;
  isProjectRootRegistered: (path: string) => boolean;
}

export interface RequestedFolder {
  place: ChatFolderKind;
  /** The folder in which the operation runs, or null if it isn't allowed in any. */
  root: string | null;
}

/** Returns the project folder from which a new chat gets its worktree, or null if it isn't trusted. */
function projectOf(
  { host_runtime }: ConversationRecord,
  { isProjectRootRegistered }: GuestPlaceServices,
): string | null {
  const folder = host_runtime?.workspace_path;
  return folder && isFolder(folder) && isProjectRootRegistered(folder) ? folder : null;
}

/**
 * Finds the folder to which a collaborator's request refers. Without a stored checkout, the chat has no folder of its
 * own: the host's agent may only have read files in the project folder.
 */
export async function findRequestedFolder(
  { conversationId, operationName, payload = {} }: HostActionRequest,
  services: GuestPlaceServices,
): Promise<RequestedFolder> {
  const nowhere: RequestedFolder = { place: 'none', root: null };
  const conversation =
    await services.conversations.fetchConversationForPromptContext(conversationId);
  if (!conversation) return nowhere;
  const { git, worktrees } = conversation.metadata ?? {};
  if (operationName === 'project.provision_worktree' && !git) {
    return { place: 'none', root: getText(payload, 'projectPath') || null };
  }
  if (!git) return { place: 'none', root: projectOf(conversation, services) };

  const roots = services.getAllowedProjectRoots();
  const storedPath = git.resolved_project_path;
  const bound = await withValidatedPersistedGitProjectBinding(git, roots, async () => {});
  if (!bound.success) {
    // If the chat's worktree was deleted, `project.ensure_coding_worktree` restores it.
    const isLost = bound.code === 'WORKTREE_MISSING' && isChatWorktree(storedPath);
    if (isLost && operationName === 'project.ensure_coding_worktree') {
      return { place: 'chat_worktree', root: storedPath };
    }
    if (isLost && isFolder(getProjectFolderOfWorktree(storedPath))) return nowhere;
    // Throws instead of reporting that there are no changes, because the chat's changes may still exist.
    throw new Error(OUT_OF_REACH);
  }
  const isChoice = operationName === 'project.manage_conversation_worktree';
  const requestedPath = getText(payload, isChoice ? 'path' : 'workspacePath');
  const path = requestedPath
    ? (await findCheckout(bound.projectPath, requestedPath)).path
    : bound.projectPath;
  const former = (worktrees?.items ?? []).map((item) => item.path).filter(isChatWorktree);
  const own = [bound.projectPath, ...former];
  if (!own.some((folder) => isSameFolder(folder, path))) return { place: 'elsewhere', root: null };
  if (!isChatWorktree(path)) return { place: 'project_folder', root: path };
  return {
    place: (await isCollaboratorWorktree(path)) ? 'guest_worktree' : 'chat_worktree',
    root: path,
  };
}
