import { useLayoutEffect, useState } from 'react';
import type { ConversationActorState } from '../actor/actor-state';
import type { ConversationThreadStore } from '../thread/chat-thread';

/** What is known of the conversation, with each word of an answer that grows while that is followed. */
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
