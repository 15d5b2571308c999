import type { ComposerAttachment } from '../attachments/composer-attachment';
import { loadQueuedAttachments } from '../attachments/load-queued-attachments';
import type { ChatController } from '../conversation/chat-controller';
import type { ContextPill } from '../conversation/pills/context-pill';
import { serializeContextPill } from '../conversation/pills/serialize-context-pill';
import type { QueuedMessageView } from '../conversation/thread/chat-thread';
import { cloudApi } from '../services/cloud/cloud-api';
import type { QueuedRecallRecord } from './queued-recall-record';

type RestoredAttachments = Awaited<ReturnType<typeof loadQueuedAttachments>>;

/** What the composer holds, at this moment. */
export interface RecallingComposer {
  attachments(): readonly ComposerAttachment[];
  pills(): readonly ContextPill[];
  /** Of prompts that are being sent. */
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
  /** The page has gone away, and its field with it. */
  isGone(): boolean;
}

const idOf = ({ attachment_id, status }: ComposerAttachment) =>
  status === 'ready' ? attachment_id : undefined;

/** Whether the composer can take in the message's files and quotes besides its own. */
export async function checkQueuedRecallAttachments(
  conversationId: string,
  queued: RestoredAttachments,
  readAttachments: () => readonly ComposerAttachment[],
  pills: readonly ContextPill[],
): Promise<void> {
  if (queued.length === 0 && pills.length === 0) return;
  const held = readAttachments();
  const ids = [...held.map(idOf), ...queued.map(({ attachment }) => attachment.attachment_id)];
  const known = ids.filter((id) => id !== undefined && id !== '');
  if (known.length < ids.length) {
    throw new Error(
      'Wait for selected files to finish uploading before recalling the queued message.',
    );
  }
  const answer = await cloudApi.preflightAttachments(
    conversationId,
    known as string[],
    pills.map(serializeContextPill),
  );
  if (readAttachments() !== held) {
    throw new Error('Selected files changed. Press Up again to retry recall.');
  }
  if (!answer.allowed) {
    throw new Error(
      answer.message || 'Make room for the queued message’s attachments before recalling it.',
    );
  }
  if (pills.length > 0 && answer.context_validated !== true) {
    throw new Error('The server needs an update before this message’s context can be recalled.');
  }
}

/** Whether the message is out of the queue. */
async function takeOut(message: QueuedMessageView, inputs: RecallInputs): Promise<boolean> {
  const { record, showError } = inputs;
  if (record.read()) {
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
  // Kept first: once it is cancelled, nobody else has its words.
  await record.save(message);
  const outcome = await inputs.cancelQueuedForRecall(message);
  if (outcome === 'not_canceled') record.clear();
  return outcome === 'canceled';
}

/** Takes the user's newest queued message back into the composer; answers its text. */
export async function recallQueuedMessage(inputs: RecallInputs): Promise<string | null> {
  const { conversationId, record, composer } = inputs;
  const interrupted = record.read();
  const message = interrupted ?? inputs.newestQueued;
  if (!message) return null;
  const files = await loadQueuedAttachments(conversationId, message.attachmentFilenames);

  const merged = () => {
    const own = composer.pills();
    const isHeld = ({ id }: ContextPill) => own.some((pill) => pill.id === id);
    return [...message.submittedContextPills.filter((pill) => !isHeld(pill)), ...own];
  };
  const check = async () => {
    const [own, reserved] = [composer.pills(), composer.reservedPills()];
    const pills = [...merged(), ...reserved];
    await checkQueuedRecallAttachments(conversationId, files, composer.attachments, pills);
    if (composer.pills() !== own || composer.reservedPills() !== reserved) {
      throw new Error('Selected context changed. Press Up again to retry recall.');
    }
  };
  await check();
  if (inputs.isGone() || !(await takeOut(message, inputs))) return null;
  await check();
  // What was kept leads on from here once the chat is open again.
  if (inputs.isGone()) return null;
  composer.restoreAttachments(conversationId, files);
  if (message.submittedContextPills.length > 0) composer.setPills(merged());
  record.clear();
  // What was said of the attempt before holds no more.
  if (interrupted) inputs.showError(null);
  return message.content;
}
