import { useMemo } from 'react';
import { SharedFlights } from '../../../../base/common/single-flight';
import { useLatest } from '../../kit/use-latest';
import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import type { AcceptedCommand } from '../../services/cloud/actors/collaborator-prompt';
import { isTerminalCommandState, isUserVisibleCommand } from '../actor/actor-command';
import type { ActorCommandEntry } from '../actor/actor-state';
import type { ChatController } from '../chat-controller';
import { shownCommands } from '../rows/build-transcript-rows';
import { editedPrompt, seenText } from './edited-prompt';
import { newCommandId } from './prompt-draft';
import { PromptSender, type SubmitOptions } from './prompt-sender';
import { steeringOf, withSteering } from './repeated-turn';
import type { SendingPage } from './sending-page';
import {
  composerShouldRestore,
  SubmissionError,
  TurnPreparationCancelledError,
} from './submission-error';

export interface PromptSubmissionInputs extends SendingPage {
  /** What a stop acts on. */
  stoppableCommandId: string | null;
  cancelGeneration(): Promise<void>;
}

export type PromptSubmissionOperations = Pick<
  ChatController,
  | 'handleSubmit'
  | 'handleSteer'
  | 'sendEnvResumptionMessage'
  | 'handleQuickAction'
  | 'handleNextAction'
  | 'handleRetryMessage'
  | 'dismissPrompt'
  | 'handleResubmitMessage'
  | 'handleCancel'
> & {
  /** For a prompt that no field holds. Answers whether it is dealt with; otherwise it may go later. */
  sendHeldPrompt(...held: Parameters<ChatController['sendEnvResumptionMessage']>): Promise<boolean>;
};

interface WrittenPrompt {
  sending: Promise<unknown>;
  /** Ends with the one that was written after it. */
  next?: Promise<void>;
}

const NOT_STEERABLE = 'The active turn is not ready to steer yet.';
const NO_ATTACHMENTS =
  'Attachments cannot be steered yet. Press Enter to keep this message queued.';
const NO_ANNOTATIONS = 'Browser annotations cannot be steered; press Enter to queue this message.';

/** The running command, when it can take in another prompt now. */
function steerableCommand({ thread }: SendingPage): ActorCommand | null {
  const { control, commandsById } = thread.readState();
  if (!control?.active_command_id || control.phase !== 'running') return null;
  if (control.reserved_interrupt_command_id) return null;
  return commandsById.get(control.active_command_id)?.command ?? null;
}

function steerRefusal({ inputs }: SendingPage): string | null {
  if (inputs.attachments?.list().some(({ status }) => status === 'ready')) return NO_ATTACHMENTS;
  const pills = inputs.pills?.list() ?? [];
  return pills.some(({ kind }) => kind === 'browser_annotation') ? NO_ANNOTATIONS : null;
}

/** By their turns. The row that asked for one may be gone and back before it has left. */
const repetitions = new SharedFlights<void>();

/** All ways in which a user's words reach the agent. */
export function usePromptSubmission(inputs: PromptSubmissionInputs): PromptSubmissionOperations {
  const page = useLatest(inputs);
  return useMemo(() => {
    const sender = new PromptSender(page);
    /** The commands among which one is: the latest ones, or those of an old part that is shown. */
    const commandsAround = (id: string) => {
      const state = page().thread.readState();
      return state.commandsById.has(id) ? state.commandsById : shownCommands(state);
    };
    const commandOf = (id: string | null | undefined) =>
      id ? commandsAround(id).get(id)?.command : undefined;
    const isUnderWay = (prompt: string) =>
      [...page().thread.readState().commandsById.values()].some(
        ({ command, state }) =>
          command.content === prompt &&
          state !== 'submission_failed' &&
          !isTerminalCommandState(state),
      );
    const nextActions = new SharedFlights<void>();
    /** What went wrong is on the page already. */
    const quietly = (sending: Promise<unknown>) =>
      sending.then(
        () => {},
        () => {},
      );

    /** The command that a new prompt will wait behind. */
    const lastInLine = () => {
      const { control } = page().thread.readState();
      return commandOf(control?.pending_command_ids.at(-1) ?? control?.active_command_id);
    };

    let lastWritten: WrittenPrompt | undefined;
    /**
     * For the field's prompts: whoever leaves a chat hands over at once what waited there. Rejects with
     * what the field shall have again.
     */
    async function sendInTurn(text: string, options: SubmitOptions): Promise<void> {
      const { drafts } = page().inputs;
      const scopeKey = drafts?.scopeKey ?? null;
      const before = lastWritten;
      const written: WrittenPrompt = {
        sending: sender.submitCommand(text, { ...options, follows: before?.sending }),
      };
      lastWritten = written;
      const finish = async () => {
        try {
          await written.sending;
        } catch (error) {
          if (composerShouldRestore(error)) {
            // It goes back as well, and each comes before what stands there.
            await written.next;
            drafts?.restore(scopeKey, text);
          }
          throw error;
        } finally {
          if (lastWritten === written) lastWritten = undefined;
        }
      };
      const finished = finish();
      if (before) before.next = quietly(finished);
      await finished;
    }

    async function handleSubmit(text: string, clickMonotonicMs?: number): Promise<void> {
      const { pills, clearFinishedBackgroundTasks } = page().inputs;
      clearFinishedBackgroundTasks?.();
      const sentPills = pills?.list() ?? [];
      if (sentPills.length > 0) {
        pills?.reserve(sentPills);
        pills?.remove(sentPills.map(({ id }) => id));
      }
      try {
        await sendInTurn(text, {
          contextItems: sentPills,
          includeComposerAttachments: true,
          showImmediateTurnStatus: true,
          routeModelSelection: true,
          clickMonotonicMs,
          queuedBehind: lastInLine(),
        });
        pills?.settle(sentPills, { restore: false });
      } catch (error) {
        const isRefused = composerShouldRestore(error);
        pills?.settle(sentPills, { restore: isRefused });
        if (isRefused) throw error;
      }
    }

    async function handleSteer(text: string): Promise<void> {
      const begun = page();
      const { pills, drafts, clearFinishedBackgroundTasks } = begun.inputs;
      const active = steerableCommand(begun);
      const refusal = active ? steerRefusal(begun) : NOT_STEERABLE;
      if (!active || refusal) {
        begun.showError(refusal);
        drafts?.restore(drafts.scopeKey, text);
        throw new Error(refusal ?? NOT_STEERABLE);
      }
      clearFinishedBackgroundTasks?.();
      try {
        await sendInTurn(text, {
          contextItems: pills?.list(),
          clearComposerPillsOnAccepted: true,
          routeModelSelection: true,
          continueCommand: active,
          intent: { mode: 'interrupt', expectedActiveCommandId: active.command_id },
        });
      } catch (error) {
        if (composerShouldRestore(error)) throw error;
      }
    }

    async function sendEnvResumptionMessage(
      conversationId: string,
      text: string,
      clientMessageId: string,
    ): Promise<AcceptedCommand> {
      const sent =
        page().prompts.sentCommand(conversationId, clientMessageId) ?? commandOf(clientMessageId);
      if (sent) return sender.resendCommand(sent, { allowAutomaticReplay: true });
      return sender.submitCommand(text, {
        targetConversationId: conversationId,
        clientMessageId,
        routeModelSelection: true,
      });
    }

    async function sendHeldPrompt(
      conversation_id: string,
      content: string,
      command_id: string,
    ): Promise<boolean> {
      try {
        await sendEnvResumptionMessage(conversation_id, content, command_id);
        return true;
      } catch (error) {
        // What has left shows in the chat.
        if (!composerShouldRestore(error)) return true;
        if (error instanceof SubmissionError && error.retryable) return false;
        const { accountId: author_id, prompts, inputs } = page();
        const about = { command_id, conversation_id, author_id, content, metadata: {} };
        const command = { ...about, kind: 'send', created_at: new Date().toISOString() } as const;
        if (error instanceof TurnPreparationCancelledError) inputs.putBack?.(command);
        else prompts.refuse(command, error, sender.origin);
        return true;
      }
    }

    async function repeatTurn({ command }: ActorCommandEntry): Promise<void> {
      const steering = steeringOf(command.command_id, commandsAround(command.command_id));
      const isUsers = isUserVisibleCommand(command);
      const asked = isUsers ? withSteering(command, steering) : command;
      const { command_id } = await sender.submitCommand(asked.content, {
        repeats: asked,
        retryOfCommandId: command.command_id,
        routeModelSelection: true,
      });
      if (isUsers) return;
      // The service speaks for itself again, and so does whoever steered it.
      for (const steered of steering) {
        await sender.submitCommand(steered.content, {
          repeats: steered,
          retryOfCommandId: steered.command_id,
          intent: { mode: 'interrupt', expectedActiveCommandId: command_id },
        });
      }
    }

    async function sendAgain({ command }: ActorCommandEntry): Promise<void> {
      const { prompts, inputs, showError } = page();
      // A crash may have come before its model was chosen.
      const resend = () =>
        command.metadata.model_selection
          ? sender.resendCommand(command, { allowAutomaticReplay: false })
          : sender.submitCommand(command.content, {
              clientMessageId: command.command_id,
              repeats: command,
              routeModelSelection: true,
            });
      try {
        await prompts.retry(command, sender.origin, resend);
      } catch (error) {
        if (error instanceof TurnPreparationCancelledError) inputs.putBack?.(command);
        else showError((error as Error).message);
      }
    }

    async function handleRetryMessage(turnId: string): Promise<void> {
      const turn = commandsAround(turnId).get(turnId);
      if (!turn || turn.submissionFailure?.retryable === false) return;
      page().inputs.clearFinishedBackgroundTasks?.();
      await (turn.state === 'submission_failed'
        ? sendAgain(turn)
        : repetitions.run(turnId, () => quietly(repeatTurn(turn))));
    }

    return {
      handleSubmit,
      handleSteer,
      sendEnvResumptionMessage,
      sendHeldPrompt,
      async handleQuickAction({ action, prompt }, answer) {
        const pill = page().inputs.pills?.quoteAnswer({ action, ...answer });
        if (!pill) return;
        const options = { contextItems: [pill], routeModelSelection: true };
        await quietly(sender.submitCommand(prompt, options));
      },
      async handleNextAction({ prompt, turnId }) {
        // The button that asks it may still be there.
        if (isUnderWay(prompt)) return;
        page().inputs.clearFinishedBackgroundTasks?.();
        const options = {
          showImmediateTurnStatus: true,
          routeModelSelection: true,
          // The service sees by it whose agent has suggested this.
          ...(turnId && {
            clientMessageId: `next-step:${turnId.split(':').at(-1)}:${newCommandId()}`,
          }),
        };
        await nextActions.run(prompt, () => quietly(sender.submitCommand(prompt, options)));
      },
      handleRetryMessage,
      dismissPrompt(commandId) {
        const command = commandOf(commandId);
        if (command) page().prompts.dismiss(command, sender.origin);
        return command ?? null;
      },
      async handleResubmitMessage(text, editedCommandId) {
        page().inputs.clearFinishedBackgroundTasks?.();
        const options = { showImmediateTurnStatus: true, routeModelSelection: true };
        const edited = commandOf(editedCommandId);
        try {
          await sender.submitCommand(seenText(text), {
            ...options,
            repeats: edited && editedPrompt(edited, page().accountId),
          });
        } catch (error) {
          if (composerShouldRestore(error)) throw error;
        }
      },
      async handleCancel() {
        if (sender.cancelPreparation()) return;
        const { stoppableCommandId, cancelGeneration, prompts, showError } = page();
        const chatId = page().shownConversationId();
        await (chatId && stoppableCommandId
          ? prompts.stop(chatId, stoppableCommandId, cancelGeneration)
          : cancelGeneration()
        ).catch(() => showError('The response could not be stopped. Try again.'));
      },
    };
  }, [page]);
}
