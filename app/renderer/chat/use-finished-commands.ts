/*
 * Passes commands that have newly finished to a callback, and records the state of each command
 * for turn timing on the way. A ref holds the memory of what was reported, so it survives renders
 * without causing any.
 */
import { useEffect, useRef } from 'react';
import type { ConversationActorState } from '../conversation/actor/actor-state';
import { useLatest } from '../kit/use-latest';
import { recordTurnCommandState } from '../transcript/turn-timing';
import { type FinishedCommand, FinishedCommands } from './finished-commands';

/**
 * Reports each finished command to `onFinished` once. When the chat is opened, the first call contains all commands
 * that had finished earlier.
 */
export function useFinishedCommands(
  conversationId: string | null,
  commandsById: ConversationActorState['commandsById'],
  onFinished: (finished: readonly FinishedCommand[]) => void,
): void {
  const latestOnFinished = useLatest(onFinished);
  const known = useRef({ conversationId, commands: new FinishedCommands() });
  useEffect(() => {
    // The memory belongs to one conversation. It is replaced before `take` runs, so the commands
    // of another conversation are compared with an empty memory.
    if (known.current.conversationId !== conversationId) {
      known.current = { conversationId, commands: new FinishedCommands() };
    }
    // This covers unfinished commands as well, and it happens before `onFinished` is called.
    for (const [id, { state }] of commandsById) recordTurnCommandState(id, state);
    const newlyFinished = known.current.commands.take(commandsById.values());
    if (newlyFinished.length > 0) latestOnFinished()(newlyFinished);
  }, [conversationId, commandsById, latestOnFinished]);
}
