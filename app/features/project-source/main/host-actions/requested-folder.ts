/*
 * Decides in which folder of the host's computer a collaborator's request runs, and what kind of
 * place that is. The stored git binding of the conversation is validated first, then the folder
 * named in the payload is looked up and accepted if it belongs to the chat. A refusal is a null
 * `root`; a binding that can't be used throws, unless the chat's worktree is merely missing and
 * can be restored.
 */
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
import { getTextOrEmpty } from './host-operation';

const OUT_OF_REACH =
  'This chat’s folder can’t be opened on the host’s computer. Ask the host whether the folder still exists.';

export interface CollaboratorFolderServices {
  conversations: Pick<ConversationGitCalls, 'fetchConversationForPromptContext'>;
  getAllowedProjectRoots: () => Iterable<AllowedRoot>;
  isProjectRootRegistered: (path: string) => boolean;
}

/**
 * A chat without a git binding has the place `none` but may still have a root, so `root` decides
 * whether an operation can run.
 */
export interface RequestedFolder {
  place: ChatFolderKind;
  /** The folder in which the operation runs, or null if it isn't allowed in any. */
  root: string | null;
}

/** Returns the project folder from which a new chat gets its worktree, or null if that folder isn't trusted. */
function findTrustedProjectFolder(
  { host_runtime }: ConversationRecord,
  { isProjectRootRegistered }: CollaboratorFolderServices,
): string | null {
  const folder = host_runtime?.workspace_path;
  // A stored folder that was deleted or is no longer registered counts as none.
  return folder && isFolder(folder) && isProjectRootRegistered(folder) ? folder : null;
}

export async function findFolderForCollaboratorRequest(
  { conversationId, operationName, payload = {} }: HostActionRequest,
  services: CollaboratorFolderServices,
): Promise<RequestedFolder> {
  const nowhere: RequestedFolder = { place: 'none', root: null };
  const conversation =
    await services.conversations.fetchConversationForPromptContext(conversationId);
  if (!conversation) return nowhere;
  const { git, worktrees } = conversation.metadata ?? {};
  if (!git) {
    const projectFolder =
      operationName === 'project.provision_worktree'
        ? getTextOrEmpty(payload, 'projectPath') || null
        : findTrustedProjectFolder(conversation, services);
    return { place: 'none', root: projectFolder };
  }

  const roots = services.getAllowedProjectRoots();
  const binding = await withValidatedPersistedGitProjectBinding(git, roots, async () => {});
  if (!binding.success) {
    const storedPath = git.resolved_project_path;
    // A missing folder that isn't a chat worktree doesn't count, because it can't be created again
    // from a project.
    const isWorktreeMissing = binding.code === 'WORKTREE_MISSING' && isChatWorktree(storedPath);
    // This operation restores the chat's worktree if it was deleted.
    if (isWorktreeMissing && operationName === 'project.ensure_coding_worktree') {
      // The returned folder doesn't exist yet at this point.
      return { place: 'chat_worktree', root: storedPath };
    }
    // While the project folder exists, the worktree can still be restored, so the request gets no
    // folder instead of the error.
    if (isWorktreeMissing && isFolder(getProjectFolderOfWorktree(storedPath))) return nowhere;
    throw new Error(OUT_OF_REACH);
  }

  const currentPath = binding.projectPath;
  const isSelection = operationName === 'project.manage_conversation_worktree';
  // The operation that manages worktrees names its target in another property than the others.
  const requestedPath = getTextOrEmpty(payload, isSelection ? 'path' : 'workspacePath');
  const checkout = requestedPath ? await findCheckout(currentPath, requestedPath) : null;
  // A request without a path, or with one for which no checkout is found, gets the chat's current
  // folder.
  const path = checkout?.path ?? currentPath;

  // The filter keeps a recorded project folder from being accepted as a former worktree. A project
  // folder passes if it is the chat's current folder.
  const formerWorktrees = (worktrees?.items ?? []).map((item) => item.path).filter(isChatWorktree);
  const chatFolders = [currentPath, ...formerWorktrees];
  const belongsToChat = chatFolders.some((folder) => isSameFolder(folder, path));
  if (!belongsToChat) return { place: 'elsewhere', root: null };
  if (!isChatWorktree(path)) return { place: 'project_folder', root: path };
  const isOfCollaborator = await isCollaboratorWorktree(path);
  return { place: isOfCollaborator ? 'guest_worktree' : 'chat_worktree', root: path };
}
