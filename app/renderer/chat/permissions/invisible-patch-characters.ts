import { showInvisibleCharacters } from '../../../../base/common/invisible-characters';

/**
 * Matches a line of a diff that doesn't end with a carriage return. Ignores the last line of a file if it has no line
 * break.
 */
const UNIX_LINE = /^[ +-](?:[^\n]*[^\r\n])?\n(?!\\)/m;

/**
 * Makes invisible characters in a diff visible. Shows carriage returns only if some lines don't have them, because the
 * change then mixes two kinds of line endings.
 */
export function revealInvisibleCharactersInDiff(patch: string): string {
  const lines = patch.slice(patch.indexOf('\n@@') + 1);
  return showInvisibleCharacters(UNIX_LINE.test(lines) ? patch : patch.replaceAll('\r\n', '\n'));
}
