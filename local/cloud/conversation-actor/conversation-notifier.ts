import { stringifyWithCache } from '../json-cache';
import type { CloudContext } from '../service-module';
import { type ActorState, getConversationPhase, isCancelOrInterruptCommand } from './actor';
import type { ConversationDirectory } from './contract';
import { createConversationUpdateMessage } from './projections';
import type { CommandRecord } from './records';

/**
 * Updates of long answers are sent less often, because each update contains the whole answer. The pause between two
 * updates is one millisecond for each 250 characters.
 */
const REPEATED_CHARACTERS_PER_MS = 250;
/** The shortest pause between two updates of a growing answer. People wouldn't notice a higher rate. */
const SHORTEST_PAUSE_MS = 50;

/** What has changed in a conversation since the state `before`. */
export interface ConversationChange {
  before: ActorState;
  state: ActorState;
  changed: ReadonlyMap<string, CommandRecord>;
}

/** Combines two successive changes of a conversation. */
const mergeChanges = (
  earlier: ConversationChange,
  later: ConversationChange,
): ConversationChange => ({
  before: earlier.before,
  state: later.state,
  changed: new Map([...earlier.changed, ...later.changed]),
});

function isOnlyTurnProgress({ before, state, changed }: ConversationChange): boolean {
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

/** Sends the changes of a conversation to its subscribers and to everyone who has it in the sidebar. */
export function createConversationNotifier(
  context: Pick<CloudContext, 'publish'>,
  directory: Pick<ConversationDirectory, 'audience'>,
) {
  /**
   * The conversations whose next update is delayed. Each has a timer for the end of the delay, and the changes to send
   * then.
   */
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
    const commands = [...changed.values()].filter(
      (record) => !isCancelOrInterruptCommand(record.command),
    );
    context.publish(
      `chat:conversation:${conversationId}`,
      createConversationUpdateMessage(before.revision, state, commands),
    );
    if (!active) return;
    const repeatedMs = stringifyWithCache(active.command).length / REPEATED_CHARACTERS_PER_MS;
    const pauseMs = Math.max(SHORTEST_PAUSE_MS, repeatedMs);
    const timer = setTimeout(() => {
      const kept = endPause(conversationId);
      if (kept) sendFrame(kept);
    }, pauseMs);
    pauses.set(conversationId, { timer, kept: null });
  }

  function sendOrDelayFrame(change: ConversationChange): void {
    const { conversationId } = change.state;
    const pause = pauses.get(conversationId);
    const unsentChange = pause?.kept ? mergeChanges(pause.kept, change) : change;
    if (pause && isOnlyTurnProgress(change)) {
      pause.kept = unsentChange;
      return;
    }
    endPause(conversationId);
    sendFrame(unsentChange);
  }

  return {
    tell(change: ConversationChange): void {
      const { before, state } = change;
      if (state.revision !== before.revision) sendOrDelayFrame(change);
      if (getConversationPhase(state) === getConversationPhase(before)) return;
      for (const userId of directory.audience(state.conversationId)) {
        context.publish(`chat:user:${userId}`, {
          type: 'conversation.activity_changed',
          conversation_id: state.conversationId,
          running: state.active !== null,
          phase: getConversationPhase(state),
          actor_revision: state.revision,
        });
      }
    },

    /** Called when a conversation was deleted. Discards its updates that haven't been sent yet. */
    forget: endPause,

    close(): void {
      for (const conversationId of pauses.keys()) endPause(conversationId);
    },
  };
}
