import { isSameFolder } from '../../../../../../base/node/canonical-path';
import type { ConversationRecord } from '../../../contract/conversation-record';
import type { GitActionView } from '../../../contract/git-actions';
import type { ConversationGitCalls } from '../git-context';
import { persistBuiltGitActionMetadata } from './conversation-metadata';
import { readGitActionViewForProject, type ViewReadOptions } from './git-action-view';
import { getPullRequestInfoFromMetadata } from './pull-request-metadata';

export interface GitActionViewAndConversation {
  view: GitActionView;
  conversation: ConversationRecord | null;
}

/**
 * Reads the git state of a conversation's checkout for the git panel, and updates the conversation's metadata
 * accordingly.
 */
export async function refreshGitStatusForConversation(
  projectPath: string,
  conversation: ConversationRecord | null,
  {
    conversations,
    mayUpdateConversation = () => true,
    knownPullRequest = getPullRequestInfoFromMetadata(conversation?.metadata?.pull_request),
    ...readOptions
  }: Omit<ViewReadOptions, 'existingGitMetadata'> & {
    conversations: ConversationGitCalls;
    /** Called after the checkout was read. If it returns false, the conversation's metadata isn't updated. */
    mayUpdateConversation?: () => boolean;
  },
): Promise<GitActionViewAndConversation> {
  const stored = conversation?.metadata?.git;
  // Ignores the stored metadata if it describes another checkout. This happens while a chat is moved to a different
  // checkout and the panel still shows the previous one.
  const isOfCheckout = stored && isSameFolder(stored.resolved_project_path, projectPath);
  const existingGitMetadata = isOfCheckout ? stored : null;
  const read = await readGitActionViewForProject(projectPath, {
    ...readOptions,
    existingGitMetadata,
    knownPullRequest,
  });
  const view = read.snapshot;
  if (!mayUpdateConversation()) return { view, conversation };
  // Ignores a failure to store the metadata, because the view can still be shown.
  const latest = await persistBuiltGitActionMetadata(
    conversation,
    read,
    projectPath,
    conversations,
  ).catch(() => conversation);
  return { view, conversation: latest };
}
