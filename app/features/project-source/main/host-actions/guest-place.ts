import type { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import type { GuestPlace } from '../../../../../base/common/guest-permissions';
import { isSameFolder } from '../../../../../base/node/canonical-path';
import { isChatWorktree, isGuestWorktree, projectOfWorktree } from '../../../../../base/node/git';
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
  place: GuestPlace;
  /** Where the operation works; null where it has no business. */
  root: string | null;
}

/** From which a chat that has no place yet gets its worktree. */
function projectOf(
  { host_runtime }: ConversationRecord,
  { isProjectRootRegistered }: GuestPlaceServices,
): string | null {
  const folder = host_runtime?.workspace_path;
  return folder && isFolder(folder) && isProjectRootRegistered(folder) ? folder : null;
}

/**
 * Where a guest's request leads. Only what is stored of the chat counts: the folder in which the host
 * has looked around for it is not the chat's.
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
  const lost = git.resolved_project_path;
  const bound = await withValidatedPersistedGitProjectBinding(git, roots, async () => {});
  if (!bound.success) {
    // A lost worktree comes back with the next change.
    const isLost = bound.code === 'WORKTREE_MISSING' && isChatWorktree(lost);
    if (isLost && operationName === 'project.ensure_coding_worktree') {
      return { place: 'chat_worktree', root: lost };
    }
    if (isLost && isFolder(projectOfWorktree(lost))) return nowhere;
    // The chat's work may be there all the same: nobody shall read that there is none.
    throw new Error(OUT_OF_REACH);
  }
  const isChoice = operationName === 'project.manage_conversation_worktree';
  const named = textOf(payload, isChoice ? 'path' : 'workspacePath');
  const path = named ? (await findCheckout(bound.projectPath, named)).path : bound.projectPath;
  const left = (worktrees?.items ?? []).map((item) => item.path).filter(isChatWorktree);
  const own = [bound.projectPath, ...left];
  if (!own.some((folder) => isSameFolder(folder, path))) return { place: 'elsewhere', root: null };
  if (!isChatWorktree(path)) return { place: 'project_folder', root: path };
  return { place: (await isGuestWorktree(path)) ? 'guest_worktree' : 'chat_worktree', root: path };
}
