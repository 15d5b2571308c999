import { isSameFolder } from '../../../../../../base/node/canonical-path';
import { isMadeForConversation } from '../../../../../../base/node/git';
import type { ConversationRecord } from '../../../contract/conversation-record';
import { detectDefaultBranch } from '../default-branch';
import type { ConversationGitCalls } from '../git-context';
import type { Checkout } from './checkout';
import { WORKTREE_BRANCH_PREFIX } from './worktree-names';

export interface ProjectConversationCalls extends ConversationGitCalls {
  fetchConversationsOfProject(projectId: string): Promise<ConversationRecord[]>;
}

const folderOf = ({ metadata, host_runtime }: ConversationRecord) =>
  metadata?.git?.resolved_project_path ?? host_runtime?.workspace_path;

const isBefore = (one: ConversationRecord, other: ConversationRecord): boolean => {
  const [first = '', second = ''] = [one.created_at, other.created_at];
  return first < second || (first === second && String(one.id) < String(other.id));
};

/** Of the conversations that are bound to one folder, the first keeps it. */
export const isTakenByOther = (
  folder: string,
  conversation: ConversationRecord,
  all: readonly ConversationRecord[],
): boolean =>
  all.some(
    (other) =>
      other.id !== conversation.id &&
      other.status !== 'archived' &&
      other.host_runtime?.device_id === conversation.host_runtime?.device_id &&
      isSameFolder(folderOf(other), folder) &&
      isBefore(other, conversation),
  );

/** Whether a worktree of its own is due, and whether the changes of the folder before come along. */
export type CodingPlace = 'here' | 'worktree-with-changes' | 'worktree';

/**
 * Where a conversation may change files. The user's own folder is left alone on the default branch and
 * on none, and is never shared by two conversations: what has changed there is the work of the first.
 */
export async function findCodingPlace(
  { path, branch }: Checkout,
  conversation: ConversationRecord,
  { fetchConversationsOfProject }: ProjectConversationCalls,
): Promise<CodingPlace> {
  const isOwnWorktree = isMadeForConversation(path);
  if (isOwnWorktree && (branch === 'HEAD' || branch.startsWith(WORKTREE_BRANCH_PREFIX))) {
    return 'here';
  }
  // Where no branch is known as the default one, this may be it.
  if (branch === 'HEAD' || branch === ((await detectDefaultBranch(path)) ?? branch)) {
    return 'worktree-with-changes';
  }
  if (isOwnWorktree || !conversation.project_id) return 'here';
  const all = await fetchConversationsOfProject(conversation.project_id);
  return isTakenByOther(path, conversation, all) ? 'worktree' : 'here';
}
