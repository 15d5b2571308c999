import type { CloudContext } from '../service-module';
import { stringifyWithCache } from '../json-cache';
import { type ActorState, isControlCommand, getActorPhase } from './actor';
import type { ConversationDirectory } from './contract';
import { createConversationUpdateMessage } from './projections';
import type { CommandRecord } from './records';

/**
 * Frames carry a command whole, also when only its answer has grown. So after each frame the next one of that
 * answer waits a millisecond for this many characters of the command; the answer's words arrive on their own.
 */
const REPEATED_PER_MS = 250;
/** Nobody sees an answer grow in smaller steps, and runtimes pause longer between their reports anyway. */
const SHORTEST_PAUSE_MS = 50;

/** What has changed in a conversation since `before`. */
export interface ConversationChange {
  before: ActorState;
  state: ActorState;
  changed: ReadonlyMap<string, CommandRecord>;
}

/** Whether only the running turn's answer has changed. */
function isProgress({ before, state, changed }: ConversationChange): boolean {
  const turnId = state.active?.command.command_id;
  return (
    turnId !== undefined &&
    turnId === before.active?.command.command_id &&
    state.stopping === before.stopping &&
    state.waiting === before.waiting &&
    changed.size === 1 &&
    changed.has(turnId)
  );
}

/** Tells everyone who watches a conversation, or has it in the sidebar, how it goes on. */
export function createConversationNotifier(
  context: Pick<CloudContext, 'publish'>,
  directory: Pick<ConversationDirectory, 'audience'>,
) {
  /** By conversation, until when its answer waits, and what is to be told then. */
  const pauses = new Map<string, { timer: NodeJS.Timeout; kept: ConversationChange | null }>();

  function endPause(conversationId: string): ConversationChange | null {
    const pause = pauses.get(conversationId);
    clearTimeout(pause?.timer);
    pauses.delete(conversationId);
    return pause?.kept ?? null;
  }

  function sendFrame(change: ConversationChange): void {
    const { before, state, changed } = change;
    const { conversationId, active } = state;
    const commands = [...changed.values()].filter((record) => !isControlCommand(record.command));
    context.publish(
      `chat:conversation:${conversationId}`,
      createConversationUpdateMessage(before.revision, state, commands),
    );
    if (!active) return;
    const repeatedMs = stringifyWithCache(active.command).length / REPEATED_PER_MS;
    const pauseMs = Math.max(SHORTEST_PAUSE_MS, repeatedMs);
    const timer = setTimeout(() => {
      const kept = endPause(conversationId);
      if (kept) sendFrame(kept);
    }, pauseMs);
    pauses.set(conversationId, { timer, kept: null });
  }

  function tellFrame(change: ConversationChange): void {
    const { conversationId } = change.state;
    const pause = pauses.get(conversationId);
    const kept = pause?.kept;
    const whole = kept
      ? { ...change, before: kept.before, changed: new Map([...kept.changed, ...change.changed]) }
      : change;
    if (pause && isProgress(change)) {
      pause.kept = whole;
      return;
    }
    endPause(conversationId);
    sendFrame(whole);
  }

  return {
    tell(change: ConversationChange): void {
      const { before, state } = change;
      if (state.revision !== before.revision) tellFrame(change);
      if (getActorPhase(state) === getActorPhase(before)) return;
      for (const userId of directory.audience(state.conversationId)) {
        context.publish(`chat:user:${userId}`, {
          type: 'conversation.activity_changed',
          conversation_id: state.conversationId,
          running: state.active !== null,
          phase: getActorPhase(state),
          actor_revision: state.revision,
        });
      }
    },

    /** Says nothing more of a conversation that is deleted. */
    forget: endPause,

    close(): void {
      for (const conversationId of pauses.keys()) endPause(conversationId);
    },
  };
}
