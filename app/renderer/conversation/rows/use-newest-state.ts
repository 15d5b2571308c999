import { useLayoutEffect, useState } from 'react';
import type { ConversationActorState } from '../actor/actor-state';
import type { ConversationThreadStore } from '../thread/chat-thread';

/**
 * Returns the latest state of the conversation. While `isFollowed`, each change updates the component, even new text in
 * a growing answer.
 */
export function useNewestState(
  { readState, subscribe }: Pick<ConversationThreadStore, 'readState' | 'subscribe'>,
  isFollowed: boolean,
): ConversationActorState {
  const [state, setState] = useState(readState);
  useLayoutEffect(() => {
    if (!isFollowed) return;
    const follow = () => setState(readState());
    follow();
    return subscribe(follow);
  }, [isFollowed, readState, subscribe]);
  return state;
}
