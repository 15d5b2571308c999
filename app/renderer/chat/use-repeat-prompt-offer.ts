/*
 * Remembers the ID of the latest prompt if the simulated AI answered it, and returns an alert once
 * `canRepeatPrompt` agrees. IDs of prompts are stored, not of chats, so an offer for an older
 * prompt ends when the user sends a new one.
 */
import { useEffect, useState } from 'react';
import type { ProviderAvailability } from '../services/cloud/credentials/model-selection';
import type { ChatAlert } from './chat-alerts';
import { findLatestUserRow } from './latest-user-turn';
import { canRepeatPrompt, wasPromptAnsweredBySimulatedAi } from './repeat-prompt-conditions';
import { promptsAnsweredWithoutAi } from './stored-prompt-ids';
import type { ChatSession } from './use-chat-session';

/** Offers to repeat the last prompt if no AI was available for it, but one is available now. */
export function useOfferToResendPrompt(
  { thread, chat, liveRows, parts, isTurnActive, runtime }: ChatSession,
  providers: ProviderAvailability,
): ChatAlert | null {
  const [, setAnswered] = useState(0);
  const row = runtime.isCollaboratorConversation ? undefined : findLatestUserRow(liveRows);
  const commandId = row?.clientMessageId;
  // Content of nothing but spaces becomes null, and then no offer is made.
  const prompt = row?.content.trim() || null;
  const facts = {
    selection: parts.model.modelSelection,
    providers,
    isAuto: parts.auto.option?.active === true,
    prompt,
    isTurnActive,
  };
  const { commandsById } = thread.threadStore.state;
  // Judges the prompt by the model it was sent with, as the current selection may differ by now.
  // Without a recorded model, the prompt isn't marked.
  const promptModel = commandsById.get(commandId ?? '')?.command.metadata.model_selection;
  const isUnreadByAi = promptModel
    ? wasPromptAnsweredBySimulatedAi({ ...facts, selection: promptModel })
    : false;
  // After an answer, the dependencies are unchanged, so the effect doesn't add the deleted ID
  // again.
  useEffect(() => {
    if (commandId && isUnreadByAi) promptsAnsweredWithoutAi.add(commandId);
  }, [commandId, isUnreadByAi]);

  if (!canRepeatPrompt(facts) || !commandId || !prompt || !promptsAnsweredWithoutAi.has(commandId))
    return null;
  const forget = () => {
    promptsAnsweredWithoutAi.delete(commandId);
    setAnswered((count) => count + 1);
  };
  return {
    id: 'repeat-offer',
    message: 'No AI was connected when you sent your last prompt. You can send it again now.',
    tone: 'info',
    loading: false,
    onDismiss: forget,
    action: {
      label: 'Send again',
      onClick() {
        forget();
        void chat.handleRetryMessage(commandId);
      },
    },
  };
}
