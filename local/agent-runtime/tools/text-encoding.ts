import { diffArrays } from 'diff';
import { ToolRefusal } from './contained-path';

export type Encoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'windows-1252' | 'unknown';

/** The text of a file with its encoding. Encoding the text again results in exactly the same bytes. */
export interface StoredText {
  /** The text with its original line endings. */
  text: string;
  encoding: Encoding;
  hasByteOrderMark: boolean;
}

const MARKS: [Encoding, number[]][] = [
  ['utf-8', [0xef, 0xbb, 0xbf]],
  ['utf-16le', [0xff, 0xfe]],
  ['utf-16be', [0xfe, 0xff]],
];
/** The characters of windows-1252 from 0x80 to 0x9f. All others have the same codes as in Unicode. */
const WESTERN = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ';
/**
 * Matches several non-ASCII characters in a row. Western languages have at most two of them in a row, so three or more
 * indicate another script.
 */
const NON_ASCII_SEQUENCE = /[^\0-\x7f]+/g;
const MAX_WESTERN_SEQUENCE = 2;
/**
 * Matches a UTF-8 character that was decoded as windows-1252. It shows that the file is UTF-8 with an invalid byte
 * somewhere else.
 */
const UTF8_CHARACTER = /[\xc2-\xdf][\x80-\xbf]/;
const DIFF_TIME_MS = 2_000;

const decodeWestern = (bytes: Buffer): string =>
  bytes.toString('latin1').replace(/[\x80-\x9f]/g, (letter) => {
    return WESTERN.charAt(letter.charCodeAt(0) - 0x80);
  });

const findNonAsciiSequences = (text: string): string[] => text.match(NON_ASCII_SEQUENCE) ?? [];

/**
 * Detects how a text is encoded, and returns a function that decodes it piece by piece. `head` is the first piece, or
 * the whole text.
 */
export function createTextDecoder(
  head: Buffer,
  isWhole = false,
): {
  encoding: Encoding;
  hasByteOrderMark: boolean;
  read(piece: Buffer): string;
} {
  const [marked] = MARKS.find(([, mark]) => mark.every((byte, n) => head[n] === byte)) ?? [];
  if (marked !== 'utf-16le' && marked !== 'utf-16be') {
    try {
      new TextDecoder('utf-8', { fatal: true }).decode(head, { stream: !isWhole });
    } catch {
      const text = decodeWestern(head);
      const isWestern =
        findNonAsciiSequences(text).every((row) => row.length <= MAX_WESTERN_SEQUENCE) &&
        !UTF8_CHARACTER.test(head.toString('latin1'));
      const encoding = isWestern ? 'windows-1252' : 'unknown';
      return { encoding, hasByteOrderMark: false, read: decodeWestern };
    }
  }
  const encoding = marked ?? 'utf-8';
  const decoder = new TextDecoder(encoding);
  return {
    encoding,
    hasByteOrderMark: marked !== undefined,
    read: (piece) => decoder.decode(piece, { stream: true }),
  };
}

/** Decodes the content of a file. Returns null if it isn't text. */
export function decodeStoredText(bytes: Buffer): StoredText | null {
  const { encoding, hasByteOrderMark, read } = createTextDecoder(bytes, true);
  const stored = { text: read(bytes), encoding, hasByteOrderMark };
  if (stored.text.includes('\0') || !encode(stored.text, stored)?.equals(bytes)) return null;
  return stored;
}

/** Encodes a text. Returns null if the encoding doesn't have all of its characters. */
function encode(text: string, { encoding, hasByteOrderMark }: StoredText): Buffer | null {
  const whole = hasByteOrderMark ? `\ufeff${text}` : text;
  switch (encoding) {
    case 'utf-8':
      return Buffer.from(whole);
    case 'utf-16le':
      return Buffer.from(whole, 'utf16le');
    case 'utf-16be':
      return Buffer.from(whole, 'utf16le').swap16();
    default: {
      const bytes = whole.replace(/[^\0-\x7f\xa0-\xff]/g, (letter) => {
        const index = WESTERN.indexOf(letter);
        return index < 0 ? '\u0100' : String.fromCharCode(0x80 + index);
      });
      return bytes.includes('\u0100') ? null : Buffer.from(bytes, 'latin1');
    }
  }
}

/** Replaces Windows line endings with Unix ones, which agents always use. */
export const toUnixLineEndings = (text: string): string => text.replaceAll('\r\n', '\n');

/** Gives a changed text the line endings that it had before. If they were mixed, each unchanged line keeps its own. */
function withLineEndsOf(before: string, changed: string): string {
  const linesBefore = before.split(/(?<=\n)/);
  const windows = linesBefore.filter((line) => line.endsWith('\r\n')).length;
  const plain = linesBefore.filter((line) => line.endsWith('\n')).length - windows;
  if (windows === 0 && plain === 0) return changed;
  const changedText = toUnixLineEndings(changed);
  const usual = (text: string) => (windows > plain ? text.replaceAll('\n', '\r\n') : text);
  if (windows === 0 || plain === 0) return usual(changedText);

  const changes = diffArrays(linesBefore.map(toUnixLineEndings), changedText.split(/(?<=\n)/), {
    timeout: DIFF_TIME_MS,
  });
  if (!changes)
    throw new ToolRefusal(
      'Nothing was changed, because such a large change would lose the file’s mixed line endings. Make smaller changes.',
    );
  let position = 0;
  return changes
    .flatMap(({ value, added, removed }) => {
      if (added) return value.map(usual);
      position += value.length;
      return removed ? [] : linesBefore.slice(position - value.length, position);
    })
    .join('');
}

/** Returns the bytes of a changed text, with the encoding and the line endings that the file had before. */
export function encodeChangedText(before: StoredText, changed: string): Buffer {
  const text = withLineEndsOf(before.text, changed.replace(/^\ufeff/, ''));
  if (before.encoding === 'unknown') {
    const knownSequences = new Set(findNonAsciiSequences(before.text));
    const foreign = findNonAsciiSequences(text).find((row) => !knownSequences.has(row));
    if (foreign) {
      throw new ToolRefusal(
        `Nothing was changed. The encoding of the file is unknown, so "${foreign}" cannot be written to it. Use ASCII characters, or convert the file with iconv first if the user agrees.`,
      );
    }
  }
  const bytes = encode(text, before);
  if (bytes) return bytes;
  throw new ToolRefusal(
    'Nothing was changed. The file has the encoding windows-1252, which lacks some of the new characters. Use others, or convert the file with iconv first if the user agrees.',
  );
}
