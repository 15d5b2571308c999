import type { JSONContent } from '@tiptap/core';
import { removeMarkdownEscapes } from '../../conversation/sending/literal-marks';

/**
 * Parses and writes the markdown blocks of a prompt. Only one notation is recognized for each type of block, such as
 * "-" for lists. Every line of text, even an empty one, is a paragraph of its own.
 */

const FENCED = /^(?<fence>`{3,})(?<language>[^`\n]*)\n(?<code>.*?)\n\k<fence>(?:\n|$)/s;
/**
 * Matches a heading that is followed by an empty line or the end of the text. Otherwise, "#" more likely begins a
 * comment in a script.
 */
const HEADING = /^(?<signs>#{1,6}) (?=[^\n]*\S)(?<title>[^\n]*)(?:\n(?=\n|$)|$)/;
const QUOTED = /^(?:>(?: [^\n]*)?(?:\n|$))+/;
const LIST_MARKER = /^(?:-|(?<number>0|[1-9]\d{0,8})\.) /;
/**
 * The length of the longest line in which inline markup is recognized. Parsing longer lines, as in a minified file,
 * would block the window.
 */
const LONGEST_MARKED_LINE = 3000;

type Token = { type: string; raw: string; text?: string; tokens?: Token[] };
type Block = Token & Record<string, unknown>;

interface Lexer {
  inline(text: string): Token[];
  blockTokens(text: string): Token[];
}

const EMPTY_LINE = { type: 'paragraph', raw: '', text: '', tokens: [] } satisfies Token;
const isEmptyLine = (block: Token | undefined) => block?.type === 'paragraph' && !block.text;

/**
 * The blocks that need an empty line after them. Without it, markdown would treat the next line as part of the block.
 */
const BLOCKS_THAT_ABSORB_TEXT_BELOW = ['list', 'blockquote', 'bulletList', 'orderedList'];

function findLineEnd(source: string, from: number): number {
  const lineBreak = source.indexOf('\n', from);
  return lineBreak < 0 ? source.length : lineBreak + 1;
}

/** Parses the content of a block after removing `width` characters of markup, such as `> `, from each line. */
function readInnerBlocks(raw: string, width: number, lexer: Lexer): Token[] {
  const lines = raw.replace(/\n$/, '').split('\n');
  return lexer.blockTokens(lines.map((line) => `${line.slice(width)}\n`).join(''));
}

/**
 * Returns the position at which a list item ends. The item includes all following lines that are indented by the width
 * of its marker.
 */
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

function parseCodeBlock(source: string): Block | null {
  const match = FENCED.exec(source);
  if (!match) return null;
  return { type: 'code', raw: match[0], lang: match.groups?.language, text: match.groups?.code };
}

function parseHeading(source: string, blocksAbove: Token[], lexer: Lexer): Block | null {
  const isFollowingEmptyLine = blocksAbove.length === 0 || isEmptyLine(blocksAbove.at(-1));
  const match = isFollowingEmptyLine ? HEADING.exec(source) : null;
  if (!match) return null;
  const { signs = '', title = '' } = match.groups ?? {};
  const tokens = lexer.inline(removeMarkdownEscapes(title));
  return { type: 'heading', raw: match[0], depth: signs.length, tokens };
}

function parseQuotation(source: string, lexer: Lexer): Block | null {
  const raw = QUOTED.exec(source)?.[0];
  if (!raw) return null;
  return { type: 'blockquote', raw, tokens: readInnerBlocks(raw, '> '.length, lexer) };
}

/** Parses a list. The numbers of a numbered list must be consecutive. */
function parseList(source: string, lexer: Lexer): Block | null {
  const match = LIST_MARKER.exec(source);
  if (!match) return null;
  const start = match.groups?.number === undefined ? undefined : Number(match.groups.number);
  const items: Token[] = [];
  let marker = match[0];
  let end = 0;
  while (source.startsWith(marker, end)) {
    const itemStart = end;
    end = findItemEnd(source, itemStart, ' '.repeat(marker.length));
    const tokens = readInnerBlocks(source.slice(itemStart, end), marker.length, lexer);
    // In the editor, each list item must begin with a paragraph.
    const beginsWithText = tokens[0]?.type === 'paragraph';
    items.push({
      type: 'list_item',
      raw: '',
      tokens: beginsWithText ? tokens : [EMPTY_LINE, ...tokens],
    });
    if (start !== undefined) marker = `${start + items.length}. `;
  }
  return { type: 'list', raw: source.slice(0, end), ordered: start !== undefined, start, items };
}

function parseLine(source: string, blocksAbove: Token[], lexer: Lexer): Block {
  const raw = source.slice(0, findLineEnd(source, 0));
  const text = removeMarkdownEscapes(raw.replace(/\n$/, ''));
  if (text.trim() && isEmptyLine(blocksAbove.at(-1))) {
    const blockAbove = blocksAbove.findLast((block) => !isEmptyLine(block));
    if (BLOCKS_THAT_ABSORB_TEXT_BELOW.includes(blockAbove?.type ?? '')) blocksAbove.pop();
  }
  const tokens =
    text.length <= LONGEST_MARKED_LINE ? lexer.inline(text) : [{ type: 'escape', raw: text, text }];
  return { type: 'paragraph', raw, text, tokens };
}

export function parseNextBlock(
  remainingSource: string,
  precedingBlocks: Token[],
  lexer: Lexer,
): Block {
  return (
    parseCodeBlock(remainingSource) ??
    parseHeading(remainingSource, precedingBlocks, lexer) ??
    parseQuotation(remainingSource, lexer) ??
    parseList(remainingSource, lexer) ??
    parseLine(remainingSource, precedingBlocks, lexer)
  );
}

/** Writes the blocks as markdown, one below the other. `serializeBlocks` converts a single block. */
export function convertBlocksToMarkdown(
  blocks: JSONContent[],
  serializeBlocks: (blocks: JSONContent[]) => string,
): string {
  const lines: string[] = [];
  let typeAbove: string | undefined;
  for (const block of blocks) {
    const markdown = serializeBlocks([block]);
    const isText = block.type === 'paragraph';
    const isBlank = isText && !markdown.trim();
    if (!isBlank) {
      // Without an empty line, the text would become part of the list or quote above.
      const needsEmptyLine = isText && BLOCKS_THAT_ABSORB_TEXT_BELOW.includes(typeAbove ?? '');
      if (needsEmptyLine) lines.push('');
      typeAbove = block.type;
    }
    lines.push(markdown);
  }
  return lines.join('\n');
}

const fencesIn = (code: string) => code.match(/^`{3,}/gm) ?? [];

/** Removes a closing fence that the user typed at the end of a code block, which already has one. */
export const removeRedundantCodeFence = (codeBlockText: string): string =>
  fencesIn(codeBlockText).length % 2 === 1
    ? codeBlockText.replace(/(?:^|\n)```$/, '')
    : codeBlockText;

/** Writes a code block with a fence that is longer than any fence within the code. */
export function createMarkdownCodeBlock(language: string | null | undefined, text = ''): string {
  const code = removeRedundantCodeFence(text);
  const longest = Math.max(2, ...fencesIn(code).map(({ length }) => length));
  const fence = '`'.repeat(longest + 1);
  return `${fence}${language ?? ''}\n${code}\n${fence}`;
}
