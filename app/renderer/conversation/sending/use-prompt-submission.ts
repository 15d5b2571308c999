import { useMemo } from 'react';
import { useLatest } from '../../kit/use-latest';
import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import type { AcceptedCommand } from '../../services/cloud/actors/collaborator-prompt';
import type { ChatController } from '../chat-controller';
import { shownCommands } from '../rows/build-transcript-rows';
import { ConversationOpener, type OpeningPage } from './open-conversation';
import { PromptSender } from './prompt-sender';
import type { SendingPage } from './sending-page';
import { composerShouldRestore } from './submission-error';

export type PromptSubmissionInputs = Omit<SendingPage, 'ensureConversation'> &
  OpeningPage & { cancelGeneration(): Promise<void> };

type PromptSubmissionOperations = Pick<
  ChatController,
  | 'ensureConversation'
  | 'handleSubmit'
  | 'handleSteer'
  | 'sendEnvResumptionMessage'
  | 'handleQuickAction'
  | 'handleNextAction'
  | 'handleRetryMessage'
  | 'dismissPrompt'
  | 'handleResubmitMessage'
  | 'handleCancel'
>;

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

/** All ways in which a user's words reach the agent. */
export function usePromptSubmission(inputs: PromptSubmissionInputs): PromptSubmissionOperations {
  const latest = useLatest(inputs);
  return useMemo(() => {
    const opener = new ConversationOpener(latest);
    const page = () => ({ ...latest(), ensureConversation: opener.ensureConversation });
    const sender = new PromptSender(page);
    const commandOf = (id: string | null | undefined) => {
      if (!id) return undefined;
      const state = page().thread.readState();
      return (state.commandsById.get(id) ?? shownCommands(state).get(id))?.command;
    };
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

    async function handleSubmit(text: string, clickMonotonicMs?: number): Promise<void> {
      const begun = page();
      const { pills, drafts, clearFinishedBackgroundTasks } = begun.inputs;
      clearFinishedBackgroundTasks?.();
      const sentPills = pills?.list() ?? [];
      const scopeKey = drafts?.scopeKey ?? null;
      pills?.reserve(sentPills);
      pills?.remove(sentPills.map(({ id }) => id));
      drafts?.set('');
      try {
        await sender.submitCommand(text, {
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
        if (!isRefused) return;
        drafts?.restore(scopeKey, text);
        throw error;
      }
    }

    async function handleSteer(text: string): Promise<void> {
      const begun = page();
      const { pills, drafts, clearFinishedBackgroundTasks } = begun.inputs;
      const active = steerableCommand(begun);
      const refusal = active ? steerRefusal(begun) : NOT_STEERABLE;
      if (!active || refusal) {
        begun.showError(refusal);
        throw new Error(refusal ?? NOT_STEERABLE);
      }
      clearFinishedBackgroundTasks?.();
      const scopeKey = drafts?.scopeKey ?? null;
      drafts?.set('');
      try {
        await sender.submitCommand(text, {
          contextItems: pills?.list(),
          clearComposerPillsOnAccepted: true,
          routeModelSelection: true,
          continueCommand: active,
          intent: { mode: 'interrupt', expectedActiveCommandId: active.command_id },
        });
      } catch (error) {
        if (!composerShouldRestore(error)) return;
        drafts?.restore(scopeKey, text);
        throw error;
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

    async function handleRetryMessage(
      text: string,
      commandId?: string | null,
      retryOfCommandId?: string | null,
    ): Promise<void> {
      const { thread, inputs: parts, prompts, showError } = page();
      const failed = commandId ? thread.readState().commandsById.get(commandId) : undefined;
      if (failed?.submissionFailure?.retryable === false) return;
      parts.clearFinishedBackgroundTasks?.();
      if (failed) {
        const { command } = failed;
        // A crash may have come before its model was chosen.
        const resend = () =>
          command.metadata.model_selection
            ? sender.resendCommand(command, { allowAutomaticReplay: false })
            : sender.submitCommand(command.content, {
                clientMessageId: command.command_id,
                repeats: command,
                routeModelSelection: true,
              });
        await prompts.retry(failed.command, sender.origin, resend).catch((error: Error) => {
          showError(error.message);
        });
        return;
      }
      const repeated = sender.submitCommand(text, {
        repeats: commandOf(retryOfCommandId),
        ...(retryOfCommandId && { retryOfCommandId }),
        routeModelSelection: true,
      });
      await quietly(repeated);
    }

    return {
      ensureConversation: opener.ensureConversation,
      handleSubmit,
      handleSteer,
      sendEnvResumptionMessage,
      async handleQuickAction({ action, prompt }, answer) {
        const pill = page().inputs.pills?.quoteAnswer({ action, ...answer });
        if (!pill) return;
        const options = { contextItems: [pill], routeModelSelection: true };
        await quietly(sender.submitCommand(prompt, options));
      },
      async handleNextAction({ prompt }) {
        page().inputs.clearFinishedBackgroundTasks?.();
        const options = { showImmediateTurnStatus: true, routeModelSelection: true };
        await quietly(sender.submitCommand(prompt, options));
      },
      handleRetryMessage,
      dismissPrompt(commandId) {
        const command = commandOf(commandId);
        if (command) page().prompts.dismiss(command, sender.origin);
        return command ?? null;
      },
      async handleResubmitMessage(text, editedCommandId) {
        page().inputs.clearFinishedBackgroundTasks?.();
        await sender.submitCommand(text, {
          repeats: commandOf(editedCommandId),
          showImmediateTurnStatus: true,
          routeModelSelection: true,
        });
      },
      async handleCancel() {
        if (sender.cancelPreparation()) return;
        await latest()
          .cancelGeneration()
          .catch(() => page().showError('The response could not be stopped. Try again.'));
      },
    };
  }, [latest]);
}
