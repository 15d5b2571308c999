/*
 * Lists the computers for a chat, or for a project if there is no chat yet, and moves a chat to
 * one of them. An effect loads the list again when its inputs change, and its cleanup increases
 * `generation`. Requests remember that number before they wait, and touch the state only if it is
 * still the same.
 */
import { useCallback, useEffect, useRef, useState } from 'react';
import { useLatest } from '../../kit/use-latest';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import {
  createRequestToMoveChat,
  type ExecutionDestination,
  type ExecutionDestinations,
  executionDestinationsApi,
} from '../../services/placement/execution-destinations';
import { currentDeviceId } from '../../services/session/device-identity';

export interface ConversationTransferInputs {
  conversation: Conversation | null;
  enabled: boolean;
  projectId: string | null;
  onConversationUpdated(conversation: Conversation): void;
}

/** Returns the computers to which a chat can move, and a function that moves the chat. */
export function useConversationTransfer(inputs: ConversationTransferInputs) {
  const { enabled, projectId } = inputs;
  const conversationId = inputs.conversation?.id ?? null;
  const latest = useLatest(inputs);
  const [destinations, setDestinations] = useState<ExecutionDestinations | null>(null);
  const [isTransferring, setTransferring] = useState(false);
  /** Increases when the chat or the project changes. Responses to earlier requests are ignored. */
  const generation = useRef(0);

  const refresh = useCallback(async () => {
    // A chat takes precedence over a project. With neither, or while disabled, `destinations`
    // stays null.
    if (!enabled || !(conversationId || projectId)) return;
    const requestGeneration = generation.current;
    const device = currentDeviceId();
    const answer = conversationId
      ? await executionDestinationsApi.list(conversationId, device)
      : await executionDestinationsApi.listForProject(projectId ?? '', device);
    if (requestGeneration === generation.current) setDestinations(answer);
  }, [enabled, conversationId, projectId]);

  useEffect(() => {
    refresh().catch((error) => console.warn('[transfer] Failed to list the computers:', error));
    // React runs this cleanup before the next effect. A request started at generation 0 therefore
    // finds 1 when it returns, and its answer is dropped. The transfer flag must be reset here,
    // because `transferTo` leaves it alone once its generation has passed.
    return () => {
      generation.current++;
      setDestinations(null);
      setTransferring(false);
    };
  }, [refresh]);

  /** Moves the chat to another computer. Returns false if the user has opened something else in the meantime. */
  async function transferTo(destination: ExecutionDestination): Promise<boolean> {
    const request = createRequestToMoveChat(conversationId ? destinations : null, destination);
    const requestGeneration = generation.current;
    const isCurrent = () => requestGeneration === generation.current;
    setTransferring(true);
    try {
      const moved = await executionDestinationsApi.transfer(conversationId ?? '', request);
      if (!isCurrent()) return false;
      latest().onConversationUpdated(moved);
      // The move has already succeeded, so a failed reload of the list must not make it look
      // failed. The generation is compared again afterwards, because the user may have left during
      // the reload. A failed transfer, in contrast, rejects to the caller.
      await refresh().catch(() => {});
      return isCurrent();
    } finally {
      if (isCurrent()) setTransferring(false);
    }
  }

  return { destinations, isTransferring, transferTo, refresh };
}
