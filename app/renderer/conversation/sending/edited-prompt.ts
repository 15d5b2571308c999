import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import { attachmentNamesOf } from '../actor/actor-command';
import { parseContextPills } from '../pills/parse-context-pills';
import { shownFiles } from '../pills/shown-files';

/**
 * What goes along with an edited prompt. Somebody else's is sent in the user's own name from then on, so
 * only what he has seen of it: the texts of quotes don't show.
 */
export function editedPrompt(command: ActorCommand, accountId: string): ActorCommand {
  if (command.author_id === accountId) return command;
  const pills = parseContextPills(command.metadata.context_pills) ?? [];
  const attachment_filenames = shownFiles(attachmentNamesOf(command) ?? [], pills);
  return { ...command, metadata: { attachment_filenames } };
}
