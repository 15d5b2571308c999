import { markdownAsTyped } from '../../../base/common/markdown-as-typed';

const LONGEST = 60;
/** More of a line is not read: looking for pairs of marks in a very long one takes seconds. */
const LONGEST_READ = 1000;

/** Code, and emphasised words. Any other star means itself, as in `SELECT * FROM` and `*.ts`. */
const MARKED =
  /(?<![\\`])(`+)(?!`)(.+?)(?<!`)\1(?!`)|(?<![\\*])(\*+)(?![\s*])(.+?)(?<![\s\\*])\3(?!\*)/g;

/** As the composer writes a link or a picture. */
const LABELLED = /!?\[((?:\\.|[^\]\\])*)\]\(<[^>]*>\)/g;

const withoutMarks = (text: string): string =>
  text.replace(MARKED, (_whole, _ticks, code, _stars, words) => code ?? withoutMarks(words));

/** A name for a chat, from the first line of its first prompt; null when it has no words. */
export function titleFromPrompt(prompt: string): string | null {
  const line = prompt
    .split('\n')
    .map((text) =>
      markdownAsTyped(withoutMarks(text.slice(0, LONGEST_READ).replace(LABELLED, '$1')))
        .replace(/^(?:[#>\s-]|\*+(?=\s|$))+|`+/g, '')
        .trim(),
    )
    .find((text) => text !== '');
  if (!line) return null;
  const text = line.replace(/\s+/g, ' ');
  const points = [...text];
  if (points.length <= LONGEST) return text;
  const cut = points.slice(0, LONGEST).join('');
  const lastSpace = cut.lastIndexOf(' ');
  return `${(lastSpace > LONGEST / 2 ? cut.slice(0, lastSpace) : cut).replace(/[\s,;:.]+$/, '')}…`;
}
