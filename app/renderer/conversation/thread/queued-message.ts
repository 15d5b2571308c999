/*
 * Turns queued commands into views with a status, a request mode and a text that says what each
 * one waits for. `listQueuedMessageViews` walks the entries and keeps a running count of prompts
 * that need their own turn, and that count reaches the label as `position`. The entries must
 * therefore arrive in queue order.
 */
import { getAttachmentNames, isDeferredInterrupt } from '../actor/actor-command';
import type { ActorCommandEntry, ConversationActorState } from '../actor/actor-state';
import { parseContextPills } from '../pills/parse-context-pills';
import { parseTimestamp } from '../rows/parse-timestamp';
import type { QueuedMessageView } from './chat-thread';

/**
 * Such a prompt joins the running turn, so it takes no place in the count of prompts that wait for
 * their own.
 */
const isSteered = (entry: ActorCommandEntry) =>
  entry.queueMutation === 'steering' || isDeferredInterrupt(entry);

function getStatus(entry: ActorCommandEntry): QueuedMessageView['status'] {
  // Steering is tested first, so it hides the `submitting` state of an entry that has both.
  if (isSteered(entry)) return 'steering';
  return entry.state === 'submitting' ? 'submitting' : 'queued';
}

/**
 * Returns the text that says what a queued prompt is waiting for. Prompts for the running turn are delivered one at a
 * time; the reserved prompt is the next to be delivered.
 */
function getQueueLabel(
  entry: ActorCommandEntry,
  { control }: ConversationActorState,
  position: number,
  isArchived: boolean,
): string {
  const status = getStatus(entry);
  const isInterrupt = entry.command.kind === 'interrupt';
  // A blocked phase outranks the other reasons: even a prompt that is still submitting gets one of
  // these two texts.
  if (control?.phase === 'blocked') {
    return isArchived ? 'Paused while the chat is archived' : 'Waiting for lane recovery';
  }
  if (status === 'submitting') {
    return isInterrupt && control?.reserved_interrupt_command_id
      ? 'Adding behind the reserved interrupt…'
      : 'Adding to queue…';
  }
  // This must precede the plain interrupt check, which would otherwise give a deferred interrupt
  // the text about the reserved message.
  if (isDeferredInterrupt(entry)) return 'Waiting for the next step';
  if (isInterrupt) return 'Queued behind the reserved message';
  // Position 1 is the next turn, so the later text starts at 2. A steered prompt gets the
  // next-turn text at any position.
  return entry.command.kind === 'send' && status === 'queued' && position >= 2
    ? 'Queued for the following turns'
    : 'Queued for the next turn';
}

/**
 * Creates the view of a queued prompt. `position` is its place in the queue, not counting prompts that will be sent
 * during the running turn.
 */
export function buildQueuedMessageView(
  entry: ActorCommandEntry,
  state: ConversationActorState,
  position: number,
  isArchived: boolean,
): QueuedMessageView {
  const { command_id, conversation_id, kind, author_id, content, created_at, metadata } =
    entry.command;
  const pills = parseContextPills(metadata.context_pills) ?? [];
  return {
    inputId: command_id,
    conversationId: conversation_id,
    targetTurnId: state.control?.active_command_id ?? null,
    authorId: author_id,
    content,
    attachmentFilenames: getAttachmentNames(entry.command) ?? [],
    submittedContextPills: pills,
    contextPills: pills.filter((pill) => pill.kind !== 'assistant_response'),
    clientMessageId: command_id,
    createdAt: parseTimestamp(created_at) ?? 0,
    status: getStatus(entry),
    requestMode: kind === 'interrupt' ? 'interrupt' : 'queue',
    queueLabel: getQueueLabel(entry, state, position, isArchived),
  };
}

export function listQueuedMessageViews(
  entries: readonly ActorCommandEntry[],
  state: ConversationActorState,
  isArchived = false,
): QueuedMessageView[] {
  let position = 0;
  return entries.map((entry) => {
    // A prompt that is still submitting doesn't count either, because its state isn't `pending`
    // yet.
    const waitsForOwnTurn =
      entry.command.kind === 'send' && !isSteered(entry) && entry.state === 'pending';
    // The count rises before the view is built, so the first waiting prompt gets 1. An entry that
    // doesn't count shares the number of the one before it, or 0 at the front.
    if (waitsForOwnTurn) position += 1;
    return buildQueuedMessageView(entry, state, position, isArchived);
  });
}
