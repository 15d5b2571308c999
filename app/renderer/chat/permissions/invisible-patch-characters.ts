import { showInvisibleCharacters } from '../../../../base/common/invisible-characters';

/**
 * Matches a line of a diff without a carriage return at its end. Ignores the last line of a file if it has no line
 * ending.
 */
const UNIX_LINE = /^[ +-](?:[^\n]*[^\r\n])?\n(?!\\)/m;

/**
 * Makes invisible characters in a diff visible. Carriage returns are only shown if some lines have none, because that
 * is a change of line endings.
 */
export function showInvisiblePatchCharacters(patch: string): string {
  const lines = patch.slice(patch.indexOf('\n@@') + 1);
  return showInvisibleCharacters(UNIX_LINE.test(lines) ? patch : patch.replaceAll('\r\n', '\n'));
}
