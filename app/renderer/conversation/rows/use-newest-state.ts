import { useLayoutEffect, useState } from 'react';
import type { ConversationActorState } from '../actor/actor-state';
import type { ConversationThreadStore } from '../thread/chat-thread';

/**
 * Returns the latest state of the conversation. With `subscribesToChanges`, the component is rendered after each
 * change, even for new text in a growing answer.
 */
export function useLatestConversationState(
  { readState, subscribe }: Pick<ConversationThreadStore, 'readState' | 'subscribe'>,
  subscribesToChanges: boolean,
): ConversationActorState {
  const [state, setState] = useState(readState);
  useLayoutEffect(() => {
    if (!subscribesToChanges) return;
    const follow = () => setState(readState());
    follow();
    return subscribe(follow);
  }, [subscribesToChanges, readState, subscribe]);
  return state;
}
