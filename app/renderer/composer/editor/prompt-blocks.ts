import type { JSONContent } from '@tiptap/core';
import { withoutLiteralStarts } from '../../conversation/sending/literal-lines';

/**
 * The blocks of a prompt, read and written in one way only: a line that would be written otherwise is a
 * line of text. Each line is a paragraph of its own, also an empty one.
 */

const FENCED = /^(`{3,})([^`\n]*)\n(.*?)\n\1(?:\n|$)/s;
/** Between other lines it is a comment, as in a script. */
const HEADING = /^(#{1,6}) (?=[^\n]*\S)([^\n]*)(?:\n(?=\n|$)|$)/;
const QUOTED = /^(?:>(?: [^\n]*)?(?:\n|$))+/;
const MARKER = /^(?:-|(0|[1-9]\d{0,8})\.) /;
/** Looking for the marks of a longer one, such as of a minified file, would hold up the window. */
const LONGEST_MARKED_LINE = 3000;

type Token = { type: string; raw: string; text?: string; tokens?: Token[] };
type Block = Token & Record<string, unknown>;

interface Reader {
  inline(text: string): Token[];
  blockTokens(text: string): Token[];
}

const EMPTY_LINE = { type: 'paragraph', raw: '', text: '', tokens: [] } satisfies Token;
const isEmptyLine = (block: Token | undefined) => block?.type === 'paragraph' && !block.text;

/** Text right below them would belong to them. */
const TAKES_TEXT_BELOW = ['list', 'blockquote', 'bulletList', 'orderedList'];

function lineEnd(source: string, from: number): number {
  const at = source.indexOf('\n', from);
  return at < 0 ? source.length : at + 1;
}

/** What stands in a block, of whose lines each begins with as many signs of the format. */
function blocksWithin(raw: string, width: number, reader: Reader): Token[] {
  const lines = raw.replace(/\n$/, '').split('\n');
  return reader.blockTokens(lines.map((line) => `${line.slice(width)}\n`).join(''));
}

/** All that is indented by the width of the marker belongs to the item. */
function itemEnd(source: string, from: number, indent: string): number {
  let end = lineEnd(source, from);
  let next = end;
  while (next < source.length) {
    if (source.startsWith(indent, next)) {
      end = lineEnd(source, next);
      next = end;
    } else if (source[next] === '\n') next += 1;
    else break;
  }
  return end;
}

function readList(source: string, digits: string | undefined, reader: Reader): Block {
  const start = digits === undefined ? undefined : Number(digits);
  const items: Token[] = [];
  let end = 0;
  for (;;) {
    const marker = start === undefined ? '- ' : `${start + items.length}. `;
    if (!source.startsWith(marker, end)) break;
    const from = end;
    end = itemEnd(source, from, ' '.repeat(marker.length));
    const tokens = blocksWithin(source.slice(from, end), marker.length, reader);
    const beginsWithText = tokens[0]?.type === 'paragraph';
    items.push({
      type: 'list_item',
      raw: '',
      tokens: beginsWithText ? tokens : [EMPTY_LINE, ...tokens],
    });
  }
  return { type: 'list', raw: source.slice(0, end), ordered: start !== undefined, start, items };
}

/** The block that a text begins with. `before` are those above it. */
export function readBlock(source: string, before: Token[], reader: Reader): Block {
  const [code, , lang, text] = FENCED.exec(source) ?? [];
  if (code) return { type: 'code', raw: code, lang, text };
  const isApart = before.length === 0 || isEmptyLine(before.at(-1));
  const [heading, signs = '', title = ''] = (isApart && HEADING.exec(source)) || [];
  if (heading) {
    const tokens = reader.inline(withoutLiteralStarts(title));
    return { type: 'heading', raw: heading, depth: signs.length, tokens };
  }
  const [quoted] = QUOTED.exec(source) ?? [];
  if (quoted) {
    return { type: 'blockquote', raw: quoted, tokens: blocksWithin(quoted, '> '.length, reader) };
  }
  const marker = MARKER.exec(source);
  if (marker) return readList(source, marker[1], reader);

  const raw = source.slice(0, lineEnd(source, 0));
  const line = withoutLiteralStarts(raw.replace(/\n$/, ''));
  if (line.trim() && isEmptyLine(before.at(-1))) {
    const above = before.findLast((block) => !isEmptyLine(block));
    if (TAKES_TEXT_BELOW.includes(above?.type ?? '')) before.pop();
  }
  const isMarked = line.length <= LONGEST_MARKED_LINE;
  const tokens = isMarked ? reader.inline(line) : [{ type: 'escape', raw: line, text: line }];
  return { type: 'paragraph', raw, text: line, tokens };
}

export function writeBlocks(
  blocks: JSONContent[],
  write: (blocks: JSONContent[]) => string,
): string {
  let above: string | undefined;
  return blocks
    .map((block, place) => {
      const written = write([block]);
      const lineBreak = place === 0 ? '' : '\n';
      if (block.type === 'paragraph' && !written.trim()) return lineBreak + written;
      const isApart = block.type === 'paragraph' && TAKES_TEXT_BELOW.includes(above ?? '');
      above = block.type;
      return lineBreak + (isApart ? '\n' : '') + written;
    })
    .join('');
}

const fencesIn = (code: string) => code.match(/^`{3,}/gm) ?? [];

/** Whoever types the fence that ends the code means the one that is there already. */
export const withoutTypedEnd = (code: string): string =>
  fencesIn(code).length % 2 === 1 ? code.replace(/(?:^|\n)```$/, '') : code;

/** In a fence that is longer than those within the code. */
export function writeCode(language: string | null | undefined, text = ''): string {
  const code = withoutTypedEnd(text);
  const longest = Math.max(2, ...fencesIn(code).map(({ length }) => length));
  const fence = '`'.repeat(longest + 1);
  return `${fence}${language ?? ''}\n${code}\n${fence}`;
}
