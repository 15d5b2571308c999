import type { ConversationCommand } from '../../runtime-link';
import { isUserPrompt } from './actor';
import { getIdOfLastCollaboratorToPrompt } from './turn-author';

/** The turn that a command retries. */
export interface RetriedTurn {
  command: ConversationCommand;
  /** The user who started the turn, followed by those who steered it. */
  authorIds: string[];
}

/**
 * Returns the command that retries a turn. If the host retries a collaborator's turn, the collaborator remains the
 * author.
 */
export function createRetryCommand(
  command: ConversationCommand,
  retriedTurn: RetriedTurn,
  hostId: string,
): ConversationCommand {
  const isFromHost = command.author_id === hostId;
  const author_id = isFromHost
    ? getIdOfLastCollaboratorToPrompt(retriedTurn.authorIds, hostId)
    : command.author_id;
  const original = retriedTurn.command;
  if (isUserPrompt(original)) return { ...command, author_id };

  // The original prompt was created by the cloud service, for example from a subagent's result. The retry copies this
  // prompt, but uses the newly chosen model.
  const { model_selection, retry_of_command_id } = command.metadata;
  const metadata: ConversationCommand['metadata'] = { ...original.metadata, retry_of_command_id };
  if (model_selection !== undefined) metadata.model_selection = model_selection;
  return { ...command, author_id, content: original.content, metadata };
}
