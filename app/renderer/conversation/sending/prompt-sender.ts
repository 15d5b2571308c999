/*
 * Takes prompts from submission to the conversation's actor in two phases. Preparation builds the
 * command and, if it fails, gives the files back to the composer; delivery then sends the command
 * and clears the composer. A resent command skips preparation and joins at the shared dispatch
 * step, which can recover a mismatched host once. Running preparations and temporary transcript
 * rows are kept per sender, and the page is read anew through a getter because it may change
 * during a wait.
 */
import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import type { AcceptedCommand } from '../../services/cloud/actors/collaborator-prompt';
import { cloudApi } from '../../services/cloud/cloud-api';
import {
  isRuntimeAdmissionError,
  RuntimeAdmissionError,
} from '../../services/cloud/errors/runtime-admission-error';
import { logStructured } from '../../services/session/structured-log';
import { wouldQueueLocally } from '../actor/command-queue';
import type { TranscriptRow } from '../rows/transcript-row';
import { type OutgoingPrompt, storeOutgoingPrompt } from './outgoing-prompt';
import type { PromptOrigin } from './pending-prompts';
import { type CommandOptions, preparePromptForSending } from './prepare-command';
import { createTemporaryPromptRows } from './preparing-rows';
import { createPromptDraft, type DraftOptions, type PromptDraft } from './prompt-draft';
import { accountChanged, type CurrentPage } from './sending-page';
import { incrementSentPromptCount } from './sent-prompts';
import {
  composerShouldRestore,
  createSubmissionFailure,
  SubmissionError,
  TurnPreparationCancelledError,
} from './submission-error';
import { CancelablePreparation } from './turn-preparation';

export interface SubmitOptions extends CommandOptions, DraftOptions {
  /** Whether to show the turn, with a button to stop it, while the prompt is still being prepared. */
  showImmediateTurnStatus?: boolean;
  /** The `performance.now` time of the user's click. */
  clickMonotonicMs?: number;
  /**
   * Also takes effect after most failed deliveries, since those empty the composer too.
   */
  clearComposerPillsOnAccepted?: boolean;
  /** Resolves once the previous prompt has been sent. Wait for it before sending this one. */
  follows?: Promise<unknown>;
}

/**
 * A failed predecessor doesn't stop this prompt, unless its error says that the composer should be
 * restored. Such an error is passed on and ends this prompt's preparation as well.
 */
const waitForPrompt = (sent: Promise<unknown>) =>
  sent.catch((error) => {
    if (composerShouldRestore(error)) throw error;
  });

const HOST_MISMATCH = 'conversation_actor_host_mismatch';

/**
 * For failures before the command is dispatched. The flag marks the prompt as one whose text
 * should return to the composer.
 */
const createNotSentError = (error: unknown) =>
  new SubmissionError(createSubmissionFailure(error, false), {
    composerShouldRestore: true,
    cause: error,
  });

const RECOVERY_PENDING = {
  code: 'prompt_submission_recovery_pending',
  classification: 'transient_retryable',
};

const logPrepared = ({ conversation_id, command_id, metadata }: ActorCommand) =>
  logStructured('[local-model-routing] actor command prepared', {
    conversationId: conversation_id,
    commandId: command_id,
    modelId: metadata.model_selection?.model_id,
    provider: metadata.model_selection?.provider,
    effort: metadata.model_selection?.effort ?? null,
    expectedFundingKind: metadata.routing_expected_funding_kind ?? null,
    expectedCredentialProvider: metadata.routing_expected_credential_provider ?? null,
  });

const logAnswered = ({ conversation_id, command_id }: ActorCommand, answer: AcceptedCommand) =>
  logStructured('[local-model-routing] actor command response', {
    conversationId: conversation_id,
    commandId: command_id,
    status: answer.status,
    actorSequence: answer.actor_sequence ?? null,
  });

/** Sends the prompts of a chat page to the conversation's actor, and informs the page about them. */
export class PromptSender {
  /**
   * Filled when a turn begins and emptied when its preparation ends, whether it succeeds or not.
   */
  private readonly preparations = new Set<CancelablePreparation>();
  /** The transcript rows of prompts that are being prepared, by command ID. */
  private readonly waitingRows = new Map<string, TranscriptRow[]>();
  readonly origin: PromptOrigin;

  /**
   * The members of `origin` ask for the page on each access, so a prompt that is sent later still
   * sees the current page and thread.
   */
  constructor(private readonly page: CurrentPage) {
    this.origin = {
      presence: (conversationId) => page().presence(conversationId),
      get thread() {
        return page().thread;
      },
    };
  }

  /** Stops all prompts that are still being prepared. Returns false if there were none. */
  cancelPreparation(): boolean {
    // Leaves out preparations that are cancelled but not yet cleaned up, so a second call right
    // after the first returns false.
    const running = [...this.preparations].filter((preparation) => !preparation.isCancelled());
    for (const preparation of running) preparation.cancel();
    return running.length > 0;
  }

  submitCommand = async (text: string, options: SubmitOptions): Promise<AcceptedCommand> => {
    const page = this.page();
    const draft = createPromptDraft(text, options, page.inputs);
    // Checks the filenames, not the attachments, because a repeated prompt can name earlier files
    // while its attachment list is empty.
    if (!draft.content && draft.attachmentFilenames.length === 0) {
      throw createNotSentError(new Error('Cannot send an empty message'));
    }
    const target = options.targetConversationId ?? page.shownConversationId();
    // Comes before the error is cleared and the prompt is counted, so a submission refused here
    // changes neither.
    if (target && page.prompts.isRecovering(target, draft.commandId))
      throw createNotSentError(RECOVERY_PENDING);
    page.showError(null);
    if (target) incrementSentPromptCount(target);
    // Stored before the first wait, so the copy covers the whole preparation.
    const crashCopy = this.storeOutgoing(draft, options, target);
    if (!target) page.inputs.drafts?.keepApart?.(draft.commandId);
    try {
      const command = await this.prepare(draft, options, crashCopy);
      // The `await` matters: without it, the `finally` block would run while the delivery is still
      // under way.
      return await this.deliver(draft, options, command, crashCopy);
    } finally {
      // After a successful dispatch the copy has already been ended in `deliver`. This call covers
      // a failed preparation.
      crashCopy?.end();
      page.inputs.drafts?.rejoin?.();
    }
  };

  /**
   * Stores the prompt, so that it can be restored after a crash. Returns null for prompts that are already stored
   * elsewhere, such as retries.
   */
  private storeOutgoing(
    draft: PromptDraft,
    { clientMessageId, retryOfCommandId }: SubmitOptions,
    conversationId: string | null,
  ): OutgoingPrompt | null {
    const { accountId, inputs, thread } = this.page();
    const scopeKey = inputs.drafts?.scopeKey;
    if (clientMessageId || retryOfCommandId || !scopeKey) return null;
    const turns = [...thread.readState().commandsById.values()];
    // Turns without a sequence count as 0, and so does an empty thread: sequences 4, none and 7
    // give 7.
    const newestSequence = Math.max(0, ...turns.map((turn) => turn.executionSequence ?? 0));
    return storeOutgoingPrompt(draft, { accountId, conversationId, scopeKey, newestSequence });
  }

  private async prepare(
    draft: PromptDraft,
    options: SubmitOptions,
    crashCopy: OutgoingPrompt | null,
  ): Promise<ActorCommand> {
    const { inputs } = this.page();
    const { attachments } = draft;
    const preparation = this.beginTurn(draft, options);
    // Without a cancelable preparation, routing alone is no reason to show temporary rows.
    const isRouted = Boolean(options.routeModelSelection && inputs.model.route && preparation);
    if (attachments.length > 0) inputs.attachments?.markSubmitted(attachments);
    const showPreparing = (shown: PromptDraft) => {
      const { conversationId, thread, accountId, inputs } = this.page();
      const isNewChat = !conversationId && thread.readState().commandsById.size === 0;
      // Temporary rows appear only for a new chat, a routed prompt, one that follows another, or
      // one that is held back. Other prompts get none.
      if (!isNewChat && !isRouted && !options.follows && !inputs.isHeldBack?.()) return;
      // Keyed by command ID, so the second call, made after the upload, replaces the first rows
      // instead of adding more.
      this.waitingRows.set(draft.commandId, createTemporaryPromptRows(shown, accountId));
      this.showWaiting();
    };
    showPreparing(draft);
    try {
      // The rows are already visible during this wait. Nothing of this prompt is prepared until
      // the previous one has settled.
      if (options.follows) await waitForPrompt(options.follows);
      return await preparePromptForSending(this.page, draft, options, preparation, {
        showPendingPrompt: showPreparing,
        assignPromptToConversation: (conversationId) => crashCopy?.joinChat(conversationId),
      });
    } catch (error) {
      this.dropTurn(draft, options);
      if (attachments.length > 0) inputs.attachments?.rollBack(attachments);
      // A cancellation is the user's wish and not a fault, so it is rethrown as it is and clears
      // the error message.
      const isCancelled = error instanceof TurnPreparationCancelledError;
      const failure = isCancelled ? error : createNotSentError(error);
      this.page().showError(isCancelled ? null : failure.message);
      throw failure;
    } finally {
      if (preparation) this.preparations.delete(preparation);
    }
  }

  private async deliver(
    { attachments, pills, ...draft }: PromptDraft,
    options: SubmitOptions,
    command: ActorCommand,
    crashCopy: OutgoingPrompt | null,
  ): Promise<AcceptedCommand> {
    // A function, because the user may open another conversation while the prompt is being sent.
    // The composer is then left alone, as it belongs to what is now shown.
    const isOnScreen = () => this.page().presence(command.conversation_id) === 'here';
    const { attachments: files, pills: quotes, model } = this.page().inputs;
    const isRouted = Boolean(options.routeModelSelection && model.route);
    const emptyComposer = () => {
      if (!isOnScreen()) return;
      if (attachments.length > 0) files?.clear(attachments);
      if (options.clearComposerPillsOnAccepted) quotes?.remove(pills.map(({ id }) => id));
    };
    if (isRouted) logPrepared(command);
    try {
      // Not awaited yet: the command is handed to `prompts.send` first, and the temporary rows are
      // removed after that. Removing them earlier would leave a moment in which neither holds the
      // prompt.
      const sending = this.dispatch(command, true);
      crashCopy?.end();
      this.waitingRows.delete(draft.commandId);
      // While the page has no conversation ID, it isn't told about the removal and keeps the rows
      // it was last given.
      if (this.page().conversationId) this.showWaiting();
      const response = await sending;
      if (isRouted) logAnswered(command, response);
      emptyComposer();
      return response;
    } catch (error) {
      const { resolutionInProgress } = error as SubmissionError;
      // A failed prompt that is off screen keeps its turn, unless its outcome is still being
      // resolved.
      if (resolutionInProgress || isOnScreen()) this.dropTurn(draft, options);
      if (error instanceof TurnPreparationCancelledError) files?.rollBack(attachments);
      // Removes the files and quotes of the failed prompt from the composer, because the next prompt would send them
      // again. The failed prompt in the chat still has them.
      else if (!resolutionInProgress) emptyComposer();
      throw error;
    }
  }

  private showWaiting(): void {
    // Passes the rows of all waiting prompts, in the order they were first added: two prompts give
    // four rows.
    this.page().showPreparing([...this.waitingRows.values()].flat());
  }

  private dropTurn({ commandId }: Pick<PromptDraft, 'commandId'>, options: SubmitOptions): void {
    this.waitingRows.delete(commandId);
    this.showWaiting();
    if (options.showImmediateTurnStatus) this.page().inputs.onTurnPreparationFailed?.(commandId);
  }

  /** Sends the same command again. If the actor has already received it, the command doesn't run twice. */
  resendCommand = async (
    command: ActorCommand,
    { allowAutomaticReplay }: { allowAutomaticReplay: boolean },
  ): Promise<AcceptedCommand> => {
    this.page().showError(null);
    try {
      await this.page().inputs.beforeSend?.(command.content);
      // `beforeSend` may take a while, so the account is checked after it and before the command
      // goes out.
      if (this.page().presence(command.conversation_id) === 'signed-out') throw accountChanged();
    } catch (error) {
      const failure = createNotSentError(error);
      this.page().showError(failure.message);
      throw failure;
    }
    return this.dispatch(command, allowAutomaticReplay);
  };

  private beginTurn(draft: PromptDraft, options: SubmitOptions): CancelablePreparation | null {
    if (!options.showImmediateTurnStatus) return null;
    const { commandId, content } = draft;
    const { clickMonotonicMs } = options;
    const turn = { commandId, goal: content, startedAt: Date.parse(draft.createdAt) };
    const isShown = this.page().inputs.onTurnPreparing?.({ ...turn, clickMonotonicMs });
    // Only an explicit false declines the turn. A page without this handler gives undefined and
    // still gets a cancelable preparation.
    if (isShown === false) return null;
    const preparation = new CancelablePreparation(commandId);
    this.preparations.add(preparation);
    return preparation;
  }

  private dispatch(command: ActorCommand, allowAutomaticReplay: boolean): Promise<AcceptedCommand> {
    const { conversation_id, metadata } = command;
    const { thread, prompts, inputs } = this.page();
    // Read before the command is handed over, so that the answer describes the queue as this
    // command finds it.
    const waits = wouldQueueLocally(thread.readState(), command);
    // The page's selection is a fallback for commands that carry none. A resent command keeps its
    // original model.
    const model_selection = metadata.model_selection ?? inputs.model.selection();
    const complete = { ...command, metadata: { ...metadata, model_selection } };
    // Declared outside `send`, so one dispatch recovers the host at most once, even if `send` is
    // called again for a replay.
    let mayRecoverHost = true;
    const send = async () => {
      try {
        return await this.page().sendMessage(complete);
      } catch (error) {
        const hasCheckoutIdChanged =
          (error as { code?: unknown }).code === HOST_MISMATCH && !isRuntimeAdmissionError(error);
        if (!hasCheckoutIdChanged || !mayRecoverHost) throw error;
        mayRecoverHost = false;
        const isRecovered = await this.recoverHost(conversation_id);
        if (!isRecovered) throw error;
        // An error from this second attempt goes straight to the caller.
        return this.page().sendMessage(complete);
      }
    };
    const sent = prompts.send(command, { origin: this.origin, send, allowAutomaticReplay });
    // A command that has to wait in the queue is not reported as sent, nor is one whose
    // conversation is off screen.
    if (!waits && this.page().presence(conversation_id) === 'here') inputs.showSent?.(command);
    return sent;
  }

  /**
   * Returns false if recovery isn't possible, and the caller then rethrows the original mismatch
   * error.
   */
  private async recoverHost(conversationId: string): Promise<boolean> {
    const { checkout } = this.page().inputs;
    if (!checkout?.refresh) return false;
    try {
      const bindingId = await checkout.refresh();
      if (!bindingId || this.page().presence(conversationId) === 'signed-out') return false;
      await cloudApi.recoverConversationActorHost(conversationId, bindingId);
      return true;
    } catch (error) {
      // A failed refresh or recovery replaces the original error. It keeps the mismatch code but
      // is an admission error, a kind that `send` excludes from host recovery.
      throw new RuntimeAdmissionError((error as Error).message, true, HOST_MISMATCH);
    }
  }
}
