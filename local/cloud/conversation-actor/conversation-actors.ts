/*
 * Assembles the server side of conversations: a step queue, a store, runtime sessions, an assigner
 * that pairs conversations with runtimes, and a notifier for subscribers. Commands and runtime
 * messages become steps, which run in batches inside one transaction. The outcomes then update the
 * shared state cache and the assignments, and only afterwards are they announced to subscribers
 * and sent to runtimes as orders. When a runtime registers, turns and tasks it still holds are
 * compared with current state before hosts are followed again. The returned object exposes these
 * operations to the rest of the cloud, together with the module's routes, websocket handler and
 * shutdown.
 */
import { createHash } from 'node:crypto';
import { isSameSecret } from '../../../base/node/same-secret';
import { type ConversationCommand, RUNTIME_LINK_PATH } from '../../runtime-link';
import type { CloudContext } from '../service-module';
import { type ActorState, isUserPrompt } from './actor';
import { createConversationActorStore, parseStoredCommand } from './actor-store';
import { createCancelCommand } from './cancel-command';
import type { ConversationActivity, ConversationActors, ConversationDirectory } from './contract';
import { createConversationNotifier } from './conversation-notifier';
import { registerMessageRoutes } from './message-routes';
import { isWaitingForPermission } from './permission-requests';
import { storeConversationCommandOnce } from './receive-command';
import { isFinished } from './records';
import { registerActorRoutes } from './routes';
import { createRuntimeAssignerForConversations } from './runtime-assignments';
import { createHandlerForMessagesFromRuntimes } from './runtime-messages';
import { createAgentTurnController, sendStopOrder } from './runtime-orders';
import { type ConnectedRuntime, createRuntimeSessionManager } from './runtime-sessions';
import { type BatchOutcome, runQueuedStepsInOneTransaction } from './step-batch';
import { createStepQueue } from './step-queue';
import { getIdOfLastCollaboratorToPrompt } from './turn-author';

export interface ActorTiming {
  /** How long a turn waits for its disconnected runtime before the turn counts as lost. */
  hostAwayMs: number;
  /** How long a runtime may take to end a turn after it was told to stop. */
  stopMs: number;
}

/**
 * Hashes the proof once and returns a predicate, so that one digest can be tested against several
 * runtimes. A runtime holds just the SHA-256 hex digest, so the plain proof must be hashed before
 * the two can be compared.
 */
function matchesProof(proof: string) {
  const digest = createHash('sha256').update(proof).digest('hex');
  return ({ proofDigest }: ConnectedRuntime) => isSameSecret(digest, proofDigest ?? '');
}

/**
 * The parts depend on each other in a circle, which closures resolve: callbacks given to the queue
 * and the session manager use `serving` and `takeMessage`, which are assigned further down. None
 * of these callbacks may run while this function is still building the parts, because reading a
 * `const` before its assignment throws.
 */
export function createConversationActorSystem(
  context: CloudContext,
  directory: ConversationDirectory,
  timing: ActorTiming = { hostAwayMs: 60_000, stopMs: 15_000 },
): ConversationActors {
  const store = createConversationActorStore(context.database);
  const watchers = createConversationNotifier(context, directory);
  // In-memory copy of the actor states, filled by `stateOf` on first use and replaced after each
  // batch. Whatever changes a stored state must also update or delete its entry here, or later
  // reads return the old state.
  const states = new Map<string, ActorState>();
  const endListeners: ((conversationId: string) => void)[] = [];

  const readStanding = (conversationId: string) => ({
    state: stateOf(conversationId),
    place: serving.placeOf(conversationId),
  });
  const steps = createStepQueue(
    (batch) => runQueuedStepsInOneTransaction(context, store, readStanding, batch),
    (outcomes) => {
      // Every state and assignment of the batch is updated before anything is announced.
      // Announcing may read another conversation of the same batch, which would otherwise still
      // show its earlier state.
      for (const { state, runtime } of outcomes) {
        states.set(state.conversationId, state);
        serving.note(state, runtime);
      }
      for (const outcome of outcomes) announce(outcome);
      for (const { state, changed } of outcomes) {
        // Listeners run once per outcome that contains a finished record, however many records
        // finished. An outcome with two finished records and one running record calls each
        // listener once.
        if (![...changed.values()].some((record) => isFinished(record.state))) continue;
        for (const listener of endListeners) listener(state.conversationId);
      }
    },
  );
  // The controller reports a turn that outlasts `stopMs` by queueing a `stop-overdue` step, so the
  // resulting change goes through the same transaction and announcement as any other step.
  const orders = createAgentTurnController(
    store,
    directory.parent,
    (userId, conversationId) => context.conversationRole(userId, conversationId) !== null,
    timing.stopMs,
    (conversationId, commandId) =>
      steps.perform(conversationId, { type: 'stop-overdue', commandId }),
  );
  const runtimes = createRuntimeSessionManager(context, {
    // Runs all pending steps before a runtime is registered. Otherwise, these steps could start turns on a runtime that
    // has reconnected, before its canceled turns are stopped.
    registering: steps.flush,
    // Outdated turns get their stop orders before hosts are followed, so a conversation is not
    // assigned to this runtime while a stale turn is still waiting for its stop order.
    registered(runtime) {
      stopOutdatedTurns(runtime);
      endOutdatedTasks(runtime);
      serving.followHosts();
    },
    message: (runtime, message) => takeMessage(runtime, message),
    lost: () => serving.followHosts(),
  });
  const serving = createRuntimeAssignerForConversations({
    atWork: store.atWork(),
    directory,
    runtimes,
    steps,
    stateOf,
    hostAwayMs: timing.hostAwayMs,
  });
  const takeMessage = createHandlerForMessagesFromRuntimes(context, store, steps, serving);

  function stateOf(conversationId: string): ActorState {
    let state = states.get(conversationId);
    if (!state) {
      state = store.load(conversationId);
      states.set(conversationId, state);
    }
    return state;
  }

  // Compares the turns a runtime reports as open with the current state. A turn may go on only if
  // it is still the active one and its conversation is still assigned to this very runtime. If the
  // runtime reports c4 but c5 is active, c4 is stopped as canceled.
  function stopOutdatedTurns(runtime: ConnectedRuntime): void {
    for (const { conversation_id, command_id } of runtime.openTurns) {
      const active = stateOf(conversation_id).active?.command.command_id;
      if (active === command_id && serving.runtimeOf(conversation_id) === runtime) {
        // A conversation with a parent takes its permission mode from the parent, so the parent's
        // id is sent. Others use their own id.
        sendPermissions(runtime, directory.parent(conversation_id) ?? conversation_id);
      } else sendStopOrder(runtime, conversation_id, command_id, 'canceled');
    }
  }

  function sendPermissions(runtime: ConnectedRuntime, conversation_id: string): void {
    const permission_mode = directory.host(conversation_id)?.permissionMode;
    if (!permission_mode) return;
    runtime.send({ type: 'conversation.permissions', conversation_id, permission_mode });
  }

  /** Ends the background tasks of conversations that were archived or deleted while the runtime was disconnected. */
  function endOutdatedTasks(runtime: ConnectedRuntime): void {
    for (const conversation_id of runtime.withTasks) {
      const host = directory.host(conversation_id);
      if (host && !host.isArchived) continue;
      runtime.send({ type: 'conversation.archived', conversation_id });
    }
  }

  /**
   * Sends the result of a stored step to subscribers and to the runtime. If sending it to one of them fails, the others
   * still get it.
   */
  function announce(outcome: BatchOutcome): void {
    try {
      watchers.tell(outcome);
    } catch (error) {
      console.error('[cloud] The windows of a chat could not be notified:', error);
    }
    const { runtime, state } = outcome;
    if (!runtime) return;
    try {
      for (const order of outcome.orders) orders.carryOut(runtime, state.conversationId, order);
    } catch (error) {
      console.error('[cloud] An order could not be sent to an agent runtime:', error);
      // The throw has left the loop, so the remaining orders of this outcome are not sent.
      // Reconnecting lets registration compare the runtime's open turns with the current state
      // again.
      runtime.reconnect();
    }
  }

  /** Moves the conversation to the computer that has the given checkout. */
  function recoverHost(userId: string, conversationId: string, checkoutBindingId: string): boolean {
    if (!directory.moveHost(userId, conversationId, checkoutBindingId)) return false;
    serving.followHosts();
    return true;
  }

  // Only a user prompt that is not stored yet brings a conversation back from the archive. Sending
  // the same prompt again, or a cancel command, leaves it archived. The lookup must come before
  // storing, since afterwards every prompt would look old.
  const accept = (command: ConversationCommand) => {
    const { conversation_id, command_id } = command;
    const isNew = isUserPrompt(command) && !store.command(conversation_id, command_id);
    if (isNew && directory.host(conversation_id)?.isArchived)
      directory.restoreFromArchive(conversation_id);
    return storeConversationCommandOnce(steps, store, command);
  };

  // Combines the cached actor state, which tells whether a turn is running, with the stored
  // preview and time of the last message.
  function activity(conversationId: string): ConversationActivity {
    const state = stateOf(conversationId);
    const noted = store.activity(conversationId);
    return {
      running: state.active !== null,
      awaitsAnswer: isWaitingForPermission(state.active?.snapshot?.units ?? []),
      actorRevision: state.revision,
      lastPromptPreview: noted.last_prompt,
      lastMessageAt: noted.last_message_at,
    };
  }

  return {
    module: {
      name: 'conversation-actor',
      routes(app) {
        const services = {
          context,
          store,
          directory,
          getActorState: stateOf,
          accept,
          recoverHost,
          activity,
        };
        registerActorRoutes(app, services);
        registerMessageRoutes(app, services);
      },
      websockets: { [RUNTIME_LINK_PATH]: runtimes.takeWebsocket },
      async close() {
        steps.close();
        runtimes.close();
        watchers.close();
        serving.close();
        orders.close();
      },
    },
    activity,
    accept,
    async begin(command, create) {
      const receipt = await storeConversationCommandOnce(steps, store, command, create);
      // Now that the conversation is stored, it can be assigned to the runtime of its host.
      serving.followHosts();
      return receipt;
    },
    command(conversationId, commandId) {
      const stored = store.command(conversationId, commandId);
      return stored && parseStoredCommand(stored);
    },
    authorOfTurn(conversationId, turnId) {
      const authorIds = store.authorsOf(conversationId, turnId);
      return getIdOfLastCollaboratorToPrompt(
        authorIds,
        directory.host(conversationId)?.userId ?? '',
      );
    },
    onEnded: (listener) => void endListeners.push(listener),
    // Works in two phases. The stored data goes at once, while the returned function informs the
    // runtime and clears the memory, so the caller must run it to complete the removal. The turn
    // and the runtime are read first, because the later messages need them after the data is gone.
    forget(conversationId) {
      const turnId = stateOf(conversationId).active?.command.command_id;
      const runtime = serving.runtimeOf(conversationId);
      store.forget(conversationId);
      return () => {
        if (runtime && turnId) sendStopOrder(runtime, conversationId, turnId, 'canceled');
        runtime?.send({ type: 'conversation.deleted', conversation_id: conversationId });
        states.delete(conversationId);
        serving.forget(conversationId);
        watchers.forget(conversationId);
      };
    },
    runtimeOf: serving.runtimeOf,
    withdraw(conversationIds, authorId) {
      // Stores the pending prompts first, because only stored prompts can be canceled.
      steps.flush();
      // Conversations without work are skipped, so no step is run for them.
      steps.performNow(conversationIds.filter(serving.isAtWork), { type: 'withdrawn', authorId });
      if (!authorId) return;
      // The set removes repeated hosts: three conversations of one host lead to one `guest.left`
      // message per connected runtime of that host, not three.
      const hosts = new Set(conversationIds.map((id) => directory.host(id)?.userId ?? ''));
      for (const runtime of [...hosts].flatMap(runtimes.of)) {
        runtime.send({ type: 'guest.left', user_id: authorId });
      }
    },
    // Handles the conversations one after another. Each cancel command is awaited before the
    // runtime hears of the archiving, and if one is rejected, the conversations after it are not
    // processed.
    async archive(conversationIds, userId) {
      for (const id of conversationIds) {
        const turnId = stateOf(id).active?.command.command_id;
        if (turnId) await accept(createCancelCommand(id, turnId, userId, context.now()));
        serving.runtimeOf(id)?.send({ type: 'conversation.archived', conversation_id: id });
      }
    },
    bringBack(conversationIds) {
      for (const id of conversationIds) steps.perform(id, { type: 'brought-back' });
    },
    followPermissions(conversationId) {
      const runtime = serving.runtimeOf(conversationId);
      if (runtime) sendPermissions(runtime, conversationId);
    },
    followHosts: serving.followHosts,
    disconnectSession: runtimes.disconnectSession,
    runtimeSession: runtimes.find,
    speaksForRuntime: (userId, proof) => runtimes.of(userId).some(matchesProof(proof)),
    // True only if the proof belongs to the named runtime in its current generation, that runtime
    // serves the conversation, and the command is the active turn there or in a direct child at
    // work. For example, a command active in child h1 of p counts when asked about p, provided the
    // runtime serves p. An earlier generation of the same runtime is refused.
    speaksForCommand(conversationId, { userId, commandId, originRuntimeId, generation }, proof) {
      const runtime = runtimes.find(userId, originRuntimeId);
      const isCurrent = runtime?.generation === generation && matchesProof(proof)(runtime);
      if (!isCurrent || serving.runtimeOf(conversationId) !== runtime) return false;
      const helpers = store.atWork().filter((id) => directory.parent(id) === conversationId);
      return [conversationId, ...helpers].some(
        (id) => stateOf(id).active?.command.command_id === commandId,
      );
    },
  };
}
