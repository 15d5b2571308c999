import type { AnyExtension, JSONContent } from '@tiptap/core';
import { MarkdownManager } from '@tiptap/markdown';
import { withoutLiteralStarts } from '../../conversation/sending/literal-lines';
import { protectLiterals, revealLiterals } from './literal-characters';

/** A prompt as its editor holds it, and as it is kept and sent. */
export interface PromptMarkdown {
  read(markdown: string): JSONContent;
  write(document: JSONContent): string;
}

/** Lines up to a blank one, or to one that begins something else. Tags and tables are only text. */
const PARAGRAPH =
  /^[^\n]+(?:\n(?! *(?:\n|$)| {0,3}(?:#{1,6}(?:\s|$)|>|`{3}|~{3}|[*+-] +\S|1[.)] +\S|([-*_])(?: *\1){2,} *(?:\n|$)))[^\n]+)*(?:\n(?! *(?:\n|$)))?/;

export function createPromptMarkdown(extensions: AnyExtension[]): PromptMarkdown {
  const manager = new MarkdownManager({ extensions, markedOptions: { gfm: true, breaks: true } });
  const asText = () => undefined;
  manager.instance.use({
    tokenizer: {
      html: asText,
      tag: asText,
      table: asText,
      def: asText,
      // "&lt;" is what somebody typed, and no other character.
      inlineText(source) {
        const [raw] = this.rules.inline.text.exec(source) ?? [];
        if (raw === undefined) return undefined;
        return { type: 'text', raw, text: raw.replace(/&(?=#?\w+;)/g, '&amp;'), escaped: false };
      },
      paragraph(source) {
        const [raw] = PARAGRAPH.exec(source) ?? [];
        if (raw === undefined) return undefined;
        const text = withoutLiteralStarts(raw.replace(/\n$/, ''));
        return { type: 'paragraph', raw, text, tokens: this.lexer.inline(text) };
      },
      text(source) {
        const [raw] = /^[^\n]+/.exec(source) ?? [];
        if (raw === undefined) return undefined;
        const text = withoutLiteralStarts(raw);
        return { type: 'text', raw, text, tokens: this.lexer.inline(text) };
      },
    },
  });
  return {
    read: (markdown) => manager.parse(markdown),
    write: (document) => revealLiterals(manager.serialize(protectLiterals(document))),
  };
}
