/*
 * Turns a prompt draft into a finished command without sending it. The steps run in a fixed order
 * because later ones use earlier results: uploads need the conversation ID, and the routing
 * request lists the uploaded files. Nearly all waiting goes through one helper, which lets the
 * preparation be cancelled and stops the work if the user has signed out meanwhile. The page is
 * read through a getter again after each wait, since its state may have changed.
 */
import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import { cloudApi } from '../../services/cloud/cloud-api';
import type { ModelSelection } from '../../services/cloud/credentials/model-selection';
import { ChatApiError } from '../../services/cloud/errors/chat-api-error';
import { classifySubmissionError } from '../../services/cloud/errors/submission-failure';
import {
  buildPromptCommand,
  listAttachmentReferences,
  type PromptDraft,
  type PromptIntent,
} from './prompt-draft';
import { accountChanged, type CurrentPage, type SendingPage } from './sending-page';
import { SubmissionError } from './submission-error';
import type { AutoChoice, PromptAttachment, RoutingRequest } from './submission-inputs';
import type { CancelablePreparation } from './turn-preparation';

export interface CommandOptions {
  /**
   * If absent, the page's `ensureConversation` supplies the conversation ID.
   */
  targetConversationId?: string;
  intent?: PromptIntent;
  /**
   * A command whose model selection and coding executor take precedence over those of the page. If
   * it has a model selection, Auto routing is not asked.
   */
  continueCommand?: ActorCommand;
  /** The command after which this prompt will run. */
  queuedBehind?: ActorCommand;
  retryOfCommandId?: string;
  /** Whether Auto routing may select the model for this prompt. */
  routeModelSelection?: boolean;
}

const SEND: PromptIntent = { mode: 'send', expectedActiveCommandId: null };

/** Throws an error unless all files are uploaded and can be sent. */
async function checkAttachments(
  conversationId: string,
  attachments: PromptAttachment[],
): Promise<void> {
  // Files without an ID are dropped here, so a shorter list reveals them: three files with one ID
  // missing give two IDs, and the check below throws.
  const ids = attachments.flatMap(({ attachment_id }) => attachment_id ?? []);
  if (ids.length < attachments.length) {
    throw new Error('A selected attachment is unavailable. Remove it and attach the file again.');
  }
  const response = await cloudApi.preflightAttachments(conversationId, ids).catch((error) => {
    // An error from the chat API keeps its own details. Anything else, such as a failed
    // connection, is reported as temporary and retryable.
    if (error instanceof ChatApiError) throw error;
    throw new SubmissionError(
      classifySubmissionError({
        code: 'attachment_preflight_unavailable',
        classification: 'transient_retryable',
      }),
      { cause: error },
    );
  });
  // A refusal arrives as a normal answer, not as a rejection, so it needs its own check. An empty
  // message also falls back to the default text.
  if (!response.allowed) {
    throw new Error(
      response.message || 'Selected attachments cannot be sent. Remove a file and try again.',
    );
  }
}

/** Creates the request that lets Auto routing select the model for a prompt. */
function createRoutingRequest(
  conversationId: string,
  draft: PromptDraft,
  codingExecutor: string | null,
  intent: PromptIntent,
  queuedBehind: ActorCommand | undefined,
): RoutingRequest {
  return {
    conversationId,
    content: draft.content,
    mimeTypes: draft.attachments.map(({ mime_type }) => mime_type).filter(Boolean),
    commandId: draft.commandId,
    context: {
      attachment_filenames: draft.attachmentFilenames,
      context_pills: draft.contextPayloads,
      default_coding_executor: codingExecutor,
      command_kind: intent.mode,
      expected_active_command_id: intent.expectedActiveCommandId,
      target_command_id: null,
    },
    queuedBehind: queuedBehind?.metadata.model_selection ?? null,
  };
}

/**
 * The order of precedence is the continued command's model, then Auto routing, then the page's
 * selection. `request` is a function so that the routing request is built only if routing takes
 * place.
 */
async function chooseModel(
  { inputs }: SendingPage,
  options: CommandOptions,
  request: () => RoutingRequest,
): Promise<AutoChoice | ModelSelection> {
  const continued = options.continueCommand?.metadata.model_selection;
  if (continued) return continued;
  const { route, selection } = inputs.model;
  return options.routeModelSelection && route ? route(request()) : selection();
}

export interface PreparationCallbacks {
  /** Shows the prompt in the chat while it is being prepared. */
  showPendingPrompt(draft: PromptDraft): void;
  /**
   * May return undefined if there is nothing to wait for.
   */
  assignPromptToConversation(conversationId: string): Promise<unknown> | undefined;
}

/**
 * Prepares a prompt for sending: creates its conversation, selects its model and uploads its files. Rejects if any step
 * fails.
 */
export async function preparePromptForSending(
  page: CurrentPage,
  initialDraft: PromptDraft,
  options: CommandOptions,
  preparation: CancelablePreparation | null,
  { showPendingPrompt, assignPromptToConversation }: PreparationCallbacks,
): Promise<ActorCommand> {
  // Without a preparation the step is simply awaited, and a missing step gives undefined. The
  // sign-out check comes after the wait, because the account can change during it; without it, the
  // next step would run for the wrong account.
  const waitFor = async <Result>(step: Promise<Result> | undefined) => {
    const result = await (step && preparation ? preparation.during(step) : step);
    if (page().presence(null) === 'signed-out') throw accountChanged();
    return result as Result;
  };
  const isCancelled = preparation?.isCancelled ?? (() => false);
  let draft = initialDraft;

  // Runs before a conversation is requested, so a rejection here ends the preparation without
  // asking for one.
  await waitFor(page().inputs.beforeSend?.(draft.content));
  const conversationId =
    options.targetConversationId ??
    (await waitFor(page().ensureConversation(draft.content, isCancelled)));
  await waitFor(assignPromptToConversation(conversationId));
  const { attachments } = page().inputs;
  if (attachments && draft.attachments.length > 0) {
    const prepared = await waitFor(attachments.prepare(conversationId, draft.attachments));
    const ready = prepared.filter(({ status }) => status === 'ready');
    // Compares with the number of files in the draft, so one failed upload stops the whole prompt:
    // three files with two ready throw.
    if (ready.length < draft.attachments.length) {
      throw new Error('Attachment upload did not finish');
    }
    // Copies the draft, so the caller's object stays unchanged. The references are listed again
    // because an uploaded file is named by its ID where it has one, and by its filename otherwise.
    draft = { ...draft, attachments: ready, attachmentFilenames: listAttachmentReferences(ready) };
    await waitFor(checkAttachments(conversationId, ready));
    attachments.onSubmitted?.(ready);
    showPendingPrompt(draft);
  }

  const intent = options.intent ?? SEND;
  const codingExecutor =
    options.continueCommand?.metadata.default_coding_executor ?? page().inputs.model.codingAgent();
  // The callback runs after `draft` has been replaced, so routing sees the uploaded files.
  const model = await waitFor(
    chooseModel(page(), options, () =>
      createRoutingRequest(conversationId, draft, codingExecutor, intent, options.queuedBehind),
    ),
  );
  return buildPromptCommand(draft, {
    conversationId,
    authorId: page().accountId,
    intent,
    model,
    codingExecutor,
    retryOfCommandId: options.retryOfCommandId,
  });
}
