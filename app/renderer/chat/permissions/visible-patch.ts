import { showInvisibleCharacters } from '../../../../base/common/invisible-characters';

/** A line of the file that ends as on Unix. The last one may have no end. */
const UNIX_LINE = /^[ +-](?:[^\n]*[^\r\n])?\n(?!\\)/m;

/** A change that is shown line by line. Where all its lines end as on Windows, that is not what changes. */
export function visiblePatch(patch: string): string {
  const lines = patch.slice(patch.indexOf('\n@@') + 1);
  return showInvisibleCharacters(UNIX_LINE.test(lines) ? patch : patch.replaceAll('\r\n', '\n'));
}
