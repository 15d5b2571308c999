/*
 * Builds the services that host operations run against from a plain set of folders and two
 * callbacks that read and write one conversation. The set is shared, not copied: registering or
 * unregistering a folder changes the caller's own set, and the check handed to the Git context
 * service sees that change at once. The conversation stays with the caller, so a fetch calls
 * `read` again and an update goes through `write`.
 */
import type { ConversationRecord } from '../../contract/conversation-record';
import { readRealPathAndInode } from '../files/trusted-project-root';
import { hasExternalRemote } from '../publishing/external-remotes';
import type { GenerateCommitDraft } from '../workspace/actions/suggest-commit-message';
import { ConversationFolders } from '../workspace/conversation-folders';
import { GitContextService } from '../workspace/observation/git-context-service';
import type { PullRequestService } from '../workspace/observation/pull-requests';
import type { HostOperationServices } from './host-operation-router';

interface HostOperationTestSetup {
  /** The folders in which agents may work. */
  allowedFolders: Set<string>;
  read: () => ConversationRecord;
  write: (next: ConversationRecord) => void;
  pullRequests?: PullRequestService;
  generateCommitDraft?: GenerateCommitDraft;
}

export function createHostOperationServices({
  allowedFolders,
  read,
  write,
  pullRequests,
  generateCommitDraft = async () => ({ message: 'Drafted' }),
}: HostOperationTestSetup): HostOperationServices {
  const isProjectRootRegistered = (path: string) => allowedFolders.has(path);
  return {
    isProjectRootRegistered,
    authorizeProjectRoot: async (path) => allowedFolders.has(path),
    // A folder for which the lookup gives null or undefined adds nothing, so this list can be
    // shorter than the set.
    getAllowedProjectRoots: () =>
      [...allowedFolders].flatMap((path) => readRealPathAndInode(path) ?? []),
    registerProjectRoot: async (path) => allowedFolders.add(path),
    unregisterProjectRoot: async (path) => allowedFolders.delete(path),
    gitContextService: new GitContextService({ isProjectRootRegistered, pullRequests }),
    generateCommitDraft,
    isSent: hasExternalRemote,
    folders: new ConversationFolders(),
    conversations: {
      fetchConversationForPromptContext: async () => read(),
      updateConversationGitMetadata: async (_id, { metadata }) => {
        // Merges one level deep: stored `{ a: 1, b: 2 }` updated with `{ b: 3 }` becomes `{ a: 1,
        // b: 3 }`. The id is ignored because there is only one conversation.
        write({ ...read(), metadata: { ...read().metadata, ...metadata } });
        return read();
      },
    },
  };
}
