/*
 * Publishes one set of chat functions to a store, and null as soon as the chat is unmounted or the
 * set is replaced.
 */
import { useEffect } from 'react';
import { useLatest } from '../kit/use-latest';
import type { ChatActions } from '../screen-interfaces';
import type { ChatPageProps } from './chat-page-props';

/** Gives the side panel access to functions of the open chat. */
export function useExposeChatActionsToSidePanel(
  { chatActionsStore }: Pick<ChatPageProps, 'chatActionsStore'>,
  chatActions: ChatActions,
): void {
  const latest = useLatest(chatActions);
  const { pageMarking } = chatActions;
  useEffect(() => {
    chatActionsStore.publish({
      pageMarking,
      // Looks up the function when it is called, so a later render's version is used without
      // publishing the set again.
      prefillPrompt: (text) => latest().prefillPrompt(text),
      askAgent: (prompt) => latest().askAgent(prompt),
      isAgentBusy: () => latest().isAgentBusy(),
      addSelectedTextPill: (passage) => latest().addSelectedTextPill(passage),
    });
    return () => chatActionsStore.publish(null);
  }, [chatActionsStore, latest, pageMarking]);
}
