import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react';
import { messageOf } from '../../../../base/common/message-of';
import type { ConversationChange } from '../../conversation/records/conversation-metadata';
import { useLatest } from '../../kit/use-latest';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import { isUnanswered } from '../../services/cloud/errors/failure-text';
import { SettingChoice } from './setting-choice';

/** The chat page that a setting stands on. */
export interface ChatSettingPage {
  /** Null for a chat whose conversation will be made with the setting. */
  conversationId: string | null;
  /** Null until it is loaded. */
  conversation: Conversation | null;
  setConversation(change: ConversationChange): void;
  /** Null takes back what was shown before. */
  showError(message: string | null): void;
}

interface ChatSettingInputs<Value> extends ChatSettingPage {
  /** What the conversation's record says, or new chats begin with. */
  stored: Value;
  isSame?(one: Value, other: Value): boolean;
  /** Remembers it for other new chats. */
  keep?(value: Value): void;
  /** Once it has ended, the record holds the value. */
  save(conversationId: string, value: Value, before: Value): Promise<void>;
  /** For the user, when a failure has no words of its own. */
  failure: string;
}

interface HeldChoice<Value> {
  conversationId: string | null;
  choice: SettingChoice<Value>;
  /** What was chosen before the chat had its conversation. */
  ofNewChat?: Value;
}

/** A setting of one chat: shown at once, saved, and as it was before when it could not be saved. */
export function useChatSetting<Value>({
  conversationId: addressedId,
  conversation,
  stored,
  isSame = Object.is,
  keep,
  save,
  showError,
  failure,
}: ChatSettingInputs<Value>) {
  // The address of a new chat's page comes after its conversation.
  const conversationId = addressedId ?? conversation?.id ?? null;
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

  /** Answers whether the chat has it now, and had another one before. */
  const choose = async (value: Value): Promise<boolean> => {
    const { chosen: before = stored } = choice.getSnapshot();
    if (isSame(value, before)) return false;
    showError(null);
    if (!conversationId) {
      choice.keep(value);
      keep?.(value);
      return true;
    }
    try {
      return await choice.save(value, stored, async (held) => {
        if (isSame(value, held)) return false;
        await save(conversationId, value, held);
        return true;
      });
    } catch (error) {
      console.error(failure, error);
      // The user may have gone on to another chat.
      const reason = isUnanswered(error) ? '' : messageOf(error);
      if (shown() === conversationId) showError(reason || failure);
      return false;
    }
  };

  const takeAlong = useEffectEvent(({ ofNewChat }: HeldChoice<Value>) => {
    if (ofNewChat !== undefined) void choose(ofNewChat);
  });
  // The conversation may have been on its way already when the user chose.
  useEffect(() => takeAlong(held), [held]);

  return { value: chosen, isSaving, choose };
}
