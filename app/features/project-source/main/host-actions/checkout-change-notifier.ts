import { createThrottle } from '../../../../../base/common/throttle';
import { watchGitFiles } from '../workspace/actions/watch-targets';
import type { ConversationGitCalls } from '../workspace/git-context';

const STEP_MS = 1000;

/** Returns a function that watches a checkout until git changes it, and then notifies collaborators once. */
export function createCheckoutChangeNotifier({
  updateConversationGitMetadata,
}: ConversationGitCalls) {
  const watched = new Set<string>();
  return async (conversationId: string, root: string): Promise<void> => {
    const key = `${conversationId} ${root}`;
    if (watched.has(key)) return;
    watched.add(key);
    // Waits for a moment, because git usually changes several files at once.
    const notification = createThrottle(STEP_MS, () => {
      watched.delete(key);
      void watching.then((unwatch) => unwatch());
      // Sends an empty update, so that the cloud service notifies the chat's collaborators.
      updateConversationGitMetadata(conversationId, { metadata: {} }).catch(() => {});
    });
    const watching = watchGitFiles(root, notification.ask);
    await watching;
  };
}
