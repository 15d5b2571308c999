/*
 * Lets the user push a queued prompt into the running turn, delete it, or recall it. Steering is
 * split in two: the handler only marks the entry in the thread, and an effect that watches the
 * thread's state picks one marked entry at a time and sends it. Deleting and recalling call the
 * cloud directly, after marking the entry. When a request fails, the mark is removed, so the
 * prompt is back in the queue, and an error is shown.
 */
import { useEffect, useMemo, useRef } from 'react';
import { useLatest } from '../../kit/use-latest';
import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import type { AcceptedCommand } from '../../services/cloud/actors/collaborator-prompt';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { ModelSelection } from '../../services/cloud/credentials/model-selection';
import { classifySubmissionError } from '../../services/cloud/errors/submission-failure';
import type { ActorCommandEntry, ConversationActorState } from '../actor/actor-state';
import { probeSubmissionOutcome } from '../actor/probe-submission-outcome';
import type { ChatController } from '../chat-controller';
import type { ConversationThreadStore, QueuedMessageView } from '../thread/chat-thread';
import { createCommandId } from './prompt-draft';

export interface QueuedMessageInputs {
  accountId: string;
  thread: ConversationThreadStore;
  /**
   * While this is false, marked prompts wait; they keep their mark and are sent once it turns
   * true.
   */
  isActiveTurnReadyToSteer: boolean;
  modelSelection(): ModelSelection;
  sendMessage(command: ActorCommand): Promise<AcceptedCommand>;
  showError(message: string | null): void;
  /**
   * Takes the same text that was passed to `showError`, because the message is all that identifies
   * the error.
   */
  withdrawError(message: string): void;
  /**
   * Awaited before the prompt is sent. If it rejects, the prompt isn't sent and returns to the
   * queue.
   */
  cancelAnnotations?(): Promise<void>;
}

type QueuedMessageActions = Pick<
  ChatController,
  'handleQueuedSteer' | 'handleQueuedDelete' | 'cancelQueuedForRecall' | 'getQueuedCommandState'
>;

type QueuedPromptAction = 'restore' | 'dispatch' | 'wait';

const isSteered = ({ queueMutation, steeringIntent }: ActorCommandEntry) =>
  queueMutation === 'steering' && steeringIntent !== null;

/**
 * Finds the next queued prompt that the user wants to send to the running turn, and decides what to do with it. Prompts
 * are sent one at a time. If another turn is running by now, the prompt returns to the queue.
 */
export function findNextActionForQueuedPrompt(
  { commandsById, control }: ConversationActorState,
  canRunningTurnAcceptPrompt: boolean,
): { step: QueuedPromptAction; entry: ActorCommandEntry } | null {
  // Follows the order of the map, not of the clicks: with `b` before `c` in the map, `b` goes
  // first even if `c` was marked first.
  const steered = [...commandsById.values()].filter(isSteered);
  const entry = steered[0];
  // One dispatched prompt blocks all the others, until the thread clears its mark or its intent.
  if (!entry || steered.some(({ steeringIntent }) => steeringIntent?.dispatched)) return null;
  const active = control?.active_command_id;
  const intended = entry.steeringIntent?.activeCommandId;
  // Both IDs must be known. If the prompt was meant for `a` and `other` is active, it is restored;
  // if no command is active, it waits.
  if (intended && active && active !== intended) return { step: 'restore', entry };
  const isReady = entry.state === 'pending' && canRunningTurnAcceptPrompt && active;
  return { step: isReady ? 'dispatch' : 'wait', entry };
}

/** Sends a queued prompt to the agent during its turn. Returns an error message, or null if it succeeded. */
async function promote(
  entry: ActorCommandEntry,
  latest: () => QueuedMessageInputs,
): Promise<string | null> {
  const { accountId, thread, modelSelection, cancelAnnotations } = latest();
  const { command, steeringIntent } = entry;
  // Read before the first await, so that the request names the turn that was active when the
  // prompt was picked, even if another one starts in the meantime.
  const activeCommandId = thread.readState().control?.active_command_id ?? null;
  // Must come before the first await. The change of state runs the effect again, which would send
  // the same prompt twice if it weren't marked as dispatched.
  thread.markQueuedSteerDispatched(command.command_id);
  try {
    await cancelAnnotations?.();
    // Calls `latest` again, because the inputs may have changed while the annotations were being canceled.
    const response = await latest().sendMessage({
      command_id: steeringIntent?.requestId ?? createCommandId(),
      conversation_id: command.conversation_id,
      kind: 'promote_interrupt',
      author_id: accountId,
      content: command.content,
      expected_active_command_id: activeCommandId,
      target_command_id: command.command_id,
      metadata: {
        model_selection: modelSelection(),
        attachment_filenames: [],
        context_pills: [],
      },
    });
    // If the running turn couldn't accept the prompt, the prompt returns to the queue.
    if (response.promotion_applied === false) thread.restoreQueuedCommand(command.command_id);
    // A refused promotion also ends here: it isn't an error, so no message is shown.
    return null;
  } catch (error) {
    thread.restoreQueuedCommand(command.command_id);
    const { message } = classifySubmissionError(error, true);
    latest().showError(message);
    return message;
  }
}

export function useQueuedMessageActions(inputs: QueuedMessageInputs): QueuedMessageActions {
  const latest = useLatest(inputs);
  const { thread, isActiveTurnReadyToSteer } = inputs;
  // Remembers the last failed prompt and its message, so that the error can be withdrawn later. A
  // ref is enough, since nothing is rendered from it.
  const failed = useRef<{ commandId: string; says: string } | null>(null);

  useEffect(() => {
    const next = findNextActionForQueuedPrompt(thread.state, isActiveTurnReadyToSteer);
    if (next?.step === 'restore') thread.restoreQueuedCommand(next.entry.command.command_id);
    if (next?.step !== 'dispatch') return;
    let isLatest = true;
    // Waits for a microtask so that a cleanup can still call off the send. In React's Strict Mode,
    // the effect runs, is cleaned up and runs again in development; only the second run sends.
    queueMicrotask(async () => {
      if (!isLatest) return;
      const failureMessage = await promote(next.entry, latest);
      if (failureMessage)
        failed.current = { commandId: next.entry.command.command_id, says: failureMessage };
    });
    return () => {
      // Stops only a send that hasn't begun. Once `promote` runs, its own change to the thread
      // triggers this cleanup without interrupting it.
      isLatest = false;
    };
  }, [thread, isActiveTurnReadyToSteer, latest]);

  // Hides the error as soon as its prompt is no longer in the queue.
  useEffect(() => {
    if (!failed.current) return;
    const { commandId, says } = failed.current;
    // A command that is missing from the thread counts as gone too, since its state is then
    // undefined.
    if (thread.state.commandsById.get(commandId)?.state === 'pending') return;
    failed.current = null;
    latest().withdrawError(says);
  }, [thread, latest]);

  return useMemo(() => {
    async function getQueuedCommandState({ conversationId, inputId }: QueuedMessageView) {
      const outcome = await probeSubmissionOutcome(conversationId, inputId);
      // Throws instead of returning null, because null means that the lookup was conclusive and
      // found no such command.
      if (outcome.outcome === 'inconclusive') {
        throw new Error('Could not confirm queued-message cancellation.');
      }
      return outcome.outcome === 'present' ? outcome.acceptance.stored.state : null;
    }

    async function handleQueuedDelete(queued: QueuedMessageView): Promise<boolean> {
      if (queued.status !== 'queued') return false;
      const { conversationId, inputId } = queued;
      const { thread, accountId } = latest();
      // Marks the entry before the request, so the thread shows the deletion at once; the catch
      // block undoes it.
      thread.markQueuedCommandDeleting(inputId);
      try {
        await cloudApi.cancelConversationActor(conversationId, accountId, inputId);
        // Means only that the request was accepted. The prompt may have started by then, which is
        // why recalling looks up its state afterwards.
        return true;
      } catch {
        thread.restoreQueuedCommand(inputId);
        latest().showError('The queued message could not be removed. Try again.');
        return false;
      }
    }

    return {
      handleQueuedSteer(queued) {
        if (queued.status === 'steering') return;
        // `promote` sends empty lists of attachments and context pills, so files attached to the
        // prompt would not reach the turn.
        if (queued.attachmentFilenames.length > 0) {
          latest().showError(
            'Queued messages with attachments cannot be steered yet; they remain queued.',
          );
          return;
        }
        const { submittedContextPills } = queued;
        if (submittedContextPills.some(({ kind }) => kind === 'browser_annotation')) return;
        // Nothing is sent here. The mark changes the thread's state, and the effect above takes
        // over from there.
        latest().thread.markQueuedCommandSteering(queued.inputId);
      },
      handleQueuedDelete,
      getQueuedCommandState,
      async cancelQueuedForRecall(queued) {
        const isDeleted = await handleQueuedDelete(queued);
        // `handleQueuedDelete` has already restored the entry and shown an error if its request
        // failed.
        if (!isDeleted) return 'inconclusive';
        const keepQueued = (reason: string) => {
          latest().thread.restoreQueuedCommand(queued.inputId);
          latest().showError(reason);
        };
        // Turns a failed lookup into a value of its own, so that it gets a different message from
        // null, the answer for a command that wasn't found.
        const state = await getQueuedCommandState(queued).catch(() => 'unknown' as const);
        switch (state) {
          case 'canceled':
            return 'canceled';
          case 'unknown':
            keepQueued('Could not confirm cancellation. Press Up again to retry recall.');
            return 'inconclusive';
          case 'pending':
          case null:
            keepQueued('Cancellation is still pending. Press Up again to retry recall.');
            return 'inconclusive';
          // Takes every state besides `canceled` and `pending`. With `processing`, for example,
          // the prompt is already running and can't be taken back.
          default:
            keepQueued('The queued message started running before it could be recalled.');
            return 'not_canceled';
        }
      },
    };
  }, [latest]);
}
