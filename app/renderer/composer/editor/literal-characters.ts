import type { JSONContent } from '@tiptap/core';
import { withLiteralStart } from '../../conversation/sending/literal-lines';

/**
 * What somebody typed reads as typed, also for an agent: `Map<T>`, `snake_case` and `C:\temp` stay as
 * they are. A backslash comes only before a character that would otherwise change the text when it is
 * read again.
 *
 * The library's writer escapes all of them. So they go through it as characters that no text holds,
 * and what is one of them in its result was typed, while all others are marks of the format.
 */
const CHARACTERS = '\\`*_~&<>[]';
const FIRST_STAND_IN = 0xfdd0;
const STAND_INS = /[\ufdd0-\ufdd9]/g;

const standIn = (character: string) =>
  String.fromCharCode(FIRST_STAND_IN + CHARACTERS.indexOf(character));
const characterOf = (stand: string) => CHARACTERS.charAt(stand.charCodeAt(0) - FIRST_STAND_IN);

const isCode = ({ marks }: JSONContent) => marks?.some(({ type }) => type === 'code') ?? false;

function protectLines(pieces: JSONContent[]): JSONContent[] {
  return pieces.map((piece, at) => {
    const before = pieces[at - 1];
    const beginsLine = !before || before.type === 'hardBreak';
    return beginsLine && piece.text && !isCode(piece)
      ? { ...piece, text: withLiteralStart(piece.text) }
      : piece;
  });
}

export function protectLiterals(node: JSONContent): JSONContent {
  if (node.type === 'codeBlock' || isCode(node)) return node;
  const content = node.type === 'paragraph' ? protectLines(node.content ?? []) : node.content;
  return {
    ...node,
    ...(node.text && { text: node.text.replace(/[\\`*_~&<>[\]]/g, standIn) }),
    ...(content && { content: content.map(protectLiterals) }),
  };
}

const isSpace = (character: string | undefined) => !character || /\s/.test(character);
const isWordCharacter = (character: string | undefined) =>
  character !== undefined && /[\p{L}\p{N}]/u.test(character);

/** Whether one of "`*_~" at a place would begin or end something. */
function isDelimiter(text: string, at: number, lastMark: number): boolean {
  const character = text.charAt(at);
  let start = at;
  while (text[start - 1] === character) start--;
  let end = at + 1;
  while (text[end] === character) end++;
  // Within code a backslash is one: only what would begin it can be helped.
  if (character === '`') return text.includes(character, end);
  const isInWord = character === '_' && isWordCharacter(text[start - 1]);
  const canEnd = !isSpace(text[start - 1]) && !(isInWord && isWordCharacter(text[end]));
  if (canEnd && start > 0 && text.lastIndexOf(character, start - 1) >= 0) return true;
  return at < lastMark && !isSpace(text[end]) && !isInWord;
}

function isInAddress(text: string, at: number): boolean {
  const [word = ''] = /\S*$/.exec(text.slice(Math.max(0, at - 500), at)) ?? [];
  return /(?:https?:\/\/|www\.)/i.test(word);
}

function revealParagraph(written: string): string {
  if (written.search(STAND_INS) < 0) return written;
  const text = written.replace(STAND_INS, characterOf);
  return written.replace(STAND_INS, (stand, at: number) => {
    const character = characterOf(stand);
    switch (character) {
      case '\\':
        return /^(?:[!-/:-@[-`{-~]|\n|$)/.test(text.slice(at + 1, at + 2)) ? '\\\\' : character;
      case '`':
      case '*':
      case '_':
      case '~':
        return isDelimiter(text, at, written.lastIndexOf(character)) && !isInAddress(text, at)
          ? `\\${character}`
          : character;
      default:
        return character;
    }
  });
}

export const revealLiterals = (markdown: string): string =>
  markdown.split('\n\n').map(revealParagraph).join('\n\n');
