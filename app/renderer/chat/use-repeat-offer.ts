/*
 * Marks the chat in `unheardChats` while `isUnheard` holds, and returns an alert when
 * `modelForRepeat` finds a model for a marked chat. The mark outlasts the condition that set it,
 * so the offer can still appear after the providers have changed. Both answers to the alert delete
 * the mark.
 */
import { useEffect, useState } from 'react';
import type { ChatAlert } from './chat-alerts';
import { latestPrompt } from './latest-user-turn';
import { isUnheard, modelForRepeat } from './repeat-offer';
import { unheardChats } from './unheard-chats';
import type { ChatSession } from './use-chat-session';

/** Offers the last prompt again to the first AI that is connected after it. */
export function useRepeatOffer(
  { thread, liveRows, parts, pendingTurn, runtime }: ChatSession,
  providers: Parameters<typeof isUnheard>[0]['providers'],
  fillIn: (prompt: string) => void,
): ChatAlert | null {
  // The count itself isn't read. Raising it renders the hook again, because deleting an entry from
  // `unheardChats` changes no React state.
  const [, setAnswered] = useState(0);
  const chatId = thread.conversation?.id;
  // The AIs of a chat's host are his own to connect.
  const prompt = runtime.isCollaboratorConversation ? null : latestPrompt(liveRows);
  const facts = {
    selection: parts.model.modelSelection,
    providers,
    prompt,
    isTurnActive: thread.stoppableCommandId !== null || pendingTurn !== null,
  };
  const isUnheardNow = isUnheard(facts);
  useEffect(() => {
    if (chatId && isUnheardNow) unheardChats.add(chatId);
  }, [chatId, isUnheardNow]);

  const model = modelForRepeat(facts);
  if (!model || !chatId || !prompt || !unheardChats.has(chatId)) return null;
  const forget = () => {
    unheardChats.delete(chatId);
    setAnswered((count) => count + 1);
  };
  return {
    id: 'repeat-offer',
    message: 'No AI has read your last prompt. Now one can.',
    tone: 'info',
    loading: false,
    onDismiss: forget,
    action: {
      label: 'Ask again',
      onClick() {
        forget();
        // With the automatic choice active, the selected model is left alone. Otherwise the change
        // is started, and the prompt is filled in without waiting for it.
        if (!parts.auto.option?.active) void parts.model.handleModelChange(model);
        fillIn(prompt);
      },
    },
  };
}
