import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import type { AcceptedCommand } from '../../services/cloud/actors/collaborator-prompt';
import { cloudApi } from '../../services/cloud/cloud-api';
import {
  isRuntimeAdmissionError,
  RuntimeAdmissionError,
} from '../../services/cloud/errors/runtime-admission-error';
import type { PromptSubmission } from '../../services/realtime/prompt-submission';
import { wouldQueueLocally } from '../actor/command-queue';
import type { ContextPill } from '../pills/context-pill';
import { parseContextPills } from '../pills/parse-context-pills';
import { serializeContextPill } from '../pills/serialize-context-pill';
import type { PromptOrigin } from './pending-prompts';
import { type CommandOptions, prepareCommand } from './prepare-command';
import { preparingRows } from './preparing-rows';
import {
  attachmentNames,
  millisecondsSince,
  newCommandId,
  type PromptDraft,
  promptContent,
} from './prompt-draft';
import { accountChanged, type CurrentPage } from './sending-page';
import {
  readSubmissionFailure,
  SubmissionError,
  TurnPreparationCancelledError,
} from './submission-error';
import { TurnPreparation } from './turn-preparation';

export interface SubmitOptions extends CommandOptions {
  includeComposerAttachments?: boolean;
  /** An earlier prompt, whose files and quotes go along with this one. */
  repeats?: ActorCommand;
  contextItems?: ContextPill[];
  clientMessageId?: string;
  /** Shows the turn before it has begun, and lets the user stop it. */
  showImmediateTurnStatus?: boolean;
  /** A reading of `performance.now`. */
  clickMonotonicMs?: number;
  clearComposerPillsOnAccepted?: boolean;
}

const HOST_MISMATCH = 'conversation_actor_host_mismatch';

const notSent = (error: unknown) =>
  new SubmissionError(readSubmissionFailure(error, false), {
    composerShouldRestore: true,
    cause: error,
  });

const RECOVERY_PENDING = {
  code: 'prompt_submission_recovery_pending',
  classification: 'transient_retryable',
};

function promptOf(command: ActorCommand, elapsedMs: () => number): PromptSubmission {
  const { metadata } = command;
  if (!metadata.model_selection) throw new Error('The prompt names no model.');
  const preparationElapsedMs = metadata.preparation_elapsed_ms ?? 0;
  let effective: number | undefined;
  return {
    message: command.content,
    modelSelection: metadata.model_selection,
    attachmentFilenames: metadata.attachment_filenames,
    contextPills: metadata.context_pills,
    clientMessageId: command.command_id,
    intent: {
      mode: command.kind,
      expectedActiveCommandId: command.expected_active_command_id ?? null,
      ...(command.target_command_id && { targetCommandId: command.target_command_id }),
    },
    defaultCodingExecutor: metadata.default_coding_executor,
    timing: {
      actionStartedAt: command.created_at ?? new Date().toISOString(),
      preparationElapsedMs,
      getEffectivePreparationElapsedMs: () => {
        effective ??= Math.max(preparationElapsedMs, elapsedMs());
        return effective;
      },
    },
    routingExpectedFundingKind: metadata.routing_expected_funding_kind,
    routingExpectedCredentialProvider: metadata.routing_expected_credential_provider,
    routingClassifier: metadata.routing_classifier,
    routingParentDecisionId: metadata.routing_parent_decision_id,
  };
}

/** Takes what a page's user wants to say to the conversation's actor, and tells the page about it. */
export class PromptSender {
  private preparation: TurnPreparation | null = null;
  readonly origin: PromptOrigin;

  constructor(private readonly page: CurrentPage) {
    this.origin = {
      presence: (conversationId) => page().presence(conversationId),
      get thread() {
        return page().thread;
      },
    };
  }

  /** Whether there was a prompt that had not left yet. */
  cancelPreparation(): boolean {
    if (!this.preparation || this.preparation.isCancelled()) return false;
    this.preparation.cancel();
    return true;
  }

  submitCommand = async (text: string, options: SubmitOptions): Promise<AcceptedCommand> => {
    const page = this.page();
    const { inputs } = page;
    const attachments = options.includeComposerAttachments
      ? (inputs.attachments?.list() ?? []).filter(({ status }) => status === 'ready')
      : [];
    const repeated = options.repeats?.metadata;
    const pills = options.contextItems ?? parseContextPills(repeated?.context_pills) ?? [];
    const draft: PromptDraft = {
      commandId: options.clientMessageId ?? newCommandId(),
      content: promptContent(text, pills),
      createdAt: new Date().toISOString(),
      startedAt: performance.now(),
      attachments,
      attachmentFilenames: repeated?.attachment_filenames ?? attachmentNames(attachments),
      pills,
      contextPayloads: repeated?.context_pills ?? pills.map(serializeContextPill),
    };
    if (!draft.content && draft.attachmentFilenames.length === 0) {
      throw notSent(new Error('Cannot send an empty message'));
    }
    const target = options.targetConversationId ?? page.shownConversationId();
    if (target && page.prompts.isRecovering(target)) throw notSent(RECOVERY_PENDING);

    page.showError(null);
    const preparation = this.beginTurn(draft, options);
    if (attachments.length > 0) inputs.attachments?.markSubmitted(attachments);
    let hasRows = false;
    const showPreparing = (shown: PromptDraft) => {
      const { conversationId, thread, accountId } = this.page();
      const isNewChat = !conversationId && thread.readState().commandsById.size === 0;
      const isRouted = options.routeModelSelection && inputs.model.route && preparation;
      if (hasRows || (!isNewChat && !isRouted)) return;
      hasRows = true;
      this.page().showPreparing(preparingRows(shown, accountId));
    };
    const dropTurn = () => {
      if (options.showImmediateTurnStatus) inputs.onTurnPreparationFailed?.(draft.commandId);
    };

    let command: ActorCommand;
    try {
      command = await prepareCommand(this.page, draft, options, preparation, showPreparing);
    } catch (error) {
      dropTurn();
      if (attachments.length > 0) inputs.attachments?.rollBack(attachments);
      this.page().showPreparing([]);
      const isCancelled = error instanceof TurnPreparationCancelledError;
      const failure = isCancelled ? error : notSent(error);
      this.page().showError(isCancelled ? null : failure.message);
      throw failure;
    } finally {
      if (this.preparation === preparation) this.preparation = null;
    }

    const isHere = () => this.page().presence(command.conversation_id) === 'here';
    try {
      const sending = this.dispatch(command, () => millisecondsSince(draft.startedAt), true);
      if (hasRows && this.page().conversationId) this.page().showPreparing([]);
      const answer = await sending;
      if (isHere()) {
        if (attachments.length > 0) inputs.attachments?.clear(attachments);
        if (options.clearComposerPillsOnAccepted) inputs.pills?.remove(pills.map(({ id }) => id));
      }
      return answer;
    } catch (error) {
      const { resolutionInProgress, classification, cause } = error as SubmissionError;
      if (resolutionInProgress || isHere()) dropTurn();
      if (!resolutionInProgress && isHere()) {
        if (isRuntimeAdmissionError(cause)) inputs.attachments?.clear(attachments);
        else if (attachments.length > 0 && classification !== 'submission_ambiguous') {
          inputs.attachments?.rollBack(attachments);
        }
        this.page().showPreparing([]);
      }
      throw error;
    }
  };

  /** The very same command: whoever has it already will know it. */
  resendCommand = async (
    command: ActorCommand,
    { allowAutomaticReplay }: { allowAutomaticReplay: boolean },
  ): Promise<AcceptedCommand> => {
    this.page().showError(null);
    try {
      await this.page().inputs.beforeSend?.(command.content);
      if (this.page().presence(command.conversation_id) === 'signed-out') throw accountChanged();
    } catch (error) {
      const failure = notSent(error);
      this.page().showError(failure.message);
      throw failure;
    }
    const elapsedMs = () => Date.now() - Date.parse(command.created_at ?? '');
    return this.dispatch(command, () => elapsedMs() || 0, allowAutomaticReplay);
  };

  private beginTurn(draft: PromptDraft, options: SubmitOptions): TurnPreparation | null {
    if (!options.showImmediateTurnStatus) return null;
    const { commandId, content } = draft;
    const { clickMonotonicMs } = options;
    const turn = { commandId, goal: content, startedAt: Date.parse(draft.createdAt) };
    const isShown = this.page().inputs.onTurnPreparing?.({ ...turn, clickMonotonicMs });
    if (isShown === false) return null;
    this.preparation = new TurnPreparation(commandId);
    return this.preparation;
  }

  private dispatch(
    command: ActorCommand,
    elapsedMs: () => number,
    allowAutomaticReplay: boolean,
  ): Promise<AcceptedCommand> {
    const { conversation_id } = command;
    const { thread, prompts, inputs } = this.page();
    const waits = wouldQueueLocally(thread.readState(), command);
    const prompt = promptOf(command, elapsedMs);
    let mayRecoverHost = true;
    const send = async () => {
      try {
        return await this.page().sendMessage(conversation_id, prompt);
      } catch (error) {
        if ((error as { code?: unknown }).code !== HOST_MISMATCH || !mayRecoverHost) throw error;
        mayRecoverHost = false;
        if (!(await this.recoverHost(conversation_id))) throw error;
        return this.page().sendMessage(conversation_id, prompt);
      }
    };
    const sent = prompts.send(command, { origin: this.origin, send, allowAutomaticReplay });
    if (!waits && this.page().presence(conversation_id) === 'here') inputs.followLatest?.('send');
    return sent;
  }

  /** The conversation was bound to a checkout that this computer no longer has under that name. */
  private async recoverHost(conversationId: string): Promise<boolean> {
    const { checkout } = this.page().inputs;
    if (!checkout?.refresh) return false;
    try {
      const bindingId = await checkout.refresh();
      if (!bindingId || this.page().presence(conversationId) === 'signed-out') return false;
      await cloudApi.recoverConversationActorHost(conversationId, bindingId);
      return true;
    } catch (error) {
      throw new RuntimeAdmissionError((error as Error).message, true, HOST_MISMATCH);
    }
  }
}
