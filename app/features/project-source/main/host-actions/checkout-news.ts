import { createThrottle } from '../../../../../base/common/throttle';
import { watchGitFiles } from '../workspace/actions/watch-targets';
import type { ConversationGitCalls } from '../workspace/git-context';

/** Combines the changes to several of git's files, because they belong to one step of the user. */
const STEP_MS = 1000;

/**
 * Returns a function that tells collaborators when git next changes a checkout. Their windows read the checkout again
 * whenever the chat's record changes, so this updates the record once, without changing its content. Reading the
 * checkout then calls the function again.
 */
export function createCheckoutNews({ updateConversationGitMetadata }: ConversationGitCalls) {
  const watched = new Set<string>();
  return async (conversationId: string, root: string): Promise<void> => {
    const key = `${conversationId} ${root}`;
    if (watched.has(key)) return;
    watched.add(key);
    const notification = createThrottle(STEP_MS, () => {
      watched.delete(key);
      void watching.then((unwatch) => unwatch());
      // Without a connection, nobody sees the checkout from another computer.
      updateConversationGitMetadata(conversationId, { metadata: {} }).catch(() => {});
    });
    const watching = watchGitFiles(root, notification.ask);
    await watching;
  };
}
