import type { ComposerAttachment } from '../attachments/composer-attachment';
import { loadQueuedAttachments } from '../attachments/load-queued-attachments';
import type { ChatController } from '../conversation/chat-controller';
import type { ContextPill } from '../conversation/pills/context-pill';
import { serializeContextPill } from '../conversation/pills/serialize-context-pill';
import type { QueuedMessageView } from '../conversation/thread/chat-thread';
import { cloudApi } from '../services/cloud/cloud-api';
import type { QueuedRecallRecord } from './queued-recall-record';

type RestoredAttachments = Awaited<ReturnType<typeof loadQueuedAttachments>>;

/** Reads and changes the current contents of the composer. */
export interface RecallingComposer {
  attachments(): readonly ComposerAttachment[];
  pills(): readonly ContextPill[];
  /** The context items, such as quoted passages, of prompts that are still being sent. */
  reservedPills(): readonly ContextPill[];
  restoreAttachments(conversationId: string, files: RestoredAttachments): void;
  setPills(pills: ContextPill[]): void;
}

export interface RecallInputs
  extends Pick<ChatController, 'cancelQueuedForRecall' | 'getQueuedCommandState'> {
  conversationId: string;
  record: QueuedRecallRecord;
  newestQueued: QueuedMessageView | null;
  composer: RecallingComposer;
  showError(message: string | null): void;
  /** Whether the chat page was closed, so that its composer no longer exists. */
  isGone(): boolean;
}

const getUploadedId = ({ attachment_id, status }: ComposerAttachment) =>
  status === 'ready' ? attachment_id : undefined;

/** Throws an error if the composer has no room for the files and context items of the queued message. */
export async function checkQueuedRecallAttachments(
  conversationId: string,
  queued: RestoredAttachments,
  readAttachments: () => readonly ComposerAttachment[],
  pills: readonly ContextPill[],
): Promise<void> {
  if (queued.length === 0 && pills.length === 0) return;
  const currentAttachments = readAttachments();
  const ids = [
    ...currentAttachments.map(getUploadedId),
    ...queued.map(({ attachment }) => attachment.attachment_id),
  ];
  const uploadedIds = ids.filter((id) => id !== undefined && id !== '');
  if (uploadedIds.length < ids.length) {
    throw new Error(
      'Wait for selected files to finish uploading before recalling the queued message.',
    );
  }
  const response = await cloudApi.preflightAttachments(
    conversationId,
    uploadedIds as string[],
    pills.map(serializeContextPill),
  );
  if (readAttachments() !== currentAttachments) {
    throw new Error('Selected files changed. Press Up again to retry recall.');
  }
  if (!response.allowed) {
    throw new Error(
      response.message || 'Make room for the queued message’s attachments before recalling it.',
    );
  }
  if (pills.length > 0 && response.context_validated !== true) {
    throw new Error('The server needs an update before this message’s context can be recalled.');
  }
}

/** Removes the message from the queue. Returns false if that fails, or if the message has already started running. */
async function removeFromQueue(message: QueuedMessageView, inputs: RecallInputs): Promise<boolean> {
  const { record, showError } = inputs;
  // The record exists only while a queued message is being moved back to the composer. If there already is one, an
  // earlier attempt was interrupted.
  const wasInterrupted = record.read() !== null;
  if (wasInterrupted) {
    const state = await inputs.getQueuedCommandState(message);
    if (state === 'canceled') return true;
    if (state === null) {
      showError('Could not confirm cancellation. Press Up again to retry recall.');
      return false;
    }
    if (state !== 'pending') {
      record.clear();
      showError('The queued message started running before it could be recalled.');
      return false;
    }
  }
  // Saves the message before it is removed from the queue, because its text could be lost otherwise.
  await record.save(message);
  const outcome = await inputs.cancelQueuedForRecall(message);
  // Deletes the record only if the message definitely wasn't canceled. Otherwise, the record may still be needed to
  // move the message to the composer.
  if (outcome === 'not_canceled') record.clear();
  return outcome === 'canceled';
}

/** Returns the context items of the composer, preceded by those of the queued message. */
function mergePills(message: QueuedMessageView, composer: RecallingComposer): ContextPill[] {
  const currentPills = composer.pills();
  const currentIds = currentPills.map(({ id }) => id);
  const recalledPills = message.submittedContextPills.filter(({ id }) => !currentIds.includes(id));
  return [...recalledPills, ...currentPills];
}

async function ensureRoomInComposer(
  message: QueuedMessageView,
  files: RestoredAttachments,
  { conversationId, composer }: RecallInputs,
): Promise<void> {
  const currentPills = composer.pills();
  const reservedPills = composer.reservedPills();
  const allPills = [...mergePills(message, composer), ...reservedPills];
  await checkQueuedRecallAttachments(conversationId, files, composer.attachments, allPills);
  if (composer.pills() !== currentPills || composer.reservedPills() !== reservedPills) {
    throw new Error('Selected context changed. Press Up again to retry recall.');
  }
}

/** Moves the user's latest queued message back into the composer. Resolves to its text, or null if there is none. */
export async function moveLatestQueuedMessageToComposer(
  inputs: RecallInputs,
): Promise<string | null> {
  const { conversationId, record, composer } = inputs;
  const interruptedMessage = record.read();
  const message = interruptedMessage ?? inputs.newestQueued;
  if (!message) return null;
  const files = await loadQueuedAttachments(conversationId, message.attachmentFilenames);
  await ensureRoomInComposer(message, files, inputs);
  if (inputs.isGone()) return null;
  const isRemoved = await removeFromQueue(message, inputs);
  if (!isRemoved) return null;

  // Check the limits again, because the user may have added files or context items in the meantime.
  await ensureRoomInComposer(message, files, inputs);
  // If the user has left the chat, the message stays saved in `record`, and is restored when they open the chat again.
  if (inputs.isGone()) return null;
  composer.restoreAttachments(conversationId, files);
  if (message.submittedContextPills.length > 0) composer.setPills(mergePills(message, composer));
  record.clear();
  if (interruptedMessage) inputs.showError(null);
  return message.content;
}
