import type { ActorEvent, ActorState } from './actor';
import type { ConversationDirectory, ConversationHost } from './contract';
import { sendStopOrder } from './runtime-orders';
import type { ConnectedRuntime, RuntimeSessions } from './runtime-sessions';
import type { StepQueue } from './step-queue';

/** Where a conversation stands: on whose desktop it runs, and whether that can be reached. */
export interface HostConnection {
  /** Null for a conversation that was deleted. */
  host: ConversationHost | null;
  /** The host's, while it is connected. */
  runtime: ConnectedRuntime | null;
  /** Whether the runtime takes orders: it must know where the conversation stands. */
  hostReachable: boolean;
}

export interface RuntimeAssignmentOptions {
  /** Conversations with a turn under way or prompts that wait. */
  atWork: string[];
  directory: Pick<ConversationDirectory, 'host'>;
  runtimes: Pick<RuntimeSessions, 'find' | 'of'>;
  steps: StepQueue;
  stateOf(conversationId: string): ActorState;
  /** How long a turn waits for its runtime to come back before it counts as lost. */
  hostAwayMs: number;
}

/** What a runtime that has just come says of the conversation's turns. */
function hostAvailable({ openTurns }: ConnectedRuntime, conversationId: string): ActorEvent {
  const alive = openTurns.filter((turn) => turn.conversation_id === conversationId);
  return {
    type: 'host-available',
    running: new Map(alive.map((turn) => [turn.command_id, turn.steering_command_ids ?? []])),
  };
}

/** Knows which runtime serves each conversation, and brings those at work to the one that hosts them now. */
export function createRuntimeAssignments(options: RuntimeAssignmentOptions) {
  const { directory, runtimes, steps, stateOf } = options;
  const atWork = new Set(options.atWork);
  /** For conversations at work: the runtime that knows where they stand. */
  const serving = new Map<string, ConnectedRuntime>();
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
    // No desktop has taken the chat for good: it stays where it works, or goes to the only one.
    const connected = runtimes.of(host.userId);
    const current = connected.find((runtime) => runtime === serving.get(conversationId));
    return current ?? (connected.length === 1 ? (connected[0] ?? null) : null);
  }

  function runtimeOf(conversationId: string): ConnectedRuntime | null {
    const host = directory.host(conversationId);
    return host && runtimeOfHost(conversationId, host);
  }

  /** Ends the turn on a runtime that is still there but hosts the conversation no more. */
  function leave(conversationId: string, previous: ConnectedRuntime): void {
    const active = stateOf(conversationId).active?.command.command_id;
    const connected = runtimes.find(previous.userId, previous.originRuntimeId) === previous;
    if (active && connected) sendStopOrder(previous, conversationId, active, 'interrupted');
  }

  function follow(conversationId: string): void {
    const previous = serving.get(conversationId) ?? null;
    const runtime = runtimeOf(conversationId);
    if (runtime === previous) return;
    if (previous) leave(conversationId, previous);
    if (!runtime) {
      serving.delete(conversationId);
      if (previous?.hasSignedOut) {
        steps.perform(conversationId, { type: 'host-gone', hasSignedOut: true });
        return;
      }
      waitForHost(conversationId);
      steps.perform(conversationId, { type: 'host-away' });
      return;
    }
    serving.set(conversationId, runtime);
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
      const informed = !atWork.has(conversationId) || serving.get(conversationId) === runtime;
      return { host, runtime, hostReachable: runtime !== null && informed };
    },

    /** Notes whether the conversation is still at work after steps on this runtime. */
    note({ conversationId, active, waiting }: ActorState, runtime: ConnectedRuntime | null): void {
      if (active || waiting.length > 0) {
        if (runtime && !atWork.has(conversationId)) serving.set(conversationId, runtime);
        atWork.add(conversationId);
      } else {
        atWork.delete(conversationId);
        serving.delete(conversationId);
      }
    },

    /**
     * Brings the conversations at work to the runtimes that host them now; a turn that runs elsewhere ends
     * there. No other step comes between, which could start again what the runtime has done already.
     */
    followHosts(): void {
      steps.flush();
      for (const conversationId of atWork) follow(conversationId);
      steps.flush();
    },

    forget(conversationId: string): void {
      atWork.delete(conversationId);
      serving.delete(conversationId);
      stopWaitingForHost(conversationId);
    },

    close(): void {
      for (const timer of hostTimers.values()) clearTimeout(timer);
    },
  };
}

export type RuntimeAssignments = ReturnType<typeof createRuntimeAssignments>;
