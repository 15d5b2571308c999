/*
 * Decides whether the chat is still fetching the messages of a running turn. The exported
 * predicate combines the loading flags, the connection state and the running command, then
 * searches the rows for an unfinished answer of that turn; finding one makes the result false.
 */
import type { TranscriptRow } from '../conversation/rows/transcript-row';
import type { ChatRuntimeAccess } from '../conversation/runtime/chat-runtime-access';

export interface TurnFacts {
  rows: readonly TranscriptRow[];
  /** The ID of the command that the Stop button ends. */
  stoppableCommandId: string | null;
  activeAssistantMessageId: string | null;
  hasConversation: boolean;
  isLoading: boolean;
  /** Whether newer messages are being loaded. */
  isSyncing: boolean;
  access: Pick<ChatRuntimeAccess, 'turnHostUnavailable' | 'turnConnectionInterrupted'>;
}

const UNFINISHED: readonly unknown[] = [null, 'pending', 'streaming'];

export function isLoadingTurnMessages(facts: TurnFacts): boolean {
  const { stoppableCommandId, activeAssistantMessageId, access } = facts;
  const isGrowingAnswer = (row: TranscriptRow) => {
    if (row.type !== 'ai' || row.completedAt !== null) return false;
    // Without the null check, a row that has no message ID would match whenever no assistant
    // message is active, because both values would be null.
    const isActiveMessage = row.messageId !== null && row.messageId === activeAssistantMessageId;
    const isOfRunningTurn = row.turnId === stoppableCommandId || isActiveMessage;
    return isOfRunningTurn && UNFINISHED.includes(row.status);
  };
  const isLoadingMessages = facts.hasConversation && facts.isSyncing && !facts.isLoading;
  const isConnected = !access.turnHostUnavailable && !access.turnConnectionInterrupted;
  const isTurnRunning = stoppableCommandId !== null;
  return isLoadingMessages && isConnected && isTurnRunning && !facts.rows.some(isGrowingAnswer);
}
