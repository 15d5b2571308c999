/*
 * Publishes the latest user row of a transcript to a channel, as its trimmed text and a title
 * taken from the first line. The effect depends on the text and not on the rows, so new answers
 * publish nothing.
 */
import { useEffect } from 'react';
import type { ChatPageProps, LatestUserTurn } from '../regions';
import type { TranscriptRow } from './rows/transcript-row';

const MAX_TITLE = 160;
const MAX_TEXT = 8000;

type Channel = ChatPageProps['latestUserTurnChannel'];

/** Tells the window's frame the newest prompt, after which a chat without a title is called. */
export function useLatestUserTurn(
  channel: Channel,
  chat: Pick<LatestUserTurn, 'conversationId' | 'chatSessionKey' | 'projectId'>,
  rows: readonly TranscriptRow[],
): void {
  const { conversationId, chatSessionKey, projectId } = chat;
  const prompt = rows.findLast(({ type }) => type === 'user')?.content.trim();
  const text = prompt ? prompt.slice(0, MAX_TEXT) : null;
  useEffect(() => {
    const title =
      text
        ?.split(/\r\n|\r|\n/, 1)[0]
        ?.trim()
        .slice(0, MAX_TITLE) ?? null;
    channel.publish(
      text === null ? null : { conversationId, chatSessionKey, projectId, title, text },
    );
  }, [channel, conversationId, chatSessionKey, projectId, text]);
  // The channel may already hold the turn of another chat by then, so this clears the turn if it
  // still belongs to this one.
  useEffect(
    () => () => channel.publish((turn) => (turn?.chatSessionKey === chatSessionKey ? null : turn)),
    [channel, chatSessionKey],
  );
}
