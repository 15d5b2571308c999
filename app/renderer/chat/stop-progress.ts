import { useEffect, useState } from 'react';
import type { ActorCommandEntry, ConversationActorState } from '../conversation/actor/actor-state';
import type { ChatAlert } from './chat-alerts';

/** The notice that a turn is being stopped appears after this delay, because most turns stop sooner. */
const NOTICE_DELAY_MS = 3000;

export interface StopProgress {
  isStopping: boolean;
  /** Identifies the turn that is being stopped. Null if there is none. */
  key: string | null;
  message: string;
}

function newestCommand(commands: Iterable<ActorCommandEntry>): ActorCommandEntry | null {
  let newest: ActorCommandEntry | null = null;
  for (const entry of commands) {
    if ((entry.executionSequence ?? 0) > (newest?.executionSequence ?? 0)) newest = entry;
  }
  return newest;
}

function getStopMessage(isReconciling: boolean, hasNextMessage: boolean): string {
  if (isReconciling) {
    return hasNextMessage
      ? 'Turn stopped. Syncing cancellation before starting your next message.'
      : 'Turn stopped. Syncing cancellation.';
  }
  return hasNextMessage
    ? 'Still confirming that this turn’s tools have stopped. Your next message will start after cleanup.'
    : 'Still confirming that this turn’s tools have stopped.';
}

/** Returns whether a turn is being stopped, and the message to show if that takes long. */
export function stopProgress(
  { conversationId, commandsById, control }: ConversationActorState,
  isActorStopping: boolean,
): StopProgress {
  const newest = newestCommand(commandsById.values());
  const { stop_phase, stop_recovery_message } = newest?.snapshot?.metadata ?? {};
  const isStopping =
    isActorStopping || stop_phase === 'stopping' || stop_phase === 'cleanup_pending';
  const isReconciling = stop_phase === 'reconciling';
  const commandId = newest?.command.command_id ?? control?.active_command_id;
  const hasNextMessage = (control?.pending_command_ids.length ?? 0) > 0;
  const receivedMessage = typeof stop_recovery_message === 'string' ? stop_recovery_message : '';
  return {
    isStopping,
    key: isStopping || isReconciling ? `${conversationId}:${commandId}` : null,
    message: receivedMessage || getStopMessage(isReconciling, hasNextMessage),
  };
}

/** Returns whether a turn is being stopped. If stopping takes long, also returns a notice for the user. */
export function useStopProgressNotice(
  state: ConversationActorState,
  isActorStopping: boolean,
): { stopping: boolean; notice: ChatAlert | null } {
  const { isStopping, key, message } = stopProgress(state, isActorStopping);
  const [dueKey, setDueKey] = useState<string | null>(null);
  useEffect(() => {
    if (!key) return;
    const timer = setTimeout(() => setDueKey(key), NOTICE_DELAY_MS);
    return () => {
      clearTimeout(timer);
      setDueKey(null);
    };
  }, [key]);
  return {
    stopping: isStopping,
    notice:
      key !== null && key === dueKey
        ? { id: 'stop-progress', message, tone: 'info', dismissible: false, loading: true }
        : null,
  };
}
