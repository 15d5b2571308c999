/*
 * Sends prompts from the composer, the editor of an old prompt, suggestions and retries through
 * one `PromptSender`, and stops them again. The functions look up the page when they are called,
 * so they work with its current thread and inputs. If sending fails, `composerShouldRestore` tells
 * whether the text belongs back where the user wrote it, in which case the promise rejects, or is
 * already kept as a command. Prompts from the composer also form a chain through `lastSubmitted`:
 * they are sent in order and restored in reverse.
 */
import { useMemo } from 'react';
import { SharedFlights } from '../../../../base/common/single-flight';
import { useLatest } from '../../kit/use-latest';
import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import type { AcceptedCommand } from '../../services/cloud/actors/collaborator-prompt';
import { isTerminalCommandState, isUserVisibleCommand } from '../actor/actor-command';
import type { ActorCommandEntry } from '../actor/actor-state';
import type { ChatController } from '../chat-controller';
import { getCommandsShownInTranscript } from '../rows/build-transcript-rows';
import { removeContextUnlessOwnPrompt, removeInvisibleCharacters } from './edited-prompt';
import { createCommandId } from './prompt-draft';
import { PromptSender, type SubmitOptions } from './prompt-sender';
import { listPromptsSentDuringTurn, mergePromptsOfTurn } from './repeated-turn';
import type { SendingPage } from './sending-page';
import {
  composerShouldRestore,
  SubmissionError,
  TurnPreparationCancelledError,
} from './submission-error';

export interface PromptSubmissionInputs extends SendingPage {
  /** The ID of the command that the Stop button ends. */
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
  sendHeldPrompt(...held: Parameters<ChatController['sendEnvResumptionMessage']>): Promise<boolean>;
};

/**
 * One link in the chain of the composer's prompts. The following prompt waits for `sending`; a
 * prompt that has failed waits for `next` before it restores its text.
 */
interface WrittenPrompt {
  sending: Promise<unknown>;
  /**
   * Set when the user submits another prompt. Resolves when that prompt has been sent or put back into the composer.
   */
  next?: Promise<void>;
}

const NOT_STEERABLE = 'The active turn is not ready to steer yet.';
const NO_ATTACHMENTS =
  'Attachments cannot be steered yet. Press Enter to keep this message queued.';
const NO_ANNOTATIONS = 'Browser annotations cannot be steered; press Enter to queue this message.';

/**
 * Returns the command of the running turn if it can take another prompt. A turn that is stopping,
 * has already reserved an interrupt or isn't loaded gives null.
 */
function findSteerableCommand({ thread }: SendingPage): ActorCommand | null {
  const { control, commandsById } = thread.readState();
  if (!control?.active_command_id || control.phase !== 'running') return null;
  if (control.reserved_interrupt_command_id) return null;
  return commandsById.get(control.active_command_id)?.command ?? null;
}

/**
 * Names what the composer holds that can't join a running turn, or returns null. A file counts
 * once it is ready; one in another state doesn't lead to a refusal.
 */
function getSteerRefusal({ inputs }: SendingPage): string | null {
  if (inputs.attachments?.list().some(({ status }) => status === 'ready')) return NO_ATTACHMENTS;
  const pills = inputs.pills?.list() ?? [];
  return pills.some(({ kind }) => kind === 'browser_annotation') ? NO_ANNOTATIONS : null;
}

/**
 * The turns that are being repeated. They are shared by all pages, so that the user can't repeat a turn twice by
 * leaving the chat and returning.
 */
const repetitions = new SharedFlights<void>();

/** Returns the functions that send prompts to the agent, and stop them. */
export function usePromptSubmission(inputs: PromptSubmissionInputs): PromptSubmissionOperations {
  const page = useLatest(inputs);
  // Keeps the same sender and the same chain of prompts across renders. Creating them anew would
  // lose track of prompts that are still on their way.
  return useMemo(() => {
    const sender = new PromptSender(page);
    /** Returns the loaded part of the history that contains this command. */
    const findCommandsAround = (id: string) => {
      // The transcript may show an old part of the chat, found by a search, whose commands aren't
      // in `commandsById`.
      const state = page().thread.readState();
      return state.commandsById.has(id) ? state.commandsById : getCommandsShownInTranscript(state);
    };
    const findCommand = (id: string | null | undefined) =>
      id ? findCommandsAround(id).get(id)?.command : undefined;
    // Compares by text. A prompt that has failed or finished doesn't count, so the same suggestion
    // can be used again later.
    const isPending = (prompt: string) =>
      [...page().thread.readState().commandsById.values()].some(
        ({ command, state }) =>
          command.content === prompt &&
          state !== 'submission_failed' &&
          !isTerminalCommandState(state),
      );
    const nextActions = new SharedFlights<void>();
    /** Ignore errors from sending the prompt, because the page already shows them. */
    const ignoreErrors = (sending: Promise<unknown>) =>
      sending.then(
        () => {},
        () => {},
      );

    /** Returns the last queued command, after which a new prompt will run. */
    const findLastQueued = () => {
      const { control } = page().thread.readState();
      // With the pending commands `b` and `c`, this is `c`. If nothing is pending, it is the
      // active command, and in an idle chat undefined.
      return findCommand(control?.pending_command_ids.at(-1) ?? control?.active_command_id);
    };

    let lastSubmitted: WrittenPrompt | undefined;
    /**
     * Sends the composer's prompts one after the other, even if the user leaves the chat in the meantime. If a prompt
     * can't be sent, its text returns to the draft and the promise rejects.
     */
    async function sendInOrder(text: string, options: SubmitOptions): Promise<void> {
      // Read before the first wait, because the composer may show another chat by the time the
      // prompt fails. The text must return to the draft it came from.
      const { drafts } = page().inputs;
      const scopeKey = drafts?.scopeKey ?? null;
      const previous = lastSubmitted;
      const submitted: WrittenPrompt = {
        sending: sender.submitCommand(text, { ...options, follows: previous?.sending }),
      };
      lastSubmitted = submitted;
      const finish = async () => {
        try {
          await submitted.sending;
        } catch (error) {
          if (composerShouldRestore(error)) {
            // Read only after the failure, since a successor may have been submitted in the
            // meantime. If 'One', 'Two' and 'Three' fail, the texts return as 'Three', 'Two',
            // 'One'. Without a successor this is undefined, and the wait ends at once.
            await submitted.next;
            drafts?.restore(scopeKey, text);
          }
          throw error;
        } finally {
          // A newer prompt may have taken this place and must keep it, because the prompt after it
          // has to follow that one.
          if (lastSubmitted === submitted) lastSubmitted = undefined;
        }
      };
      const finished = finish();
      // The earlier prompt waits for the end of this one, not for its success, so an error here
      // must not keep it from restoring its own text.
      if (previous) previous.next = ignoreErrors(finished);
      await finished;
    }

    async function handleSubmit(text: string, clickMonotonicMs?: number): Promise<void> {
      const { pills, clearFinishedBackgroundTasks } = page().inputs;
      clearFinishedBackgroundTasks?.();
      const sentPills = pills?.list() ?? [];
      if (sentPills.length > 0) {
        // The pills leave the composer at once, so that a prompt written in the meantime doesn't
        // send them again. Both ways out below have to settle the reservation.
        pills?.reserve(sentPills);
        pills?.remove(sentPills.map(({ id }) => id));
      }
      try {
        await sendInOrder(text, {
          contextItems: sentPills,
          includeComposerAttachments: true,
          showImmediateTurnStatus: true,
          routeModelSelection: true,
          clickMonotonicMs,
          queuedBehind: findLastQueued(),
        });
        pills?.settle(sentPills, { restore: false });
      } catch (error) {
        // A refused prompt gets its pills back together with its text. Otherwise the command in
        // the transcript keeps them, and the promise resolves despite the error.
        const isRefused = composerShouldRestore(error);
        pills?.settle(sentPills, { restore: isRefused });
        if (isRefused) throw error;
      }
    }

    async function handleSteer(text: string): Promise<void> {
      const initialPage = page();
      const { pills, drafts, clearFinishedBackgroundTasks } = initialPage.inputs;
      const active = findSteerableCommand(initialPage);
      const refusal = active ? getSteerRefusal(initialPage) : NOT_STEERABLE;
      if (!active || refusal) {
        initialPage.showError(refusal);
        // `sendInOrder` hasn't started yet and can't restore the text, so it has to be done here.
        drafts?.restore(drafts.scopeKey, text);
        throw new Error(refusal ?? NOT_STEERABLE);
      }
      clearFinishedBackgroundTasks?.();
      try {
        // The turn is fixed at the time of the click. It isn't looked up again, even if the prompt
        // has to wait for earlier ones.
        await sendInOrder(text, {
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
      // A repeated call with the same ID sends the known command again, unchanged, instead of
      // building a second one.
      const sent =
        page().prompts.findSentCommand(conversationId, clientMessageId) ??
        findCommand(clientMessageId);
      if (sent) return sender.resendCommand(sent, { allowAutomaticReplay: true });
      return sender.submitCommand(text, {
        targetConversationId: conversationId,
        clientMessageId,
        routeModelSelection: true,
      });
    }

    // Returns false only for a retryable `SubmissionError`, which leaves the prompt with the
    // caller for a later try. In every other case it counts as done, and sending it again could
    // repeat it.
    async function sendHeldPrompt(
      conversation_id: string,
      content: string,
      command_id: string,
    ): Promise<boolean> {
      try {
        await sendEnvResumptionMessage(conversation_id, content, command_id);
        return true;
      } catch (error) {
        // If the service has received the prompt, it counts as sent, even if its turn has failed.
        if (!composerShouldRestore(error)) return true;
        if (error instanceof SubmissionError && error.retryable) return false;
        // The refused prompt has left no command, so one is built under the same ID to have
        // something to hand back or show as failed.
        const { accountId: author_id, prompts, inputs } = page();
        const commandBase = { command_id, conversation_id, author_id, content, metadata: {} };
        const command = {
          ...commandBase,
          kind: 'send',
          created_at: new Date().toISOString(),
        } as const;
        if (error instanceof TurnPreparationCancelledError) inputs.putBack?.(command);
        else prompts.showAsFailed(command, error, sender.origin);
        return true;
      }
    }

    async function repeatTurn({ command }: ActorCommandEntry): Promise<void> {
      const steering = listPromptsSentDuringTurn(
        command.command_id,
        findCommandsAround(command.command_id),
      );
      const isFromUser = isUserVisibleCommand(command);
      // A prompt of the user absorbs the prompts that steered it. Any other command is repeated as
      // it was, and those prompts follow one by one as interrupts of the new command, not of the
      // failed one. If one of them fails, the rest isn't sent.
      const repeated = isFromUser ? mergePromptsOfTurn(command, steering) : command;
      const { command_id } = await sender.submitCommand(repeated.content, {
        promptToRepeat: repeated,
        retryOfCommandId: command.command_id,
        routeModelSelection: true,
      });
      if (isFromUser) return;
      for (const steered of steering) {
        await sender.submitCommand(steered.content, {
          promptToRepeat: steered,
          retryOfCommandId: steered.command_id,
          intent: { mode: 'interrupt', expectedActiveCommandId: command_id },
        });
      }
    }

    async function sendAgain({ command }: ActorCommandEntry): Promise<void> {
      const { prompts, inputs, showError } = page();
      // A command with a model can go out again as it is. One without, such as those built in
      // `sendHeldPrompt`, is submitted anew under its old ID so that a model is chosen for it.
      const resend = () =>
        command.metadata.model_selection
          ? sender.resendCommand(command, { allowAutomaticReplay: false })
          : sender.submitCommand(command.content, {
              clientMessageId: command.command_id,
              promptToRepeat: command,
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
      const turn = findCommandsAround(turnId).get(turnId);
      // Only an explicit `false` rules out a retry; a failure that says nothing about it can be
      // retried.
      if (!turn || turn.submissionFailure?.retryable === false) return;
      page().inputs.clearFinishedBackgroundTasks?.();
      // A prompt that failed on its way is sent under its own ID. A turn that was already accepted
      // needs a new command, and clicks on any page share one repetition of it.
      if (turn.state === 'submission_failed') await sendAgain(turn);
      else await repetitions.run(turnId, () => ignoreErrors(repeatTurn(turn)));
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
        await ignoreErrors(sender.submitCommand(prompt, options));
      },
      async handleNextAction({ prompt, turnId }) {
        // Ignores another click on a suggestion if its prompt was already sent.
        if (isPending(prompt)) return;
        page().inputs.clearFinishedBackgroundTasks?.();
        // For a turn ID that ends in `:42`, the command ID starts with `next-step:42:`. The random
        // end keeps two uses of the suggestion apart.
        const options = {
          showImmediateTurnStatus: true,
          routeModelSelection: true,
          // This ID tells the cloud service which turn has suggested the prompt.
          ...(turnId && {
            clientMessageId: `next-step:${turnId.split(':').at(-1)}:${createCommandId()}`,
          }),
        };
        await nextActions.run(prompt, () => ignoreErrors(sender.submitCommand(prompt, options)));
      },
      handleRetryMessage,
      dismissPrompt(commandId) {
        const command = findCommand(commandId);
        if (command) page().prompts.dismiss(command, sender.origin);
        return command ?? null;
      },
      async handleResubmitMessage(text, editedCommandId) {
        page().inputs.clearFinishedBackgroundTasks?.();
        const options = { showImmediateTurnStatus: true, routeModelSelection: true };
        // Without an ID this is undefined, and the text is sent as a new prompt that takes over no
        // files or quotes.
        const edited = findCommand(editedCommandId);
        try {
          await sender.submitCommand(removeInvisibleCharacters(text), {
            ...options,
            promptToRepeat: edited && removeContextUnlessOwnPrompt(edited, page().accountId),
          });
        } catch (error) {
          // The rejection lets the editor keep the text. Any other failure is swallowed here,
          // because the transcript already shows the prompt.
          if (composerShouldRestore(error)) throw error;
        }
      },
      async handleCancel() {
        // Prompts that are still being prepared are dropped first, and the running answer goes on.
        // Stopping that as well takes another click.
        const wasPreparing = sender.cancelPreparation();
        if (wasPreparing) return;
        const { stoppableCommandId, cancelGeneration, prompts, showError } = page();
        const chatId = page().shownConversationId();
        try {
          // Without a chat or a command there is nothing to stop by ID, so the generation is
          // canceled directly.
          if (chatId && stoppableCommandId) {
            await prompts.stop(chatId, stoppableCommandId, cancelGeneration);
          } else {
            await cancelGeneration();
          }
        } catch {
          showError('The response could not be stopped. Try again.');
        }
      },
    };
  }, [page]);
}
