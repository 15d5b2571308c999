import type { TranscriptRow } from '../conversation/rows/transcript-row';
import type { ChatRuntimeAccess } from '../conversation/runtime/chat-runtime-access';

export interface TurnFacts {
  rows: readonly TranscriptRow[];
  /** The command that the stop button would cancel. */
  stoppableCommandId: string | null;
  activeAssistantMessageId: string | null;
  hasConversation: boolean;
  isLoading: boolean;
  /** Whether newer messages are being loaded. */
  isSyncing: boolean;
  access: Pick<ChatRuntimeAccess, 'turnHostUnavailable' | 'turnConnectionInterrupted'>;
}

const UNFINISHED: readonly unknown[] = [null, 'pending', 'streaming'];

/** Returns whether the transcript of a running turn still has to load messages, and shows no growing answer. */
export function isAwaitingMessages(facts: TurnFacts): boolean {
  const { stoppableCommandId, activeAssistantMessageId, access } = facts;
  const isAnswering = () =>
    facts.rows.some(
      (row) =>
        row.type === 'ai' &&
        row.completedAt === null &&
        UNFINISHED.includes(row.status) &&
        (row.turnId === stoppableCommandId ||
          (row.messageId !== null && row.messageId === activeAssistantMessageId)),
    );
  return (
    facts.hasConversation &&
    facts.isSyncing &&
    !facts.isLoading &&
    !access.turnHostUnavailable &&
    !access.turnConnectionInterrupted &&
    stoppableCommandId !== null &&
    !isAnswering()
  );
}
