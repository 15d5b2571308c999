import { showInvisibleCharacters } from '../../../../base/common/invisible-characters';

/**
 * Matches a line of a diff that doesn't end with a carriage return. Ignores the last line of a file if it has no line
 * break.
 */
const UNIX_LINE = /^[ +-](?:[^\n]*[^\r\n])?\n(?!\\)/m;

/**
 * Makes invisible characters in a diff visible. Carriage returns are shown only if the diff mixes lines with and
 * without them.
 */
export function revealInvisibleCharactersInDiff(patch: string): string {
  const lines = patch.slice(patch.indexOf('\n@@') + 1);
  return showInvisibleCharacters(UNIX_LINE.test(lines) ? patch : patch.replaceAll('\r\n', '\n'));
}
