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
import { textOf } from './host-operation';

const OUT_OF_REACH =
  'The folder of this chat can’t be opened on the host’s computer. Ask its owner to look there.';

export interface GuestPlaceServices {
  conversations: Pick<ConversationGitCalls, 'fetchConversationForPromptContext'>;
  getAllowedProjectRoots: () => Iterable<AllowedRoot>;
  isProjectRootRegistered: (path: string) => boolean;
}

export interface FoundPlace {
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
 * Finds the folder to which a collaborator's request refers. Only a stored checkout belongs to the chat, and not the
 * project folder in which the host's agent has only read files.
 */
export async function findGuestPlace(
  { conversationId, operationName, payload = {} }: HostActionRequest,
  services: GuestPlaceServices,
): Promise<FoundPlace> {
  const nowhere: FoundPlace = { place: 'none', root: null };
  const conversation =
    await services.conversations.fetchConversationForPromptContext(conversationId);
  if (!conversation) return nowhere;
  const { git, worktrees } = conversation.metadata ?? {};
  if (operationName === 'project.provision_worktree' && !git) {
    return { place: 'none', root: textOf(payload, 'projectPath') || null };
  }
  if (!git) return { place: 'none', root: projectOf(conversation, services) };

  const roots = services.getAllowedProjectRoots();
  const storedPath = git.resolved_project_path;
  const bound = await withValidatedPersistedGitProjectBinding(git, roots, async () => {});
  if (!bound.success) {
    // Before the next change, the chat gets its deleted worktree back.
    const isLost = bound.code === 'WORKTREE_MISSING' && isChatWorktree(storedPath);
    if (isLost && operationName === 'project.ensure_coding_worktree') {
      return { place: 'chat_worktree', root: storedPath };
    }
    if (isLost && isFolder(getProjectFolderOfWorktree(storedPath))) return nowhere;
    // The chat's changes may still exist, so the collaborator gets an error instead of an empty list.
    throw new Error(OUT_OF_REACH);
  }
  const isChoice = operationName === 'project.manage_conversation_worktree';
  const requestedPath = textOf(payload, isChoice ? 'path' : 'workspacePath');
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
