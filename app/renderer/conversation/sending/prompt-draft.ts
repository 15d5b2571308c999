import type { ActorCommand, ActorCommandMetadata } from '../../services/cloud/actors/actor-records';
import type { ModelSelection } from '../../services/cloud/credentials/model-selection';
import { getAttachmentNames } from '../actor/actor-command';
import { type ContextPill, hasSubstantiveContextPill } from '../pills/context-pill';
import { parseContextPills } from '../pills/parse-context-pills';
import { serializeContextPill } from '../pills/serialize-context-pill';
import { removeMarkdownEscapes } from './literal-marks';
import type { AutoChoice, PromptAttachment, SubmissionInputs } from './submission-inputs';

/** A prompt as the user has submitted it, before any preparation. */
export interface PromptDraft {
  commandId: string;
  content: string;
  /** When the prompt was submitted, as an ISO 8601 string. */
  createdAt: string;
  /** The `performance.now` time of the submission. */
  startedAt: number;
  attachments: PromptAttachment[];
  attachmentFilenames: string[];
  pills: ContextPill[];
  /** The context items, converted to the format of the cloud service. */
  contextPayloads: unknown[];
  /** The origin of a prompt that no user has written. */
  origin?: Pick<ActorCommandMetadata, 'actor_origin' | 'request_turn_id'>;
}

const DEFAULT_TEXT = 'Please address the attached annotations.';

export const createCommandId = () => `cmsg-${Date.now()}-${Math.random().toString(36).slice(2, 8)}`;

/** Returns the text to send. An empty text is replaced with a default one if there is a context item to send. */
function getContent(text: string, pills: ContextPill[]): string {
  if (text.trim()) return removeMarkdownEscapes(text);
  return hasSubstantiveContextPill(pills) ? DEFAULT_TEXT : '';
}

export const listAttachmentReferences = (attachments: readonly PromptAttachment[]): string[] =>
  attachments.map(({ attachment_id, filename }) => attachment_id ?? filename);

export interface DraftOptions {
  clientMessageId?: string;
  includeComposerAttachments?: boolean;
  contextItems?: ContextPill[];
  /** An earlier prompt whose files and context items are sent again. */
  promptToRepeat?: ActorCommand;
}

/**
 * Creates the draft of a prompt that the user has just submitted. With `promptToRepeat`, it has the files and context
 * items of that earlier prompt.
 */
export function createPromptDraft(
  text: string,
  { clientMessageId, includeComposerAttachments, contextItems, promptToRepeat }: DraftOptions,
  inputs: SubmissionInputs,
): PromptDraft {
  const files = (includeComposerAttachments && inputs.attachments?.list()) || [];
  const attachments = files.filter(({ status }) => status === 'ready');
  const earlierNames = promptToRepeat && getAttachmentNames(promptToRepeat);
  const {
    context_pills: earlierPills,
    actor_origin,
    request_turn_id,
  } = promptToRepeat?.metadata ?? {};
  const pills = contextItems ?? parseContextPills(earlierPills) ?? [];
  return {
    commandId: clientMessageId ?? createCommandId(),
    content: getContent(text, pills),
    createdAt: new Date().toISOString(),
    startedAt: performance.now(),
    attachments,
    attachmentFilenames: earlierNames ?? listAttachmentReferences(attachments),
    pills,
    contextPayloads: earlierPills ?? pills.map(serializeContextPill),
    ...(actor_origin && { origin: { actor_origin, request_turn_id } }),
  };
}

export const millisecondsSince = (startedAt: number): number =>
  Math.max(0, Math.round(performance.now() - startedAt));

export interface PromptIntent {
  mode: 'send' | 'interrupt';
  expectedActiveCommandId: string | null;
}

interface PreparedPromptDetails {
  conversationId: string;
  authorId: string;
  intent: PromptIntent;
  model: AutoChoice | ModelSelection;
  codingExecutor: string | null;
  retryOfCommandId?: string;
}

function getRoutingMetadata(choice: AutoChoice): Partial<ActorCommandMetadata> {
  const { funding_kind, routing_classifier, decision_id, credential_provider } = choice;
  return {
    routing_expected_funding_kind: funding_kind,
    ...(routing_classifier && { routing_classifier }),
    ...(decision_id && { routing_parent_decision_id: decision_id }),
    ...(credential_provider && { routing_expected_credential_provider: credential_provider }),
  };
}

/** Creates the command that sends a prompt, once its conversation and its model are known. */
export function buildPromptCommand(
  draft: PromptDraft,
  details: PreparedPromptDetails,
): ActorCommand {
  const { intent, model, retryOfCommandId } = details;
  // If Auto routing has selected the model, `model` is an object with the selection and its details.
  const autoChoice = 'model_selection' in model ? model : null;
  const modelSelection = autoChoice ? autoChoice.model_selection : (model as ModelSelection);
  return {
    command_id: draft.commandId,
    conversation_id: details.conversationId,
    kind: intent.mode,
    author_id: details.authorId,
    content: draft.content,
    metadata: {
      model_selection: { ...modelSelection },
      ...(retryOfCommandId && { retry_of_command_id: retryOfCommandId }),
      ...(autoChoice && getRoutingMetadata(autoChoice)),
      default_coding_executor: autoChoice?.coding_executor ?? details.codingExecutor,
      attachment_filenames: draft.attachmentFilenames,
      context_pills: draft.contextPayloads,
      preparation_elapsed_ms: millisecondsSince(draft.startedAt),
      ...draft.origin,
    },
    expected_active_command_id: intent.expectedActiveCommandId,
    target_command_id: null,
    created_at: draft.createdAt,
  };
}
