import { useEffect, useRef } from 'react';
import type { ConversationActorState } from '../conversation/actor/actor-state';
import { useLatest } from '../kit/use-latest';
import { recordTurnCommandState } from '../transcript/turn-timing';
import { type FinishedCommand, FinishedCommands } from './finished-commands';

/**
 * Calls `onFinished` once for each command that has finished. Commands that had finished before the chat was opened are
 * passed in one call.
 */
export function useFinishedCommands(
  conversationId: string | null,
  commandsById: ConversationActorState['commandsById'],
  onFinished: (finished: readonly FinishedCommand[]) => void,
): void {
  const latestOnFinished = useLatest(onFinished);
  const known = useRef({ conversationId, commands: new FinishedCommands() });
  useEffect(() => {
    if (known.current.conversationId !== conversationId) {
      known.current = { conversationId, commands: new FinishedCommands() };
    }
    for (const [id, { state }] of commandsById) recordTurnCommandState(id, state);
    const newlyFinished = known.current.commands.take(commandsById.values());
    if (newlyFinished.length > 0) latestOnFinished()(newlyFinished);
  }, [conversationId, commandsById, latestOnFinished]);
}
