import type { ConversationCommand } from '../../runtime-link';
import { CloudError } from '../service-module';
import { type ActorStore, parseStoredCommand } from './actor-store';
import type { CommandRecord } from './records';
import type { JobDecision } from './step-batch';
import type { StepQueue } from './step-queue';

export interface CommandReceipt {
  duplicate: boolean;
  record: CommandRecord;
}

type StoreConversation = () => void;

/**
 * Decides how to process a received command. A new command is passed to the actor. For a repeated one, the existing
 * record is returned.
 */
function decideCommand(
  command: ConversationCommand,
  knownRecord: CommandRecord | null,
  target: CommandRecord | null,
  storeConversation?: StoreConversation,
): JobDecision {
  if (!knownRecord) {
    return {
      alongside: storeConversation,
      event: {
        type: 'command',
        command,
        target,
        userMessageId: `msg_${crypto.randomUUID()}`,
        assistantMessageId: `msg_${crypto.randomUUID()}`,
      },
    };
  }
  if (
    knownRecord.command.kind !== command.kind ||
    knownRecord.command.content !== command.content
  ) {
    throw new CloudError(
      409,
      'actor_command_conflict',
      'This message could not be sent. Send it again.',
    );
  }
  return { known: knownRecord };
}

/**
 * Stores a command and returns its record. If the same command was already stored, returns the existing record. For the
 * first command of a new conversation, `prepareToStoreNewConversation` checks whether the conversation may be created,
 * and returns a function that stores it.
 */
export async function storeConversationCommandOnce(
  stepQueue: Pick<StepQueue, 'submit'>,
  store: Pick<ActorStore, 'command' | 'isCanceled'>,
  command: ConversationCommand,
  prepareToStoreNewConversation?: () => StoreConversation,
): Promise<CommandReceipt> {
  const { conversation_id, command_id, kind, target_command_id } = command;
  const findRecord = (commandId: string) => {
    const stored = store.command(conversation_id, commandId);
    return stored && parseStoredCommand(stored);
  };
  const result = await stepQueue.submit(conversation_id, ({ host }) => {
    // `host` is null if the conversation doesn't exist yet. It can be created only if the caller allows this.
    if (!host && !prepareToStoreNewConversation)
      throw new CloudError(404, 'conversation_not_found', 'Chat not found.');
    const knownRecord = findRecord(command_id);
    if (!knownRecord && store.isCanceled(conversation_id, command_id)) {
      throw new CloudError(
        409,
        'runtime_admission_cancelled',
        'This message was canceled before it was delivered.',
      );
    }
    const isCancelCommand = kind === 'cancel' && target_command_id !== undefined;
    const target = isCancelCommand ? findRecord(target_command_id) : null;
    const storeConversation = knownRecord ? undefined : prepareToStoreNewConversation?.();
    return decideCommand(command, knownRecord, target, storeConversation);
  });
  // The command was already stored, so returns the existing record.
  if ('known' in result) return { duplicate: true, record: result.known };
  if (!result.step.accepted) {
    throw new Error('Your message or command was not saved in the chat. Try again.');
  }
  return { duplicate: false, record: result.step.accepted };
}
