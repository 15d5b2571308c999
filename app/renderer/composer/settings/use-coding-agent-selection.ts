import { useState } from 'react';
import { cloudApi } from '../../services/cloud/cloud-api';
import { type ChatSettingPage, useChatSetting } from './use-chat-setting';

/** Manages which coding agent works for a chat. */
export function useCodingAgentSelection(
  page: Omit<ChatSettingPage, 'showError'>,
  defaultForNewChats: string | null,
) {
  const [codingAgentError, showError] = useState<string | null>(null);
  const { conversationId, conversation, setConversation } = page;
  const { value, choose } = useChatSetting<string | null>({
    ...page,
    stored: conversation ? (conversation.default_coding_executor ?? null) : defaultForNewChats,
    async save(conversationId, agent) {
      const { default_coding_executor } = await cloudApi.updateConversation(conversationId, {
        default_coding_executor: agent,
      });
      setConversation((current) => current && { ...current, default_coding_executor });
    },
    showError,
    defaultErrorMessage: 'Failed to save coding agent. The previous value was restored.',
  });
  return {
    codingAgent: value,
    codingAgentError,
    /** The ID of the conversation that the coding agent belongs to, or null until that conversation is loaded. */
    codingAgentConversationId: conversation?.id === conversationId ? conversationId : null,
    handleCodingAgentChange: choose,
  };
}
