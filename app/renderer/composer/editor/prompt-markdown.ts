import type { AnyExtension, JSONContent } from '@tiptap/core';
import { MarkdownManager } from '@tiptap/markdown';
import markedCjkFriendly from 'marked-cjk-friendly';
import { removeAngleBracketsFromLinkTargets } from '../../../../base/common/sent-prompt-text';
import {
  insertAfterUrls,
  MARKED_UNSPACED,
  WORD_LETTER,
} from '../../../../base/common/unspaced-scripts';
import { withoutLiteralStarts } from '../../conversation/sending/literal-lines';
import {
  hideLiterals,
  protectLiterals,
  revealDocument,
  revealLiterals,
} from './literal-characters';
import { readBlock } from './prompt-blocks';

/** A prompt as its editor holds it, and as it is kept and sent. */
export interface PromptMarkdown {
  read(markdown: string): JSONContent;
  write(document: JSONContent): string;
}

/** A backslash with its sign, what stands in angle brackets, and stars such as those of "*.ts". */
const LITERAL = /^(?:\\[!-/:-@[-`{-~]|<[^\s<>][^<>]*>|[*~]+(?=[.,:;/)\]}]))/;
/** Within code and paths there are no marks: `2**3**4`, `src/**`, `on[type](event)`. */
const LITERAL_IN_WORD = new RegExp(`^(?!${MARKED_UNSPACED})(?:[*~]+|!?\\[)`, 'u');
const WORD_END = new RegExp(`(?:${WORD_LETTER}|[_/)\\]])$`, 'u');

const LINE: JSONContent = { type: 'paragraph' };

/** What differs only in these says the same. */
const comparable = (markdown: string) =>
  removeAngleBracketsFromLinkTargets(withoutLiteralStarts(markdown));

export const withLineFeeds = (text: string): string => text.replace(/\r\n?/g, '\n');

export const linesOf = (text: string): JSONContent => ({
  type: 'doc',
  content: withoutLiteralStarts(withLineFeeds(text))
    .split('\n')
    .map((line) => ({ type: 'paragraph', content: line ? [{ type: 'text', text: line }] : [] })),
});

export function createPromptMarkdown(extensions: AnyExtension[]): PromptMarkdown {
  const manager = new MarkdownManager({ extensions });
  manager.instance.use(markedCjkFriendly(), {
    extensions: [
      {
        name: 'promptBlock',
        level: 'block',
        tokenizer(source, before) {
          return readBlock(source, before, this.lexer);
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
      // "&lt;" is what somebody typed, and no other character.
      inlineText(source) {
        const [raw] = this.rules.inline.text.exec(source) ?? [];
        if (raw === undefined) return undefined;
        return { type: 'text', raw, text: raw.replace(/&(?=#?\w+;)/g, '&amp;'), escaped: false };
      },
      // A quotation mark ends an address, as in JSON.
      url(source) {
        const [word = ''] = /^[^\s"'`]*/.exec(source) ?? [];
        const [address = ''] = insertAfterUrls(word, ' ').split(' ');
        return manager.instance.Tokenizer.prototype.url.call(this, address);
      },
      // These are written in one way only.
      emStrong: (source) => (source.startsWith('_') ? undefined : false),
      del: (source) => (source.startsWith('~~') ? false : undefined),
      codespan(source) {
        const [raw, text] = /^`([^`]+)`(?!`)/.exec(source) ?? [];
        return raw && text ? { type: 'codespan', raw, text } : undefined;
      },
    },
  });
  const write = (document: JSONContent) =>
    revealLiterals(manager.serialize(protectLiterals(document)));
  return {
    write,
    /** What would be written otherwise stays as lines of text. */
    read(source) {
      const markdown = withLineFeeds(source);
      const hidden = hideLiterals(markdown);
      const parsed = manager.parse(hidden);
      const document = hidden === markdown ? parsed : revealDocument(parsed);
      // Each block was read with the end of its last line.
      const isLineBegun = markdown.endsWith('\n');
      if (isLineBegun) document.content?.push(LINE);
      if (comparable(write(document)) !== comparable(markdown)) return linesOf(markdown);
      // Whoever goes on behind the text is behind the fence.
      if (document.content?.at(-1)?.type === 'codeBlock') document.content.push(LINE);
      return document;
    },
  };
}
