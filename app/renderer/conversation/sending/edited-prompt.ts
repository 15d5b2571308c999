import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import { attachmentNamesOf } from '../actor/actor-command';
import { parseContextPills } from '../pills/parse-context-pills';
import { shownFiles } from '../pills/shown-files';

/**
 * Returns the command whose files and context items go along with an edited prompt. The edited prompt is sent in the
 * user's name. If another person wrote the original one, it therefore keeps only the visible files, but no quotes,
 * whose text the user can't see.
 */
export function editedPrompt(command: ActorCommand, accountId: string): ActorCommand {
  if (command.author_id === accountId) return command;
  const pills = parseContextPills(command.metadata.context_pills) ?? [];
  const attachment_filenames = shownFiles(attachmentNamesOf(command) ?? [], pills);
  return { ...command, metadata: { attachment_filenames } };
}

/**
 * Invisible characters, which can hide text that only a model reads. They are also a part of some flags, such as
 * Scotland's.
 */
const INVISIBLE_TEXT = /(\u{1F3F4}[\u{E0061}-\u{E007A}]{3,6}\u{E007F})|[\u{E0000}-\u{E007F}]/gu;

/** Removes invisible text, but keeps flags. */
export const seenText = (text: string): string => text.replace(INVISIBLE_TEXT, '$1');
