import type { ConversationCommand } from '../../runtime-link';
import { isUserPrompt } from './actor';
import { getTurnAuthorId } from './turn-author';

/** The turn that a command asks for again. */
export interface RetriedTurn {
  command: ConversationCommand;
  /** Whoever began it, then whoever steered it. */
  authorIds: string[];
}

/**
 * The command as it is taken. What a guest has asked stays his, whoever asks for it again, and what
 * the service had said to the agent it says once more itself.
 */
export function createRetryCommand(
  command: ConversationCommand,
  { command: former, authorIds }: RetriedTurn,
  hostId: string,
): ConversationCommand {
  const author_id = command.author_id === hostId ? getTurnAuthorId(authorIds, hostId) : command.author_id;
  if (isUserPrompt(former)) return { ...command, author_id };
  const { model_selection = former.metadata.model_selection, retry_of_command_id } =
    command.metadata;
  const metadata = { ...former.metadata, model_selection, retry_of_command_id };
  return { ...command, author_id, content: former.content, metadata };
}
