/*
 * Turns a prompt from the desktop into a command, posts it to the cloud service and translates the
 * outcome into the desktop's terms. `submit` checks the prompt, gives it an ID and joins a
 * submission of the same prompt that is still in progress, then `#post` builds the command and
 * sends it. Failures pass through `failureOf`, whose main distinction is whether the prompt
 * certainly wasn't stored or may have been. The caller needs this distinction to know whether
 * sending again could repeat the prompt.
 */
import type {
  SubmitPromptRequest,
  SubmitPromptResponse,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { renamePromptPropertiesForCloudService } from '../../../base/common/prompt-metadata';
import { type ConversationCommand, ORIGIN_RUNTIME_HEADER } from '../../runtime-link';
import { RuntimeFailure } from '../runtime-failure';
import { type CheckoutDescription, describeCheckout } from '../turns/checkout-state';
import { CloudRefusal, type CloudRequests, CloudUnreachable } from './cloud-requests';

/** The error codes of the cloud service for which the desktop has its own messages. */
const KNOWN_REFUSALS = new Set([
  'runtime_admission_cancelled',
  'conversation_actor_host_mismatch',
  'runtime_binding_stale',
  'runtime_owner_mismatch',
  'invalid_attachment',
  'unsupported_attachment',
  'unsupported_model',
  'context_length',
  'context_over_budget',
]);

const KINDS = ['send', 'interrupt', 'promote_interrupt'] as const;
/**
 * Replaces the 30 seconds that `CloudRequests` allows by default.
 */
const SUBMISSION_TIMEOUT_MS = 90_000;

/** Converts an error of the cloud service to one for which the desktop has a message. */
function failureOf(error: unknown): unknown {
  // The order of these checks matters, because the later ones are broader. If the connection was
  // refused, the prompt can't have arrived, so the failure is retryable. After a timeout it may
  // have arrived, so the result is ambiguous.
  if (error instanceof CloudUnreachable) {
    return error.mayHaveArrived
      ? new RuntimeFailure('unavailable', 'prompt_submission_ambiguous', 'submission_ambiguous')
      : new RuntimeFailure('unavailable', 'sidecar_backend_unavailable', 'transient_retryable');
  }
  if (!(error instanceof CloudRefusal)) return error;
  const { status, code } = error;
  // Comes before the status checks, so a known code is kept even if it arrives with status 429 or
  // 500.
  if (KNOWN_REFUSALS.has(code)) return new RuntimeFailure('failed_precondition', code);
  if (status === 401) return new RuntimeFailure('unauthenticated', 'sidecar_backend_auth_failed');
  if (status === 429) {
    return new RuntimeFailure('unavailable', 'sidecar_backend_rate_limited', 'transient_retryable');
  }
  // Must stay above the check for status 500 and higher, which would otherwise report a full disk
  // as an ambiguous submission.
  if (code === 'disk_full') return new RuntimeFailure('unavailable', code, 'transient_retryable');
  // The cloud service may have stored the prompt before it failed, so it's unclear whether the prompt was submitted.
  if (status >= 500) {
    return new RuntimeFailure('unavailable', 'prompt_submission_ambiguous', 'submission_ambiguous');
  }
  return new RuntimeFailure('failed_precondition', 'sidecar_backend_request_rejected');
}

/** Converts a prompt from the desktop to a command for the conversation actor. */
function createConversationCommand(
  request: SubmitPromptRequest,
  authorId: string,
): ConversationCommand {
  // An unknown or missing mode counts as an ordinary `send`.
  const kind = KINDS.find((name) => name === request.actorIntentMode) ?? 'send';
  return {
    command_id: request.clientMessageId,
    conversation_id: request.conversationId,
    kind,
    author_id: authorId,
    content: request.message,
    created_at: request.actionStartedAt || new Date().toISOString(),
    expected_active_command_id: request.expectedActiveCommandId || undefined,
    target_command_id: request.targetCommandId || undefined,
    metadata: renamePromptPropertiesForCloudService(request),
  };
}

function text(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

export interface PromptSubmissionOptions {
  requests: CloudRequests;
  accountId(): string;
  originRuntimeId(): string;
  rememberCheckoutState(commandId: string, state: CheckoutDescription): void;
}

/** Sends the desktop's prompts to the conversation actor, which decides when each of them runs. */
export class PromptSubmission {
  readonly #options: PromptSubmissionOptions;
  /**
   * The submissions in progress. If the same prompt is submitted again in the meantime, both calls share one request.
   * If it is submitted again later, the conversation actor recognizes the repetition.
   */
  readonly #submissions = new Map<string, Promise<SubmitPromptResponse>>();

  constructor(options: PromptSubmissionOptions) {
    this.#options = options;
  }

  async submit(request: SubmitPromptRequest): Promise<SubmitPromptResponse> {
    const { conversationId, message, attachmentFilenames, contextPills, targetCommandId } = request;
    // A prompt without text is still valid if it has attachments, context pills or a target
    // command.
    const isEmpty =
      message.trim() === '' &&
      attachmentFilenames.length === 0 &&
      contextPills.length === 0 &&
      !targetCommandId;
    if (!conversationId || isEmpty) {
      throw new RuntimeFailure('invalid_argument', 'missing_prompt_payload');
    }
    // A prompt without an ID gets a new one on each call, so two such calls are never joined.
    const clientMessageId = request.clientMessageId || crypto.randomUUID();
    // Encoding the pair as JSON keeps the two IDs apart. Plain concatenation would give `a` with
    // `bc` the same key as `ab` with `c`.
    const key = JSON.stringify([conversationId, clientMessageId]);
    let submission = this.#submissions.get(key);
    if (!submission) {
      // The entry is removed after success and failure alike, so a failed prompt can be submitted
      // again. The removal runs asynchronously, and thus after the `set` below.
      submission = this.#post({ ...request, clientMessageId }).finally(() =>
        this.#submissions.delete(key),
      );
      this.#submissions.set(key, submission);
    }
    return await submission;
  }

  async #post(request: SubmitPromptRequest): Promise<SubmitPromptResponse> {
    const { requests, accountId, originRuntimeId, rememberCheckoutState } = this.#options;
    const command = createConversationCommand(request, accountId());
    // Stored before the request is sent, because the turn may start before the response to this
    // request arrives.
    if (request.promptRuntimeContext) {
      rememberCheckoutState(command.command_id, describeCheckout(request.promptRuntimeContext));
    }
    const receipt = await requests
      .json({
        method: 'POST',
        path: `/agents/conversation-actors/${encodeURIComponent(command.conversation_id)}/commands`,
        headers: { [ORIGIN_RUNTIME_HEADER]: originRuntimeId() },
        body: {
          command,
          effective_preparation_elapsed_ms: request.effectivePreparationElapsedMs,
        },
        timeoutMs: SUBMISSION_TIMEOUT_MS,
      })
      .catch((error: unknown) => {
        throw failureOf(error);
      });
    const stored = (receipt.stored ?? {}) as Record<string, unknown>;
    // The value inside `stored` takes precedence over the one at the top level. If neither is a
    // boolean, the result is `undefined` rather than `false`.
    const applied = stored.promotion_applied ?? receipt.promotion_applied;
    return {
      status: 'accepted',
      messageId: text(stored.user_message_id),
      assistantMessageId: text(stored.assistant_message_id),
      commandId: command.command_id,
      actorSequence: Number(stored.actor_sequence ?? 0),
      promotionApplied: typeof applied === 'boolean' ? applied : undefined,
    };
  }
}
