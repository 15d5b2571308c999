import type { JSONContent } from '@tiptap/core';
import { LITERAL_MARK } from '../../../../base/common/sent-prompt-text';
import { insertAfterUrls } from '../../../../base/common/unspaced-scripts';
import { withLiteralMarks, withLiteralStart } from '../../conversation/sending/literal-lines';
import { referenceOf, writeReference } from './reference-of';

/**
 * What somebody typed reads as typed, also for an agent: `Map<T>`, `snake_case` and `C:\temp` stay as
 * they are.
 *
 * The library's writer escapes such characters, and its reader takes them for marks of the format. So
 * they go through both as characters that no text holds.
 */
const CHARACTERS = '\\`*~[_]&<>! :';
const FIRST_STAND_IN = 0xfdd0;
const STAND_INS = /[\ufdd0-\ufddc]/g;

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

/** An address would take in a word right behind it; one that has a name ends there. */
function endAddress(piece: JSONContent, next: JSONContent | undefined): JSONContent {
  if (piece.type !== 'promptSmartLink' || !next) return piece;
  const { href, label } = referenceOf(piece);
  const [letter] = (!isCode(next) && /^[\p{L}\p{N}]/u.exec(next.text ?? '')) || [];
  const isTakenIn = letter && !insertAfterUrls(href + letter, ' ').includes(' ');
  if (next.type !== piece.type && !isTakenIn) return piece;
  return { ...piece, attrs: { href, label: label ?? href } };
}

const protect = (text: string) => text.replace(/[\\`*~[_\]&<>!]/g, standIn);

/** The library's writer ends all marks before anything but text. */
const asText = (reference: JSONContent): JSONContent => ({
  type: 'text',
  text: protect(writeReference(reference)),
  marks: reference.marks?.filter(({ type }) => type !== 'code'),
});

/** Before a document is written. */
export function protectLiterals(node: JSONContent): JSONContent {
  if (node.attrs?.href !== undefined) return asText(node);
  if (node.type === 'codeBlock') return node;
  // The writer would put blanks at the ends of code beside it.
  if (isCode(node)) return { ...node, text: node.text?.replace(/^ | $/g, standIn) };
  const content = node.type === 'paragraph' ? protectLines(node.content ?? []) : node.content;
  return {
    ...node,
    ...(node.text && { text: protect(withLiteralMarks(node.text)) }),
    ...(content && {
      content: content.map((piece, at) => protectLiterals(endAddress(piece, content[at + 1]))),
    }),
  };
}

/** After it was written. */
export const revealLiterals = (markdown: string): string =>
  markdown.replace(STAND_INS, characterOf);

const HIDDEN = new RegExp(`${LITERAL_MARK}[\\\\\`*~[:]`, 'g');

/** Before a text is read. */
export const hideLiterals = (markdown: string): string =>
  markdown.replace(HIDDEN, (mark) => standIn(mark.slice(LITERAL_MARK.length)));

/** After it was read. */
export function revealDocument(node: JSONContent): JSONContent {
  const { text, attrs, content } = node;
  return {
    ...node,
    ...(text && { text: revealLiterals(text) }),
    // An address, for example.
    ...(attrs && {
      attrs: Object.fromEntries(
        Object.entries(attrs).map(([name, value]) => [
          name,
          typeof value === 'string' ? revealLiterals(value) : value,
        ]),
      ),
    }),
    ...(content && { content: content.map(revealDocument) }),
  };
}
