import { diffArrays } from 'diff';
import { ToolRefusal } from './contained-path';

export type Encoding = 'utf-8' | 'utf-16le' | 'utf-16be' | 'windows-1252' | 'unknown';

/** A text as it stands on the disk. Every encoding gives back the very bytes that it was read from. */
export interface StoredText {
  /** With its own line ends. */
  text: string;
  encoding: Encoding;
  hasByteOrderMark: boolean;
}

const MARKS: [Encoding, number[]][] = [
  ['utf-8', [0xef, 0xbb, 0xbf]],
  ['utf-16le', [0xff, 0xfe]],
  ['utf-16be', [0xfe, 0xff]],
];
/** The letters of windows-1252 from 0x80 to 0x9f; the others have the numbers of their code points. */
const WESTERN = '€\x81‚ƒ„…†‡ˆ‰Š‹Œ\x8dŽ\x8f\x90‘’“”•–—˜™š›œ\x9džŸ';
/** In western words they stand alone or in pairs; a longer row is of another script. */
const ROW_BEYOND_ASCII = /[^\0-\x7f]+/g;
const LONGEST_WESTERN_ROW = 2;
/** A letter of UTF-8, as it looks in windows-1252: some other byte spoils the text. */
const SPOILT_UTF8 = /[\xc2-\xdf][\x80-\xbf]/;
const DIFF_TIME_MS = 2_000;

const decodeWestern = (bytes: Buffer): string =>
  bytes.toString('latin1').replace(/[\x80-\x9f]/g, (letter) => {
    return WESTERN.charAt(letter.charCodeAt(0) - 0x80);
  });

const rowsBeyondAscii = (text: string): string[] => text.match(ROW_BEYOND_ASCII) ?? [];

/** Reads a text piece by piece; the first piece, or the whole, tells how it is encoded. */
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
        rowsBeyondAscii(text).every((row) => row.length <= LONGEST_WESTERN_ROW) &&
        !SPOILT_UTF8.test(head.toString('latin1'));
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

/** Null when these are no text's bytes. */
export function decodeStoredText(bytes: Buffer): StoredText | null {
  const { encoding, hasByteOrderMark, read } = createTextDecoder(bytes, true);
  const stored = { text: read(bytes), encoding, hasByteOrderMark };
  if (stored.text.includes('\0') || !encode(stored.text, stored)?.equals(bytes)) return null;
  return stored;
}

/** Null when the encoding has no such letters. */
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
        const place = WESTERN.indexOf(letter);
        return place < 0 ? '\u0100' : String.fromCharCode(0x80 + place);
      });
      return bytes.includes('\u0100') ? null : Buffer.from(bytes, 'latin1');
    }
  }
}

/** Agents read and write the line ends of Unix, whatever the file has. */
export const toUnixLineEndings = (text: string): string => text.replaceAll('\r\n', '\n');

/** Gives a changed text the line ends of the one before; where those differ, each line keeps its own. */
function withLineEndsOf(before: string, changed: string): string {
  const linesBefore = before.split(/(?<=\n)/);
  const windows = linesBefore.filter((line) => line.endsWith('\r\n')).length;
  const plain = linesBefore.filter((line) => line.endsWith('\n')).length - windows;
  if (windows === 0 && plain === 0) return changed;
  const after = toUnixLineEndings(changed);
  const usual = (text: string) => (windows > plain ? text.replaceAll('\n', '\r\n') : text);
  if (windows === 0 || plain === 0) return usual(after);

  const changes = diffArrays(linesBefore.map(toUnixLineEndings), after.split(/(?<=\n)/), {
    timeout: DIFF_TIME_MS,
  });
  if (!changes)
    throw new ToolRefusal('The file has mixed line ends, which so large a change loses.');
  let place = 0;
  return changes
    .flatMap(({ value, added, removed }) => {
      if (added) return value.map(usual);
      place += value.length;
      return removed ? [] : linesBefore.slice(place - value.length, place);
    })
    .join('');
}

/** The bytes of a changed text, in the encoding and with the line ends that the file had. */
export function encodeChangedText(before: StoredText, changed: string): Buffer {
  const text = withLineEndsOf(before.text, changed.replace(/^\ufeff/, ''));
  if (before.encoding === 'unknown') {
    const known = new Set(rowsBeyondAscii(before.text));
    const foreign = rowsBeyondAscii(text).find((row) => !known.has(row));
    if (foreign) {
      throw new ToolRefusal(
        `The file is in an old encoding that cannot be told for sure, so "${foreign}" cannot be written into it. Nothing was changed. Use plain ASCII letters, or convert the file with iconv first if the user agrees.`,
      );
    }
  }
  const bytes = encode(text, before);
  if (bytes) return bytes;
  throw new ToolRefusal(
    'The file is in the encoding windows-1252, which lacks some of the new letters. Nothing was changed. Use others, or convert the file with iconv first if the user agrees.',
  );
}
