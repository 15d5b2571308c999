/*
 * Sorts the messages of a registered runtime by type. Reports and steering notices become events
 * in the conversation's step queue, while conversation events are published at once. Reports are
 * passed on before the common check of who serves the conversation, because they need a
 * confirmation even when they are ignored.
 */
import type { RuntimeToService } from '../../runtime-link';
import type { CloudContext } from '../service-module';
import type { ActorEvent } from './actor';
import { type ActorStore, parseStoredCommand } from './actor-store';
import type { RuntimeAssignmentManager } from './runtime-assignments';
import type { ConnectedRuntime } from './runtime-sessions';
import type { StepQueue } from './step-queue';

type Message<Type> = Extract<RuntimeToService, { type: Type }>;

/**
 * Handles messages from runtimes about their turns. Only the runtime that currently serves a conversation can change
 * the conversation.
 */
export function createHandlerForMessagesFromRuntimes(
  context: Pick<CloudContext, 'publish'>,
  store: Pick<ActorStore, 'command' | 'noteContextUsage'>,
  stepQueue: Pick<StepQueue, 'submitFor'>,
  runtimeAssignments: Pick<RuntimeAssignmentManager, 'runtimeOf'>,
) {
  // Compares the connection objects, not their ids. A computer that reconnects gets a new object,
  // so messages from its replaced connection no longer match.
  const serves = (runtime: ConnectedRuntime, conversationId: string) =>
    runtimeAssignments.runtimeOf(conversationId) === runtime;

  function takeReport(runtime: ConnectedRuntime, { report }: Message<'turn.report'>): void {
    const { conversation_id, command_id, revision } = report;
    const confirmReport = () =>
      runtime.send({ type: 'turn.stored', conversation_id, command_id, revision });
    // If this runtime is no longer responsible for the conversation, ignores the report. Still confirms it, so that the
    // runtime can delete the turn.
    if (!serves(runtime, conversation_id)) {
      confirmReport();
      return;
    }
    // The callback works on the state that the queue hands it, so whether the turn is running is
    // not decided from a state read earlier.
    const submission = stepQueue.submitFor(runtime, conversation_id, ({ state }) => {
      const isRunning = state.active?.command.command_id === command_id;
      // The stored command is loaded only if the report is not about the active turn. `finished`
      // stays null for the active turn and for an unknown command.
      const endedCommand = isRunning ? null : store.command(conversation_id, command_id);
      const finished = endedCommand && parseStoredCommand(endedCommand);
      return { event: { type: 'report', report, finished } };
    });
    // Confirms only after the queue reports success. The runtime may delete a confirmed turn, so
    // an earlier confirmation could lose the report.
    submission.then((isStored) => {
      if (isStored) confirmReport();
    });
  }

  function takeSteered(runtime: ConnectedRuntime, message: Message<'turn.steered'>): void {
    const event: ActorEvent = {
      type: 'steered',
      commandId: message.command_id,
      steeringCommandId: message.steering_command_id,
    };
    void stepQueue.submitFor(runtime, message.conversation_id, () => ({ event }));
  }

  function forwardEvent({ conversation_id, event }: Message<'conversation.event'>): void {
    // Usage is also stored, so that it can be read later by clients that missed the published
    // event.
    if (event.type === 'context.usage') {
      const { estimate, compacted } = event;
      store.noteContextUsage(conversation_id, { estimate, compacted });
    }
    // The id comes last, so it replaces any `conversation_id` inside the event.
    context.publish(`chat:conversation:${conversation_id}`, { ...event, conversation_id });
  }

  return (runtime: ConnectedRuntime, message: Exclude<RuntimeToService, { type: 'register' }>) => {
    if (message.type === 'turn.report') takeReport(runtime, message);
    else if (!serves(runtime, message.conversation_id)) return;
    else if (message.type === 'turn.steered') takeSteered(runtime, message);
    else forwardEvent(message);
  };
}
