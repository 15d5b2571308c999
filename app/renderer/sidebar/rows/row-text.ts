import type { Conversation } from '../../services/cloud/conversations/conversation';

export interface RowText {
  title: string;
  preview: string;
  isGeneratingTitle: boolean;
  /** Whether the row shows that the chat runs: what wants the reader goes before. */
  showsBusy: boolean;
}

/** What a chat's row says; `promptPreview` is the first line with which this window began it. */
export function rowText(
  { title, last_user_prompt_preview: lastPrompt }: Conversation,
  promptPreview: string | null,
  { isBusy, hasAttention }: { isBusy: boolean; hasAttention: boolean },
): RowText {
  const standIn = title ? null : promptPreview || lastPrompt;
  const showsBusy = isBusy && !hasAttention && !standIn;
  const isGeneratingTitle = !title && showsBusy;
  return {
    title: title || promptPreview || (isGeneratingTitle ? 'Generating title...' : 'New chat'),
    preview: promptPreview || lastPrompt || 'No prompts yet',
    isGeneratingTitle,
    showsBusy,
  };
}
