import type { TranscriptRow } from '../conversation/rows/transcript-row';
import type { TurnPreparation } from '../conversation/sending/submission-inputs';
import type { LatestUserTurn } from './chat-page-props';

const MAX_TITLE = 160;
const MAX_TEXT = 8000;

type Chat = Pick<LatestUserTurn, 'conversationId' | 'chatSessionKey' | 'projectId'>;

function getTitleAndText(prompt: string): Pick<LatestUserTurn, 'title' | 'text'> {
  const text = prompt.slice(0, MAX_TEXT);
  const [line = ''] = text.split(/\r\n|\r|\n/, 1);
  return { title: line.trim().slice(0, MAX_TITLE) || null, text: text || null };
}

export const findLatestUserRow = (rows: readonly TranscriptRow[]) =>
  rows.findLast((row) => row.type === 'user');

export const getLatestPrompt = (rows: readonly TranscriptRow[]): string | null =>
  findLatestUserRow(rows)?.content.trim() || null;

const ifSameChat = (known: LatestUserTurn | null, chat: Chat) =>
  known?.chatSessionKey === chat.chatSessionKey ? known : null;

/** Keeps the title that was taken from the chat's first prompt, so that later prompts don't change it. */
const withFirstTitle = (turn: LatestUserTurn, known: LatestUserTurn | null): LatestUserTurn => ({
  ...turn,
  title: ifSameChat(known, turn)?.title ?? turn.title,
});

export const createPreparingTurn = (
  previous: LatestUserTurn | null,
  chat: Chat,
  { commandId, goal }: Pick<TurnPreparation, 'commandId' | 'goal'>,
): LatestUserTurn =>
  withFirstTitle({ ...chat, commandId, ...getTitleAndText(goal.trim()) }, previous);

const withConversation = (turn: LatestUserTurn, { conversationId }: Chat): LatestUserTurn =>
  turn.conversationId === conversationId ? turn : { ...turn, conversationId };

/**
 * Returns an updated record of the chat's latest prompt. This record is used for the chat's title and for the texts of
 * pull requests.
 */
export function updateLatestTurn(
  previous: LatestUserTurn | null,
  chat: Chat,
  prompt: string | null,
  isPreparing: boolean,
): LatestUserTurn | null {
  const previousOfChat = ifSameChat(previous, chat);
  if (prompt === null) {
    // While this chat has no prompt yet, keep showing the prompt of the previous chat.
    if (!previousOfChat) return previous;
    // A prompt that is still being sent may have no row yet. Until it has one, return the chat's previous prompt.
    return isPreparing ? withConversation(previousOfChat, chat) : null;
  }
  const turn = getTitleAndText(prompt);
  if (previousOfChat && previousOfChat.text === turn.text) {
    return withConversation(previousOfChat, chat);
  }
  return withFirstTitle({ ...chat, ...turn }, previous);
}
