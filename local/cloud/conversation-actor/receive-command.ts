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

/** A command is new, or it was sent before: then its record answers it. */
function newOrKnown(
  command: ConversationCommand,
  known: CommandRecord | null,
  target: CommandRecord | null,
  alongside?: () => void,
): JobDecision {
  if (!known) {
    return {
      alongside,
      event: {
        type: 'command',
        command,
        target,
        userMessageId: `msg_${crypto.randomUUID()}`,
        assistantMessageId: `msg_${crypto.randomUUID()}`,
      },
    };
  }
  if (known.command.kind !== command.kind || known.command.content !== command.content) {
    throw new CloudError(
      409,
      'actor_command_conflict',
      'Another message was already sent with this id.',
    );
  }
  return { known };
}

/**
 * Stores a command once, however often it is sent, and answers its record. A first command can bring its
 * conversation along: `create` refuses it, or answers what stores the conversation.
 */
export async function storeReceivedCommand(
  steps: Pick<StepQueue, 'submit'>,
  store: Pick<ActorStore, 'command' | 'isCanceled'>,
  command: ConversationCommand,
  create?: () => () => void,
): Promise<CommandReceipt> {
  const find = (commandId: string) => {
    const stored = store.command(command.conversation_id, commandId);
    return stored && parseStoredCommand(stored);
  };
  const result = await steps.submit(command.conversation_id, ({ host }) => {
    // It may have been deleted since the request was let in.
    if (!host && !create)
      throw new CloudError(404, 'conversation_not_found', 'Conversation not found.');
    const stored = find(command.command_id);
    if (!stored && store.isCanceled(command.conversation_id, command.command_id)) {
      throw new CloudError(
        409,
        'runtime_admission_cancelled',
        'This message was stopped before it arrived.',
      );
    }
    const { kind, target_command_id } = command;
    const target = kind === 'cancel' && target_command_id ? find(target_command_id) : null;
    return newOrKnown(command, stored, target, stored ? undefined : create?.());
  });
  if ('known' in result) return { duplicate: true, record: result.known };
  if (!result.step.accepted) throw new Error('The actor did not accept the command.');
  return { duplicate: false, record: result.step.accepted };
}
