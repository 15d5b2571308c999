import { parseServiceTimestamp } from '../../identity/format-age';
import { getRelativeDayName } from '../../identity/relative-day-name';
import { markdownToPlainPreview } from '../../kit/markdown-to-plain-preview';
import type { Conversation } from '../../services/cloud/conversations/conversation';

interface RowText {
  title: string;
  preview: string;
  isGeneratingTitle: boolean;
  /**
   * Whether the row shows that the chat is running. False if the row already shows another marker, or if the chat has a
   * prompt but no title yet.
   */
  showsBusy: boolean;
}

interface RowState {
  isBusy: boolean;
  awaitsPermission?: boolean;
  hasAttention: boolean;
}

export const WORKING_LABEL = 'Working on it…';

/** Returns a prompt without its Markdown syntax. A prompt that consists only of code stays unchanged. */
const toPlainText = (prompt: string | null | undefined): string | null =>
  prompt ? markdownToPlainPreview(prompt, Number.POSITIVE_INFINITY) || prompt : null;

/** Returns whether the title is only the prompt or its beginning, as is often the case. */
const isSameText = (title: string, prompt: string): boolean =>
  prompt.startsWith(title.endsWith('…') ? title.slice(0, -1) : title) &&
  (title.endsWith('…') || prompt.length === title.length);

/** If the prompt begins with the chat's title, removes the title, because the row already shows it above the prompt. */
const removeTitle = (title: string, prompt: string): string =>
  prompt.startsWith(`${title} `) ? prompt.slice(title.length).trim() : prompt;

const timeFormat = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });
const dateTimeFormat = new Intl.DateTimeFormat(undefined, {
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
});

function getStatusText(
  { last_message_at, updated_at }: Conversation,
  prompt: string | null,
  { isBusy, awaitsPermission, hasAttention }: RowState,
): string {
  // A running chat only has an attention marker if its agent has asked a question.
  if (isBusy && hasAttention) return 'Waiting for your answer';
  if (isBusy) return awaitsPermission ? 'Waiting for permission' : WORKING_LABEL;
  // If the user has only sent files, there is no prompt text, but `last_message_at` is set.
  if (!prompt && !last_message_at) return 'No prompts yet';
  const time = parseServiceTimestamp(last_message_at ?? updated_at);
  if (time === null) return '';
  const day = getRelativeDayName(time, Date.now());
  return day ? `${day}, ${timeFormat.format(time)}` : `Updated ${dateTimeFormat.format(time)}`;
}

/**
 * Returns the texts of a chat's row. `promptPreview` is the beginning of the first prompt. It is only known for chats
 * that were created in this window.
 */
export function getChatRowText(
  conversation: Conversation,
  promptPreview: string | null,
  state: RowState,
): RowText {
  const { isBusy, hasAttention } = state;
  const { title, last_user_prompt_preview: lastPrompt } = conversation;
  const firstPrompt = toPlainText(promptPreview);
  const prompt = firstPrompt || toPlainText(lastPrompt);
  // A new chat that has a prompt but no title yet shows the prompt instead of a busy state.
  const hasPromptWithoutTitle = !title && Boolean(prompt);
  const showsBusy = isBusy && !hasAttention && !hasPromptWithoutTitle;
  const isGeneratingTitle = !title && showsBusy;
  const defaultTitle = isGeneratingTitle ? 'Generating title...' : 'New chat';
  const shownTitle = title || firstPrompt || defaultTitle;

  const isPromptRedundant = !prompt || isSameText(shownTitle, prompt);
  return {
    title: shownTitle,
    preview: isPromptRedundant
      ? getStatusText(conversation, prompt, state)
      : removeTitle(shownTitle, prompt),
    isGeneratingTitle,
    showsBusy,
  };
}
