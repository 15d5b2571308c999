/*
 * Tracks the prompt that the user has just sent until an agent works on it, and publishes the
 * chat's latest turn to a channel owned by the page. `onTurnPreparing` stores the preparation and
 * publishes the turn at once. Later renders look up its command by id to decide whether it is
 * still pending, and an effect updates the channel. A failed preparation is withdrawn from both
 * the local store and the channel.
 */
import { useCallback, useEffect, useState } from 'react';
import type { ConversationActorState } from '../conversation/actor/actor-state';
import type { TranscriptRow } from '../conversation/rows/transcript-row';
import type { TurnPreparation } from '../conversation/sending/submission-inputs';
import { useLatest } from '../kit/use-latest';
import { createSnapshotStore } from '../services/snapshot-store';
import { useStoreValueInNextTask } from '../services/use-deferred-snapshot';
import { recordTurnSendClick } from '../transcript/turn-timing';
import type { ChatPageProps, LatestUserTurn } from './chat-page-props';
import { createPreparingTurn, getLatestPrompt, updateLatestTurn } from './latest-user-turn';

interface LatestUserTurnInputs {
  channel: ChatPageProps['latestUserTurnChannel'];
  chat: Pick<LatestUserTurn, 'conversationId' | 'chatSessionKey' | 'projectId'>;
  rows: readonly TranscriptRow[];
  commandsById: ConversationActorState['commandsById'];
  isActorBusy: boolean;
}

export function useLatestUserTurn(inputs: LatestUserTurnInputs) {
  const { channel, rows, commandsById } = inputs;
  const { conversationId, chatSessionKey, projectId } = inputs.chat;
  const latest = useLatest(inputs);
  const [preparation] = useState(() => createSnapshotStore<TurnPreparation | null>(null));
  const prepared = useStoreValueInNextTask(preparation);
  const command = prepared && commandsById.get(prepared.commandId);
  // Whether the turn is still pending. Even after the service has confirmed the command, the turn is pending until an
  // agent is working.
  const isPending =
    !command ||
    command.state === 'submitting' ||
    (command.state === 'pending' && !inputs.isActorBusy);
  // `isPending` is also true when nothing was prepared, because there is no command then.
  // `prepared` is null in that case, so no pending turn results.
  const pendingTurn = isPending ? prepared : null;
  const isPreparing = pendingTurn !== null;

  const prompt = getLatestPrompt(rows);
  useEffect(() => {
    const chat = { conversationId, chatSessionKey, projectId };
    channel.publish((known) => updateLatestTurn(known, chat, prompt, isPreparing));
  }, [channel, conversationId, chatSessionKey, projectId, prompt, isPreparing]);
  // Clears the turn on unmount or when the session changes, but only if the channel still holds
  // this session's turn. React runs this cleanup before the effect above publishes for the new
  // session, so the new turn isn't erased.
  useEffect(
    () => () => channel.publish((turn) => (turn?.chatSessionKey === chatSessionKey ? null : turn)),
    [channel, chatSessionKey],
  );

  const onTurnPreparing = useCallback(
    (turn: TurnPreparation): boolean => {
      const { commandId, clickMonotonicMs } = turn;
      // The click is recorded before the busy check, so it is also kept for prompts that this hook
      // declines.
      if (clickMonotonicMs !== undefined) recordTurnSendClick(commandId, clickMonotonicMs);
      // While an agent is busy, the prompt doesn't become the pending turn. False tells the caller
      // so, and neither store changes.
      if (latest().isActorBusy) return false;
      preparation.publish(turn);
      latest().channel.publish((known) => createPreparingTurn(known, latest().chat, turn));
      return true;
    },
    [latest, preparation],
  );
  const onTurnPreparationFailed = useCallback(
    (commandId: string) => {
      // The id is compared so that a late failure of an earlier prompt doesn't remove a newer one.
      preparation.publish((turn) => (turn?.commandId === commandId ? null : turn));
      // The channel can already hold another chat's turn, so the session key must match as well.
      latest().channel.publish((turn) =>
        turn?.chatSessionKey === latest().chat.chatSessionKey && turn.commandId === commandId
          ? null
          : turn,
      );
    },
    [latest, preparation],
  );
  return { pendingTurn, onTurnPreparing, onTurnPreparationFailed };
}
