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

const BYTE_ORDER_MARKS = [
  { encoding: 'utf-8', bytes: [0xef, 0xbb, 0xbf] },
  { encoding: 'utf-16le', bytes: [0xff, 0xfe] },
  { encoding: 'utf-16be', bytes: [0xfe, 0xff] },
] as const;
/** The characters of windows-1252 from 0x80 to 0x9f. All others have the same codes as in Unicode. */
const WESTERN = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ';
const NON_ASCII_SEQUENCE = /[^\0-\x7f]+/g;
// Text in a Western encoding rarely has more than two non-ASCII characters in a row. Longer sequences suggest another
// encoding.
const MAX_WESTERN_SEQUENCE = 2;
/**
 * Matches a UTF-8 character that was decoded as windows-1252. If there is a match, the file is really UTF-8, and was
 * only misread because it has an invalid byte elsewhere.
 */
const UTF8_CHARACTER = /[\xc2-\xdf][\x80-\xbf]/;
const DIFF_TIME_MS = 2_000;

const decodeWestern = (bytes: Buffer): string =>
  bytes.toString('latin1').replace(/[\x80-\x9f]/g, (letter) => {
    return WESTERN.charAt(letter.charCodeAt(0) - 0x80);
  });

const findNonAsciiSequences = (text: string): string[] => text.match(NON_ASCII_SEQUENCE) ?? [];

/**
 * Returns whether the bytes are valid UTF-8. If they are only the beginning of a text (`isCompleteText` is false),
 * their last character may be incomplete.
 */
function isValidUtf8(bytes: Buffer, isCompleteText: boolean): boolean {
  try {
    new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: !isCompleteText });
    return true;
  } catch {
    return false;
  }
}

function isWindows1252(bytes: Buffer): boolean {
  const sequences = findNonAsciiSequences(decodeWestern(bytes));
  return (
    sequences.every((sequence) => sequence.length <= MAX_WESTERN_SEQUENCE) &&
    !UTF8_CHARACTER.test(bytes.toString('latin1'))
  );
}

/**
 * Detects how a text is encoded, and returns a function that decodes it piece by piece. `firstBytes` is the first
 * piece, or the whole text.
 */
export function createTextDecoder(
  firstBytes: Buffer,
  isCompleteText = false,
): {
  encoding: Encoding;
  hasByteOrderMark: boolean;
  read(piece: Buffer): string;
} {
  const byteOrderMark = BYTE_ORDER_MARKS.find(({ bytes }) =>
    bytes.every((byte, n) => firstBytes[n] === byte),
  );
  const encoding = byteOrderMark?.encoding ?? 'utf-8';
  if (encoding === 'utf-8' && !isValidUtf8(firstBytes, isCompleteText)) {
    return {
      encoding: isWindows1252(firstBytes) ? 'windows-1252' : 'unknown',
      hasByteOrderMark: false,
      // Texts in an unknown encoding are also read as windows-1252, because this preserves every byte.
      read: decodeWestern,
    };
  }
  const decoder = new TextDecoder(encoding);
  return {
    encoding,
    hasByteOrderMark: byteOrderMark !== undefined,
    read: (piece) => decoder.decode(piece, { stream: true }),
  };
}

/** Decodes the content of a file. Returns null if it isn't text. */
export function decodeTextFile(bytes: Buffer): StoredText | null {
  const { encoding, hasByteOrderMark, read } = createTextDecoder(bytes, true);
  const stored = { text: read(bytes), encoding, hasByteOrderMark };
  if (stored.text.includes('\0') || !encode(stored.text, stored)?.equals(bytes)) return null;
  return stored;
}

/**
 * The placeholder for characters that don't exist in the encoding. No encoded byte can be mistaken for it, because its
 * code is 256.
 */
const NOT_ENCODABLE = '\u0100';

/** Encodes a text. Returns null if some of its characters don't exist in the encoding. */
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
      // Windows-1252 differs from Latin-1 only in the bytes from 0x80 to 0x9f. `WESTERN` contains the characters that
      // these bytes represent in Windows-1252.
      const latin1Text = whole.replace(/[^\0-\x7f\xa0-\xff]/g, (letter) => {
        const index = WESTERN.indexOf(letter);
        return index < 0 ? NOT_ENCODABLE : String.fromCharCode(0x80 + index);
      });
      return latin1Text.includes(NOT_ENCODABLE) ? null : Buffer.from(latin1Text, 'latin1');
    }
  }
}

/** Replaces Windows line endings with Unix line endings. Agents get all texts in this form. */
export const toUnixLineEndings = (text: string): string => text.replaceAll('\r\n', '\n');

/** Gives a changed text the line endings that it had before. If they were mixed, each unchanged line keeps its own. */
function restoreLineEndings(before: string, changed: string): string {
  const linesBefore = before.split(/(?<=\n)/);
  const windowsCount = linesBefore.filter((line) => line.endsWith('\r\n')).length;
  const unixCount = linesBefore.filter((line) => line.endsWith('\n')).length - windowsCount;
  if (windowsCount === 0 && unixCount === 0) return changed;

  const changedText = toUnixLineEndings(changed);
  const applyMostFrequentEnding = (text: string) =>
    windowsCount > unixCount ? text.replaceAll('\n', '\r\n') : text;
  const isMixed = windowsCount > 0 && unixCount > 0;
  if (!isMixed) return applyMostFrequentEnding(changedText);

  const changes = diffArrays(linesBefore.map(toUnixLineEndings), changedText.split(/(?<=\n)/), {
    timeout: DIFF_TIME_MS,
  });
  if (!changes)
    throw new ToolRefusal(
      'Nothing was changed, because such a large change would lose the file’s mixed line endings. Make smaller changes.',
    );
  let result = '';
  let lineIndexBefore = 0;
  for (const { value: lines, added, removed } of changes) {
    if (added) {
      result += applyMostFrequentEnding(lines.join(''));
      continue;
    }
    const endIndex = lineIndexBefore + lines.length;
    if (!removed) result += linesBefore.slice(lineIndexBefore, endIndex).join('');
    lineIndexBefore = endIndex;
  }
  return result;
}

/** Returns the bytes of a changed text, with the encoding and the line endings that the file had before. */
export function encodeChangedText(original: StoredText, newText: string): Buffer {
  const text = restoreLineEndings(original.text, newText.replace(/^\ufeff/, ''));
  if (original.encoding === 'unknown') {
    const knownSequences = new Set(findNonAsciiSequences(original.text));
    const foreign = findNonAsciiSequences(text).find((row) => !knownSequences.has(row));
    if (foreign) {
      throw new ToolRefusal(
        `Nothing was changed. The encoding of the file is unknown, so "${foreign}" cannot be written to it. Use ASCII characters, or convert the file with iconv first if the user agrees.`,
      );
    }
  }
  const bytes = encode(text, original);
  if (bytes) return bytes;
  throw new ToolRefusal(
    'Nothing was changed. The file has the encoding windows-1252, which lacks some of the new characters. Use other characters, or convert the file with iconv first if the user agrees.',
  );
}
