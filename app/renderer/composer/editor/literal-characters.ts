import type { JSONContent } from '@tiptap/core';
import { LITERAL_MARK } from '../../../../base/common/sent-prompt-text';
import { separateUrlsFromFollowingCjkText } from '../../../../base/common/unspaced-scripts';
import {
  escapeInlineMarkdown,
  escapeMarkdownLineStart,
} from '../../conversation/sending/literal-marks';
import { convertLinkOrImageToMarkdown, getLinkOrImage } from './link-references';

/**
 * The characters that must stay plain text if the user typed them as plain text, as in `Map<T>`, `snake_case` and
 * `C:\temp`. The markdown library would escape them when writing, and read them as markup when parsing. To prevent
 * both, they are temporarily replaced by Unicode noncharacters.
 */
const CHARACTERS = '\\`*~[_]&<>! :';
const FIRST_STAND_IN = 0xfdd0;
const STAND_INS = /[\ufdd0-\ufddc]/g;

const replaceCharacter = (character: string) =>
  String.fromCharCode(FIRST_STAND_IN + CHARACTERS.indexOf(character));
const restoreCharacter = (standIn: string) =>
  CHARACTERS.charAt(standIn.charCodeAt(0) - FIRST_STAND_IN);

const isCode = ({ marks }: JSONContent) => marks?.some(({ type }) => type === 'code') ?? false;

function escapeLineStarts(pieces: JSONContent[]): JSONContent[] {
  return pieces.map((piece, index) => {
    const before = pieces[index - 1];
    const beginsLine = !before || before.type === 'hardBreak';
    return beginsLine && piece.text && !isCode(piece)
      ? { ...piece, text: escapeMarkdownLineStart(piece.text) }
      : piece;
  });
}

/** Adds a label to a bare URL if the text right after it would otherwise be parsed as part of the URL. */
function separateUrlFromNextText(piece: JSONContent, next: JSONContent | undefined): JSONContent {
  if (piece.type !== 'promptSmartLink' || !next) return piece;
  const { href, label } = getLinkOrImage(piece);
  const nextLetter = isCode(next) ? undefined : /^[\p{L}\p{N}]/u.exec(next.text ?? '')?.[0];
  const extendsAddress =
    nextLetter && !separateUrlsFromFollowingCjkText(href + nextLetter, ' ').includes(' ');
  if (next.type !== piece.type && !extendsAddress) return piece;
  return { ...piece, attrs: { href, label: label ?? href } };
}

const replaceMarkupCharacters = (text: string) =>
  text.replace(/[\\`*~[_\]&<>!]/g, replaceCharacter);

/**
 * Converts a link or image to plain markdown text. Otherwise, the library would end surrounding formatting, such as
 * bold, before the link and start it again after it.
 */
const referenceToText = (reference: JSONContent): JSONContent => ({
  type: 'text',
  text: replaceMarkupCharacters(convertLinkOrImageToMarkdown(reference)),
  marks: reference.marks?.filter(({ type }) => type !== 'code'),
});

/** Replaces characters such as `_` in plain text with placeholders, because the markdown library would escape them. */
export function replaceSpecialCharactersWithPlaceholders(documentNode: JSONContent): JSONContent {
  if (documentNode.attrs?.href !== undefined) return referenceToText(documentNode);
  // The text of a code block is written to markdown without escaping.
  if (documentNode.type === 'codeBlock') return documentNode;
  // Replaces a space at the beginning or end of inline code with a placeholder, because the library would add a second
  // space there.
  if (isCode(documentNode))
    return { ...documentNode, text: documentNode.text?.replace(/^ | $/g, replaceCharacter) };

  const escaped = { ...documentNode };
  if (documentNode.text)
    escaped.text = replaceMarkupCharacters(escapeInlineMarkdown(documentNode.text));
  const pieces =
    documentNode.type === 'paragraph'
      ? escapeLineStarts(documentNode.content ?? [])
      : documentNode.content;
  if (pieces) {
    escaped.content = pieces.map((piece, index) =>
      replaceSpecialCharactersWithPlaceholders(separateUrlFromNextText(piece, pieces[index + 1])),
    );
  }
  return escaped;
}

/** Replaces the placeholders with the original characters. */
export const replacePlaceholdersWithOriginalCharacters = (markdown: string): string =>
  markdown.replace(STAND_INS, restoreCharacter);

const HIDDEN = new RegExp(`${LITERAL_MARK}[\\\\\`*~[:]`, 'g');

/** Replaces characters that follow a `LITERAL_MARK`, so that the markdown parser treats them as plain text. */
export const hideEscapedCharactersFromParser = (markdown: string): string =>
  markdown.replace(HIDDEN, (mark) => replaceCharacter(mark.slice(LITERAL_MARK.length)));

/** Restores the characters in a document that were replaced before it was parsed. */
export function replacePlaceholdersInDocument(documentNode: JSONContent): JSONContent {
  const unescaped = { ...documentNode };
  if (documentNode.text)
    unescaped.text = replacePlaceholdersWithOriginalCharacters(documentNode.text);
  if (documentNode.content)
    unescaped.content = documentNode.content.map(replacePlaceholdersInDocument);
  // Attributes, such as the URL of a link, can contain placeholders too.
  if (documentNode.attrs) {
    const attributes = Object.entries(documentNode.attrs).map(([name, value]) => [
      name,
      typeof value === 'string' ? replacePlaceholdersWithOriginalCharacters(value) : value,
    ]);
    unescaped.attrs = Object.fromEntries(attributes);
  }
  return unescaped;
}
