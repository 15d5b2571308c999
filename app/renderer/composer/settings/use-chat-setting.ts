import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';
import { getErrorMessage } from '../../../../base/common/message-of';
import type { ConversationChange } from '../../conversation/records/conversation-metadata';
import { useLatest } from '../../kit/use-latest';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { isNoResponseError } from '../../services/cloud/errors/failure-text';
import { SettingChoice } from './setting-choice';

export interface ChatSettingPage {
  /** Null for a new chat, which has no conversation yet. */
  conversationId: string | null;
  /** Null until it is loaded. */
  conversation: Conversation | null;
  setConversation(change: ConversationChange): void;
  /** Shows an error. Null hides the last one. */
  showError(message: string | null): void;
}

interface ChatSettingInputs<Value> extends ChatSettingPage {
  /** The setting's value in the conversation's record. For a new chat, this is the default. */
  stored: Value;
  isSameValue?(a: Value, b: Value): boolean;
  /** Stores the value as the default for new chats. */
  saveAsDefaultForNewChats?(value: Value): void;
  /** Saves the value in the conversation. The loaded conversation is updated before the returned promise resolves. */
  save(conversationId: string, value: Value, before: Value): Promise<void>;
  /** Shown to the user if an error has no message of its own. */
  defaultErrorMessage: string;
}

interface HeldChoice<Value> {
  conversationId: string | null;
  choice: SettingChoice<Value>;
  /** The value that the user chose for a new chat, before its conversation was created. */
  ofNewChat?: Value;
}

/** Manages a setting of a chat. A choice is shown immediately, and reverted if it can't be saved. */
export function useChatSetting<Value>({
  conversationId: idInUrl,
  conversation,
  stored,
  isSameValue = Object.is,
  saveAsDefaultForNewChats,
  save,
  showError,
  defaultErrorMessage,
}: ChatSettingInputs<Value>) {
  // The conversation of a new chat can be loaded before the page's URL contains its id.
  const conversationId = idInUrl ?? conversation?.id ?? null;
  const [held, setHeld] = useState<HeldChoice<Value>>(() => ({
    conversationId,
    choice: new SettingChoice(),
  }));
  if (held.conversationId !== conversationId) {
    const ofNewChat = held.conversationId ? undefined : held.choice.getSnapshot().chosen;
    setHeld({ conversationId, choice: new SettingChoice(), ofNewChat });
  }
  const { choice } = held;
  const shown = useLatest(conversationId);
  const { chosen = stored, isSaving } = useSyncExternalStore(choice.subscribe, choice.getSnapshot);

  /** Saves the chosen value of the setting. Returns whether the setting has changed. */
  const choose = async (value: Value): Promise<boolean> => {
    const { chosen: before = stored } = choice.getSnapshot();
    if (isSameValue(value, before)) return false;
    showError(null);
    if (!conversationId) {
      choice.keep(value);
      saveAsDefaultForNewChats?.(value);
      return true;
    }
    try {
      return await choice.save(value, stored, async (held) => {
        if (isSameValue(value, held)) return false;
        await save(conversationId, value, held);
        return true;
      });
    } catch (error) {
      console.error(defaultErrorMessage, error);
      const reason = isNoResponseError(error) ? '' : getErrorMessage(error);
      // Shows the error only if the user hasn't opened another chat in the meantime.
      if (shown() === conversationId) showError(reason || defaultErrorMessage);
      return false;
    }
  };

  const applyChoiceOfNewChat = useEffectEvent(({ ofNewChat }: HeldChoice<Value>) => {
    if (ofNewChat !== undefined) void choose(ofNewChat);
  });
  // Once the conversation has been created, save the value that the user chose in the meantime.
  useEffect(() => applyChoiceOfNewChat(held), [held]);

  return { value: chosen, isSaving, choose };
}
