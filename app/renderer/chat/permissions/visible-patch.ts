import { showInvisibleCharacters } from '../../../../base/common/invisible-characters';

/**
 * Matches a line of a diff that ends without a carriage return. The last line of a file is ignored, because it may have
 * no line ending.
 */
const UNIX_LINE = /^[ +-](?:[^\n]*[^\r\n])?\n(?!\\)/m;

/**
 * Makes invisible characters in a diff visible. Carriage returns are left out if all lines have them, because then they
 * aren't part of the change.
 */
export function visiblePatch(patch: string): string {
  const lines = patch.slice(patch.indexOf('\n@@') + 1);
  return showInvisibleCharacters(UNIX_LINE.test(lines) ? patch : patch.replaceAll('\r\n', '\n'));
}
