import { MARKED_UNSPACED, WORD_LETTER } from './unspaced-scripts';

const FENCE = /^[ \t]*`{3,}[^`\n]*$/gm;
const LINE_START = /^[ \t]*(?:(?:#{1,6}|>|-) (?! ))+/gm;

// The patterns limit how far they search for a closing mark. In a very long line, an unlimited search would take
// seconds.
const CODE = /(?<!`)(?<ticks>`+)(?!`)(?<code>.{1,500}?)(?<!`)\k<ticks>(?!`)/;
const ADDRESS = /<(?<address>https?:\/\/[^\s<>]{1,2000})>/;
/**
 * Returns a pattern for places where markdown marks such as "*" or "[" can begin. It excludes places directly after a
 * word, where these characters are usually code.
 */
const notAfterWord = (wordEnd: string) =>
  `(?:(?<!${WORD_LETTER}|${wordEnd})|(?=${MARKED_UNSPACED}))`;
const LINK = new RegExp(
  String.raw`(?<!!)${notAfterWord('[)\\]]')}!?\[(?<label>(?:\\.|[^\]\\\n]){0,500})\]\((?=[^)\n]{0,2000}[./:#])(?:<[^>\n]{0,2000}>|[^)\n]{0,2000})\)`,
  'u',
);
const EMPHASIS = new RegExp(
  String.raw`(?<![*~])${notAfterWord('/')}(?<mark>\*{1,3}|~~)(?![\s*~.,:;/)\]}])(?<words>(?:.|\n(?!\s*\n)){1,500}?)(?<![\s*~])\k<mark>(?![*~])`,
  'u',
);
const MARKED = new RegExp(
  [CODE, ADDRESS, LINK, EMPHASIS].map(({ source }) => source).join('|'),
  'gu',
);

const withoutPairs = (text: string): string =>
  text.replace(MARKED, (...match) => {
    const { code, address, label, words } = match.at(-1);
    return code ?? address ?? withoutPairs(label?.replace(/\\([\\[\]])/g, '$1') ?? words);
  });

/**
 * Converts markdown to plain text, for example `**Note**` to "Note". Keeps characters that only look like formatting,
 * as in `SELECT * FROM`, `__init__` and `handlers[type](event)`.
 */
export const markdownToPlainText = (markdown: string): string =>
  withoutPairs(markdown.replace(FENCE, '').replace(LINE_START, ''));
