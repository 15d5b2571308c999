import type { ActorEvent, ActorState } from './actor';
import type { ConversationDirectory, ConversationHost } from './contract';
import { sendStopOrder } from './runtime-orders';
import type { ConnectedRuntime, RuntimeSessionManager } from './runtime-sessions';
import type { StepQueue } from './step-queue';

/** The host of a conversation, and the connection to its runtime. */
export interface HostConnection {
  /** The user and computer that host the conversation. Null if the conversation was deleted. */
  host: ConversationHost | null;
  /** The host's runtime, or null while it is disconnected. */
  runtime: ConnectedRuntime | null;
  /** Whether the runtime is connected and has received the conversation's current state. */
  hostReachable: boolean;
}

export interface RuntimeAssignmentOptions {
  /** The conversations with a running turn or waiting prompts. */
  atWork: string[];
  directory: Pick<ConversationDirectory, 'host'>;
  runtimes: Pick<RuntimeSessionManager, 'find' | 'of'>;
  steps: StepQueue;
  stateOf(conversationId: string): ActorState;
  /** How long a turn waits for its disconnected runtime before the turn counts as lost. */
  hostAwayMs: number;
}

/**
 * Creates the event that tells a conversation's actor that a runtime has connected, and which of the conversation's
 * turns are still running on it.
 */
function hostAvailable({ openTurns }: ConnectedRuntime, conversationId: string): ActorEvent {
  const alive = openTurns.filter((turn) => turn.conversation_id === conversationId);
  return {
    type: 'host-available',
    running: new Map(alive.map((turn) => [turn.command_id, turn.steering_command_ids ?? []])),
  };
}

/**
 * Tracks which runtime serves each conversation, and moves active conversations to the runtime of their current host.
 */
export function createRuntimeAssignerForConversations(options: RuntimeAssignmentOptions) {
  const { directory, runtimes, steps, stateOf } = options;
  const atWork = new Set(options.atWork);
  const servingRuntimes = new Map<string, ConnectedRuntime>();
  const hostTimers = new Map<string, NodeJS.Timeout>();

  for (const conversationId of atWork) waitForHost(conversationId);

  function waitForHost(conversationId: string): void {
    stopWaitingForHost(conversationId);
    const timer = setTimeout(() => {
      hostTimers.delete(conversationId);
      steps.perform(conversationId, { type: 'host-gone' });
    }, options.hostAwayMs);
    hostTimers.set(conversationId, timer);
  }

  function stopWaitingForHost(conversationId: string): void {
    clearTimeout(hostTimers.get(conversationId));
    hostTimers.delete(conversationId);
  }

  function runtimeOfHost(conversationId: string, host: ConversationHost): ConnectedRuntime | null {
    if (host.originRuntimeId) return runtimes.find(host.userId, host.originRuntimeId);
    const connectedRuntimes = runtimes.of(host.userId);
    const currentRuntime = servingRuntimes.get(conversationId);
    if (currentRuntime && connectedRuntimes.includes(currentRuntime)) return currentRuntime;
    const [onlyRuntime] = connectedRuntimes.length === 1 ? connectedRuntimes : [];
    return onlyRuntime ?? null;
  }

  function runtimeOf(conversationId: string): ConnectedRuntime | null {
    const host = directory.host(conversationId);
    return host && runtimeOfHost(conversationId, host);
  }

  /** Stops the turn on a runtime that is still connected, but no longer hosts the conversation. */
  function stopOnFormerRuntime(conversationId: string, previous: ConnectedRuntime): void {
    const active = stateOf(conversationId).active?.command.command_id;
    const connected = runtimes.find(previous.userId, previous.originRuntimeId) === previous;
    if (active && connected) sendStopOrder(previous, conversationId, active, 'interrupted');
  }

  function moveToCurrentRuntime(conversationId: string): void {
    const previous = servingRuntimes.get(conversationId) ?? null;
    const runtime = runtimeOf(conversationId);
    if (runtime === previous) return;
    if (previous) stopOnFormerRuntime(conversationId, previous);
    if (!runtime) {
      servingRuntimes.delete(conversationId);
      if (previous?.hasSignedOut) {
        steps.perform(conversationId, { type: 'host-gone', hasSignedOut: true });
        return;
      }
      waitForHost(conversationId);
      steps.perform(conversationId, { type: 'host-away' });
      return;
    }
    servingRuntimes.set(conversationId, runtime);
    stopWaitingForHost(conversationId);
    const event = hostAvailable(runtime, conversationId);
    void steps.submitFor(runtime, conversationId, () => ({ event }));
  }

  return {
    runtimeOf,
    isAtWork: (conversationId: string) => atWork.has(conversationId),

    placeOf(conversationId: string): HostConnection {
      const host = directory.host(conversationId);
      const runtime = host ? runtimeOfHost(conversationId, host) : null;
      const knowsState =
        !atWork.has(conversationId) || servingRuntimes.get(conversationId) === runtime;
      return { host, runtime, hostReachable: runtime !== null && knowsState };
    },

    /** Records a conversation's new state. Must be called after each change. */
    note({ conversationId, active, waiting }: ActorState, runtime: ConnectedRuntime | null): void {
      if (active || waiting.length > 0) {
        if (runtime && !atWork.has(conversationId)) servingRuntimes.set(conversationId, runtime);
        atWork.add(conversationId);
      } else {
        atWork.delete(conversationId);
        servingRuntimes.delete(conversationId);
      }
    },

    /**
     * Moves each active conversation to the agent runtime on its current host's computer. Must stay synchronous,
     * because a turn could start twice if other code ran during the move.
     */
    followHosts(): void {
      steps.flush();
      for (const conversationId of atWork) moveToCurrentRuntime(conversationId);
      steps.flush();
    },

    forget(conversationId: string): void {
      atWork.delete(conversationId);
      servingRuntimes.delete(conversationId);
      stopWaitingForHost(conversationId);
    },

    close(): void {
      for (const timer of hostTimers.values()) clearTimeout(timer);
    },
  };
}

export type RuntimeAssignmentManager = ReturnType<typeof createRuntimeAssignerForConversations>;
