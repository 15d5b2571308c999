import type { ActorCommand } from '../../services/cloud/actors/actor-records';
import { getAttachmentNames } from '../actor/actor-command';
import { excludeAnnotationScreenshots } from '../pills/exclude-screenshots';
import { parseContextPills } from '../pills/parse-context-pills';

/**
 * Removes a prompt's context items if another user wrote the prompt. The items may quote text that the current user
 * can't see.
 */
export function removeContextUnlessOwnPrompt(
  prompt: ActorCommand,
  ownAccountId: string,
): ActorCommand {
  if (prompt.author_id === ownAccountId) return prompt;
  const pills = parseContextPills(prompt.metadata.context_pills) ?? [];
  const attachment_filenames = excludeAnnotationScreenshots(
    getAttachmentNames(prompt) ?? [],
    pills,
  );
  return { ...prompt, metadata: { attachment_filenames } };
}

/**
 * Matches invisible characters, with which a text could contain hidden instructions for a model. Some flags, such as
 * Scotland's, also contain them, and are captured so that they can be kept.
 */
const INVISIBLE_TEXT = /(\u{1F3F4}[\u{E0061}-\u{E007A}]{3,6}\u{E007F})|[\u{E0000}-\u{E007F}]/gu;

/** Removes invisible characters, except those that belong to flag emoji. */
export const removeInvisibleCharacters = (text: string): string =>
  text.replace(INVISIBLE_TEXT, '$1');
