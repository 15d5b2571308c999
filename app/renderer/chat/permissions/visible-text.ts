import { characterCode } from '../../kit/character-code';

/**
 * Whatever a reader can't see, or takes for a plain blank, and what turns the direction of a text. A
 * shell, for one, sees no beginning of a comment behind a blank that is none.
 */
const UNSEEN = /[\p{Cc}\p{Cf}\p{Cs}\p{Co}\p{Z}\p{Default_Ignorable_Code_Point}\u2800]/gu;
const PLAIN = new Set([' ', '\n', '\t']);

/** The text as it is, with such characters as codes. */
export const visibleText = (text: string): string =>
  text.replace(UNSEEN, (character) =>
    PLAIN.has(character) ? character : characterCode(character),
  );

/** A line of the file that ends as on Unix. The last one may have no end. */
const UNIX_LINE = /^[ +-](?:[^\n]*[^\r\n])?\n(?!\\)/m;

/** A change that is shown line by line. Where all its lines end as on Windows, that is not what changes. */
export function visiblePatch(patch: string): string {
  const lines = patch.slice(patch.indexOf('\n@@') + 1);
  return visibleText(UNIX_LINE.test(lines) ? patch : patch.replaceAll('\r\n', '\n'));
}
