import { dayWord } from '../../identity/day-word';
import { parseServiceTimestamp } from '../../identity/short-age';
import { markdownToPlainPreview } from '../../kit/markdown-to-plain-preview';
import type { Conversation } from '../../services/cloud/conversations/conversation';

interface RowText {
  title: string;
  preview: string;
  isGeneratingTitle: boolean;
  /** Whether the row shows that the chat runs: what wants the reader goes before. */
  showsBusy: boolean;
}

interface RowState {
  isBusy: boolean;
  awaitsPermission?: boolean;
  hasAttention: boolean;
}

export const WORKING = 'Working on it…';

/** A prompt is markdown; one that is nothing but code stays as it is. */
const wordsOf = (prompt: string | null | undefined): string | null =>
  prompt ? markdownToPlainPreview(prompt, Number.POSITIVE_INFINITY) || prompt : null;

/** Many titles are the first prompt, cut short. */
const isSameText = (title: string, prompt: string): boolean =>
  prompt.startsWith(title.endsWith('…') ? title.slice(0, -1) : title) &&
  (title.endsWith('…') || prompt.length === title.length);

/** The second line goes on where the first ends, when that is the prompt's first line. */
const afterTitle = (title: string, prompt: string): string =>
  prompt.startsWith(`${title} `) ? prompt.slice(title.length).trim() : prompt;

const clock = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' });
const moment = new Intl.DateTimeFormat(undefined, {
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
});

/** The second line where there is no prompt, or one that would only repeat the first line. */
function withoutPrompt(
  { last_message_at, updated_at }: Conversation,
  prompt: string | null,
  { isBusy, awaitsPermission, hasAttention }: RowState,
): string {
  // What wants the reader while it runs is a question.
  if (isBusy && hasAttention) return 'Waits for your answer';
  if (isBusy) return awaitsPermission ? 'Waits for permission' : WORKING;
  // A prompt may be files alone.
  if (!prompt && !last_message_at) return 'No prompts yet';
  const time = parseServiceTimestamp(last_message_at ?? updated_at);
  if (time === null) return '';
  const day = dayWord(time, Date.now());
  return day ? `${day}, ${clock.format(time)}` : `Updated ${moment.format(time)}`;
}

/** What a chat's row says; `promptPreview` is the first line with which this window began it. */
export function rowText(
  conversation: Conversation,
  promptPreview: string | null,
  state: RowState,
): RowText {
  const { isBusy, hasAttention } = state;
  const { title, last_user_prompt_preview: lastPrompt } = conversation;
  const firstLine = wordsOf(promptPreview);
  const prompt = firstLine || wordsOf(lastPrompt);
  const standIn = title ? null : prompt;
  const showsBusy = isBusy && !hasAttention && !standIn;
  const isGeneratingTitle = !title && showsBusy;
  const shownTitle = title || firstLine || (isGeneratingTitle ? 'Generating title...' : 'New chat');
  return {
    title: shownTitle,
    preview:
      prompt && !isSameText(shownTitle, prompt)
        ? afterTitle(shownTitle, prompt)
        : withoutPrompt(conversation, prompt, state),
    isGeneratingTitle,
    showsBusy,
  };
}
