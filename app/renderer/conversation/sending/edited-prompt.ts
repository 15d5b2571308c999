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

/** Signs without a look, in which models read whole sentences, but for those of a flag such as Scotland's. */
const UNSEEN = /(\u{1F3F4}[\u{E0061}-\u{E007A}]{3,6}\u{E007F})|[\u{E0000}-\u{E007F}]/gu;

/** The text as whoever edits it can see it. */
export const seenText = (text: string): string => text.replace(UNSEEN, '$1');
