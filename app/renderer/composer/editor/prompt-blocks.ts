import type { JSONContent } from '@tiptap/core';
import { removeMarkdownEscapes } from '../../conversation/sending/literal-marks';

/**
 * Parses and writes the markdown blocks of a prompt. Only one notation is recognized for each type of block, such as
 * "-" for lists. Every line of text, even an empty one, is a paragraph of its own.
 */

const FENCED = /^(`{3,})([^`\n]*)\n(.*?)\n\1(?:\n|$)/s;
/**
 * Matches a heading that is followed by an empty line or the end of the text. Otherwise, "#" more likely begins a
 * comment in a script.
 */
const HEADING = /^(#{1,6}) (?=[^\n]*\S)([^\n]*)(?:\n(?=\n|$)|$)/;
const QUOTED = /^(?:>(?: [^\n]*)?(?:\n|$))+/;
const MARKER = /^(?:-|(0|[1-9]\d{0,8})\.) /;
/**
 * The longest line in which inline markup is recognized. A longer one, as in a minified file, would block the window.
 */
const LONGEST_MARKED_LINE = 3000;

type Token = { type: string; raw: string; text?: string; tokens?: Token[] };
type Block = Token & Record<string, unknown>;

interface Reader {
  inline(text: string): Token[];
  blockTokens(text: string): Token[];
}

const EMPTY_LINE = { type: 'paragraph', raw: '', text: '', tokens: [] } satisfies Token;
const isEmptyLine = (block: Token | undefined) => block?.type === 'paragraph' && !block.text;

/** The blocks that need an empty line after them, because markdown would otherwise add the next line to the block. */
const TAKES_TEXT_BELOW = ['list', 'blockquote', 'bulletList', 'orderedList'];

function findLineEnd(source: string, from: number): number {
  const lineBreak = source.indexOf('\n', from);
  return lineBreak < 0 ? source.length : lineBreak + 1;
}

/** Parses the content of a block whose lines all begin with `width` characters of markup. */
function readInnerBlocks(raw: string, width: number, reader: Reader): Token[] {
  const lines = raw.replace(/\n$/, '').split('\n');
  return reader.blockTokens(lines.map((line) => `${line.slice(width)}\n`).join(''));
}

/** Returns where a list item ends. It includes all following lines that are indented by the width of its marker. */
function findItemEnd(source: string, from: number, indent: string): number {
  let end = findLineEnd(source, from);
  let next = end;
  while (next < source.length) {
    if (source.startsWith(indent, next)) {
      end = findLineEnd(source, next);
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
    end = findItemEnd(source, from, ' '.repeat(marker.length));
    const tokens = readInnerBlocks(source.slice(from, end), marker.length, reader);
    const beginsWithText = tokens[0]?.type === 'paragraph';
    items.push({
      type: 'list_item',
      raw: '',
      tokens: beginsWithText ? tokens : [EMPTY_LINE, ...tokens],
    });
  }
  return { type: 'list', raw: source.slice(0, end), ordered: start !== undefined, start, items };
}

/**
 * Parses the block at the beginning of `source`. Removes the last of the `blocksAbove` if it is an empty line that
 * only separates a list or quotation from this block.
 */
export function parseBlock(source: string, blocksAbove: Token[], reader: Reader): Block {
  const [code, , lang, text] = FENCED.exec(source) ?? [];
  if (code) return { type: 'code', raw: code, lang, text };
  const isApart = blocksAbove.length === 0 || isEmptyLine(blocksAbove.at(-1));
  const [heading, signs = '', title = ''] = (isApart && HEADING.exec(source)) || [];
  if (heading) {
    const tokens = reader.inline(removeMarkdownEscapes(title));
    return { type: 'heading', raw: heading, depth: signs.length, tokens };
  }
  const [quoted] = QUOTED.exec(source) ?? [];
  if (quoted) {
    return {
      type: 'blockquote',
      raw: quoted,
      tokens: readInnerBlocks(quoted, '> '.length, reader),
    };
  }
  const marker = MARKER.exec(source);
  if (marker) return readList(source, marker[1], reader);

  const raw = source.slice(0, findLineEnd(source, 0));
  const line = removeMarkdownEscapes(raw.replace(/\n$/, ''));
  if (line.trim() && isEmptyLine(blocksAbove.at(-1))) {
    const above = blocksAbove.findLast((block) => !isEmptyLine(block));
    if (TAKES_TEXT_BELOW.includes(above?.type ?? '')) blocksAbove.pop();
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
    .map((block, index) => {
      const written = write([block]);
      const lineBreak = index === 0 ? '' : '\n';
      if (block.type === 'paragraph' && !written.trim()) return lineBreak + written;
      const isApart = block.type === 'paragraph' && TAKES_TEXT_BELOW.includes(above ?? '');
      above = block.type;
      return lineBreak + (isApart ? '\n' : '') + written;
    })
    .join('');
}

const fencesIn = (code: string) => code.match(/^`{3,}/gm) ?? [];

/** Removes a closing fence that the user typed at the end of a code block, which already has one. */
export const removeTypedClosingFence = (code: string): string =>
  fencesIn(code).length % 2 === 1 ? code.replace(/(?:^|\n)```$/, '') : code;

/** Writes a code block with a fence that is longer than any fence within the code. */
export function writeCodeBlock(language: string | null | undefined, text = ''): string {
  const code = removeTypedClosingFence(text);
  const longest = Math.max(2, ...fencesIn(code).map(({ length }) => length));
  const fence = '`'.repeat(longest + 1);
  return `${fence}${language ?? ''}\n${code}\n${fence}`;
}
