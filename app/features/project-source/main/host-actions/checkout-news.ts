import { createThrottle } from '../../../../../base/common/throttle';
import { watchGitFiles } from '../workspace/actions/watch-targets';
import type { ConversationGitCalls } from '../workspace/git-context';

/** Git changes several of its files for what is one step to the user. */
const STEP_MS = 1000;

/**
 * Whoever sees a chat's checkout from another computer looks anew with each change of the chat's record. That
 * is touched once after a look, as soon as git has changed something: who is still there looks again.
 */
export function createCheckoutNews({ updateConversationGitMetadata }: ConversationGitCalls) {
  const followed = new Set<string>();
  return async (conversationId: string, root: string): Promise<void> => {
    const look = `${conversationId} ${root}`;
    if (followed.has(look)) return;
    followed.add(look);
    const news = createThrottle(STEP_MS, () => {
      followed.delete(look);
      void watching.then((unwatch) => unwatch());
      // Without a connection nobody sees the checkout from elsewhere.
      updateConversationGitMetadata(conversationId, { metadata: {} }).catch(() => {});
    });
    const watching = watchGitFiles(root, news.ask);
    await watching;
  };
}
