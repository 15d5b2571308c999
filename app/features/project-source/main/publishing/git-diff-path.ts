const IS_PLAIN = /^[ !#-[\]-~]*$/;

/** Returns a path as git writes it in the header of a diff, with quotation marks if necessary. */
export function quoteGitDiffPath(path: string): string {
  if (IS_PLAIN.test(path)) return path;
  const quoted = [...Buffer.from(path)].map((byte) => {
    const character = String.fromCharCode(byte);
    if (character === '"' || character === '\\') return `\\${character}`;
    const isPrintable = byte >= 32 && byte <= 126;
    return isPrintable ? character : `\\${byte.toString(8).padStart(3, '0')}`;
  });
  return `"${quoted.join('')}"`;
}
