const BYTES_OF_LETTERS: Record<string, number> = { a: 7, b: 8, t: 9, n: 10, v: 11, f: 12, r: 13 };

/**
 * Matches one part of a quoted path: a byte as an octal number such as `\303`, another escaped character, or plain
 * text.
 */
const QUOTED_PART = /\\(?<octal>[0-7]{1,3})|\\(?<escaped>.)|(?<text>[^\\]+)/gsu;

/** Decodes a path that git has put in quotes. Returns null if the token isn't a complete quoted path. */
export function decodeGitQuotedPath(token: string): string | null {
  if (token.length < 2 || !token.startsWith('"') || !token.endsWith('"')) return null;
  const quoted = token.slice(1, -1);
  const encoder = new TextEncoder();
  const bytes: number[] = [];
  let decodedLength = 0;
  for (const { 0: part, groups = {} } of quoted.matchAll(QUOTED_PART)) {
    const { octal, escaped, text } = groups;
    if (octal) bytes.push(Number.parseInt(octal, 8) % 256);
    else if (escaped) bytes.push(BYTES_OF_LETTERS[escaped] ?? escaped.charCodeAt(0));
    else bytes.push(...encoder.encode(text));
    decodedLength += part.length;
  }
  const endsWithSingleBackslash = decodedLength < quoted.length;
  return endsWithSingleBackslash ? null : new TextDecoder().decode(Uint8Array.from(bytes));
}

/** Decodes a path from git's output. Git only puts a path in quotes if it contains unusual characters. */
export const unquoteGitPath = (name: string): string => decodeGitQuotedPath(name) ?? name;
