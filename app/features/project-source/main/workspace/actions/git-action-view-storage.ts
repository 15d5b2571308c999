import { isSameFolder } from '../../../../../../base/node/canonical-path';
import type { ConversationRecord } from '../../../contract/conversation-record';
import type { GitActionView } from '../../../contract/git-actions';
import type { ConversationGitCalls } from '../git-context';
import { persistBuiltGitActionMetadata } from './conversation-metadata';
import { readGitActionViewForProject, type ViewReadOptions } from './git-action-view';
import { prInfoFromPullRequestMetadata } from './pull-request-metadata';

export interface BuiltView {
  view: GitActionView;
  conversation: ConversationRecord | null;
}

/** Looks at a conversation's checkout, and stores what that proves about the conversation. */
export async function readPersistedGitActionView(
  projectPath: string,
  conversation: ConversationRecord | null,
  {
    conversations,
    mayStore = () => true,
    knownPullRequest = prInfoFromPullRequestMetadata(conversation?.metadata?.pull_request),
    ...look
  }: Omit<ViewReadOptions, 'existingGitMetadata'> & {
    conversations: ConversationGitCalls;
    /** Asked once the look is over. */
    mayStore?: () => boolean;
  },
): Promise<BuiltView> {
  const stored = conversation?.metadata?.git;
  // While a chat moves to another checkout, the panel still looks at the one that it has left.
  const isOfCheckout = stored && isSameFolder(stored.resolved_project_path, projectPath);
  const existingGitMetadata = isOfCheckout ? stored : null;
  const read = await readGitActionViewForProject(projectPath, {
    ...look,
    existingGitMetadata,
    knownPullRequest,
  });
  const view = read.snapshot;
  if (!mayStore()) return { view, conversation };
  // The view is as good without it.
  const latest = await persistBuiltGitActionMetadata(
    conversation,
    read,
    projectPath,
    conversations,
  ).catch(() => conversation);
  return { view, conversation: latest };
}
