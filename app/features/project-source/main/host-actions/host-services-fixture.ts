import type { ConversationRecord } from '../../contract/conversation-record';
import { readProjectRoot } from '../files/trusted-project-root';
import { hasExternalRemote } from '../publishing/external-remotes';
import type { GenerateCommitDraft } from '../workspace/actions/draft-commit';
import { ConversationFolders } from '../workspace/conversation-folders';
import { GitContextService } from '../workspace/observation/git-context-service';
import type { PullRequestService } from '../workspace/observation/pull-requests';
import type { HostOperationServices } from './host-operation-router';

interface HostedChat {
  /** The folders in which agents may work. */
  registered: Set<string>;
  read: () => ConversationRecord;
  write: (next: ConversationRecord) => void;
  pullRequests?: PullRequestService;
  generateCommitDraft?: GenerateCommitDraft;
}

export function createHostServices({
  registered,
  read,
  write,
  pullRequests,
  generateCommitDraft = async () => ({ message: 'Drafted' }),
}: HostedChat): HostOperationServices {
  const isProjectRootRegistered = (path: string) => registered.has(path);
  return {
    isProjectRootRegistered,
    authorizeProjectRoot: async (path) => registered.has(path),
    getAllowedProjectRoots: () => [...registered].flatMap((path) => readProjectRoot(path) ?? []),
    registerProjectRoot: async (path) => registered.add(path),
    unregisterProjectRoot: async (path) => registered.delete(path),
    gitContextService: new GitContextService({ isProjectRootRegistered, pullRequests }),
    generateCommitDraft,
    isSent: hasExternalRemote,
    folders: new ConversationFolders(),
    conversations: {
      fetchConversationForPromptContext: async () => read(),
      updateConversationGitMetadata: async (_id, { metadata }) => {
        write({ ...read(), metadata: { ...read().metadata, ...metadata } });
        return read();
      },
    },
  };
}
