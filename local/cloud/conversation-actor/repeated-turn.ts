import type { ConversationCommand } from '../../runtime-link';
import { isUsersPrompt } from './actor';
import { whoseTurn } from './whose-turn';

/** The turn that a command asks for again. */
export interface FormerTurn {
  command: ConversationCommand;
  /** Whoever began it, then whoever steered it. */
  authorIds: string[];
}

/**
 * The command as it is taken. What a guest has asked stays his, whoever asks for it again, and what
 * the service had said to the agent it says once more itself.
 */
export function repeatedTurn(
  command: ConversationCommand,
  { command: former, authorIds }: FormerTurn,
  hostId: string,
): ConversationCommand {
  const author_id = command.author_id === hostId ? whoseTurn(authorIds, hostId) : command.author_id;
  if (isUsersPrompt(former)) return { ...command, author_id };
  const { model_selection = former.metadata.model_selection, retry_of_command_id } =
    command.metadata;
  const metadata = { ...former.metadata, model_selection, retry_of_command_id };
  return { ...command, author_id, content: former.content, metadata };
}
