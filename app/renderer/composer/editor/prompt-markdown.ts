import type { AnyExtension, JSONContent } from '@tiptap/core';
import { MarkdownManager } from '@tiptap/markdown';
import markedCjkFriendly from 'marked-cjk-friendly';
import { removeAngleBracketsFromLinkTargets } from '../../../../base/common/sent-prompt-text';
import {
  MARKED_UNSPACED,
  separateUrlsFromFollowingCjkText,
  WORD_LETTER,
} from '../../../../base/common/unspaced-scripts';
import { removeMarkdownEscapes } from '../../conversation/sending/literal-marks';
import {
  hideEscapedCharactersFromParser,
  replacePlaceholdersInDocument,
  replacePlaceholdersWithOriginalCharacters,
  replaceSpecialCharactersWithPlaceholders,
} from './literal-characters';
import { parseNextBlock } from './prompt-blocks';

/** Converts a prompt between the editor's document and the markdown that is stored and sent. */
export interface PromptMarkdownConverter {
  read(markdown: string): JSONContent;
  write(document: JSONContent): string;
}

/**
 * Matches plain text that looks like markup: a backslash before punctuation, text in angle brackets, and stars as in
 * "*.ts".
 */
const LITERAL = /^(?:\\[!-/:-@[-`{-~]|<[^\s<>][^<>]*>|[*~]+(?=[.,:;/)\]}]))/;
/** Matches markdown characters that are plain text because they directly follow a word, as in `2**3**4`. */
const LITERAL_IN_WORD = new RegExp(`^(?!${MARKED_UNSPACED})(?:[*~]+|!?\\[)`, 'u');
const WORD_END = new RegExp(`(?:${WORD_LETTER}|[_/)\\]])$`, 'u');

const LINE: JSONContent = { type: 'paragraph' };

/** Removes differences that don't change the meaning, so that two markdown texts can be compared. */
const normalize = (markdown: string) =>
  removeAngleBracketsFromLinkTargets(removeMarkdownEscapes(markdown));

export const normalizeLineBreaks = (text: string): string => text.replace(/\r\n?/g, '\n');

export const createPlainTextDocument = (text: string): JSONContent => ({
  type: 'doc',
  content: removeMarkdownEscapes(normalizeLineBreaks(text))
    .split('\n')
    .map((line) => ({ type: 'paragraph', content: line ? [{ type: 'text', text: line }] : [] })),
});

export function createPromptMarkdownConverter(extensions: AnyExtension[]): PromptMarkdownConverter {
  const manager = new MarkdownManager({ extensions });
  manager.instance.use(markedCjkFriendly(), {
    extensions: [
      {
        name: 'promptBlock',
        level: 'block',
        tokenizer(source, before) {
          return parseNextBlock(source, before, this.lexer);
        },
      },
      {
        name: 'promptLiteral',
        level: 'inline',
        tokenizer(source, before) {
          const { type = '', raw: text = '' } = before.at(-1) ?? {};
          const isInWord = ['text', 'escape'].includes(type) && WORD_END.test(text);
          const [raw] = (isInWord && LITERAL_IN_WORD.exec(source)) || LITERAL.exec(source) || [];
          return raw === undefined ? undefined : { type: 'escape', raw, text: raw };
        },
      },
    ],
    tokenizer: {
      // Keeps "&lt;" as it was typed instead of decoding it to "<".
      inlineText(source) {
        const [raw] = this.rules.inline.text.exec(source) ?? [];
        if (raw === undefined) return undefined;
        return { type: 'text', raw, text: raw.replace(/&(?=#?\w+;)/g, '&amp;'), escaped: false };
      },
      // A quotation mark ends a URL, as in `{"url":"https://example.com"}`.
      url(source) {
        const [word = ''] = /^[^\s"'`]*/.exec(source) ?? [];
        const [address = ''] = separateUrlsFromFollowingCjkText(word, ' ').split(' ');
        return manager.instance.Tokenizer.prototype.url.call(this, address);
      },
      // These tokenizers only recognize `*` for bold and italic text, `~~` for strikethrough, and single backticks for
      // code. They return `undefined` to ignore a notation, and `false` to use the library's tokenizer.
      emStrong: (source) => (source.startsWith('_') ? undefined : false),
      del: (source) => (source.startsWith('~~') ? false : undefined),
      codespan(source) {
        const [raw, text] = /^`([^`]+)`(?!`)/.exec(source) ?? [];
        return raw && text ? { type: 'codespan', raw, text } : undefined;
      },
    },
  });
  const write = (document: JSONContent) =>
    replacePlaceholdersWithOriginalCharacters(
      manager.serialize(replaceSpecialCharactersWithPlaceholders(document)),
    );
  return {
    write,
    /**
     * Parses markdown. If converting the parsed document back to markdown would result in a different text, returns the
     * text as plain lines.
     */
    read(source) {
      const markdown = normalizeLineBreaks(source);
      const hidden = hideEscapedCharactersFromParser(markdown);
      const parsed = manager.parse(hidden);
      const document = hidden === markdown ? parsed : replacePlaceholdersInDocument(parsed);
      // Whether to add an empty line at the end. The user expects one there, but the parser counts a final line feed as
      // part of the last block.
      const endsWithLineBreak = markdown.endsWith('\n');
      if (endsWithLineBreak) document.content?.push(LINE);
      if (normalize(write(document)) !== normalize(markdown))
        return createPlainTextDocument(markdown);
      // Adds an empty line, so that the user can continue writing below the code block.
      if (document.content?.at(-1)?.type === 'codeBlock') document.content.push(LINE);
      return document;
    },
  };
}
