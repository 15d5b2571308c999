import { useEffect } from 'react';
import { useLatest } from '../kit/use-latest';
import type { ChatActions } from '../screen-interfaces';
import type { ChatPageProps } from './chat-page-props';

/** Gives the side panel access to functions of the open chat. */
export function usePublishChatActions(
  { chatReachChannel }: Pick<ChatPageProps, 'chatReachChannel'>,
  chatActions: ChatActions,
): void {
  const latest = useLatest(chatActions);
  const { pageMarking } = chatActions;
  useEffect(() => {
    chatReachChannel.publish({
      pageMarking,
      prefillPrompt: (text) => latest().prefillPrompt(text),
      askAgent: (prompt) => latest().askAgent(prompt),
      isAgentBusy: () => latest().isAgentBusy(),
      addSelectedTextPill: (passage) => latest().addSelectedTextPill(passage),
    });
    return () => chatReachChannel.publish(null);
  }, [chatReachChannel, latest, pageMarking]);
}
