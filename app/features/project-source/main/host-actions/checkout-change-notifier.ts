import { createThrottle } from '../../../../../base/common/throttle';
import { watchGitFiles } from '../workspace/actions/watch-targets';
import type { ConversationGitCalls } from '../workspace/git-context';

/**
 * The time in which several changes of git's files count as one, because a single git command changes several of them.
 */
const STEP_MS = 1000;

/**
 * Returns a function that watches a checkout until git changes it, and then notifies collaborators once. To notify
 * them, it saves the chat's record unchanged: their windows then read the checkout again, which starts the next watch.
 */
export function createCheckoutChangeNotifier({
  updateConversationGitMetadata,
}: ConversationGitCalls) {
  const watched = new Set<string>();
  return async (conversationId: string, root: string): Promise<void> => {
    const key = `${conversationId} ${root}`;
    if (watched.has(key)) return;
    watched.add(key);
    const notification = createThrottle(STEP_MS, () => {
      watched.delete(key);
      void watching.then((unwatch) => unwatch());
      // Notifies collaborators. A failure doesn't matter, because they can't see the checkout while this computer is
      // offline.
      updateConversationGitMetadata(conversationId, { metadata: {} }).catch(() => {});
    });
    const watching = watchGitFiles(root, notification.ask);
    await watching;
  };
}
