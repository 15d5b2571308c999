import {
  type AnyExtension,
  Extension,
  type JSONContent,
  type MarkdownParseHelpers,
  type MarkdownRendererHelpers,
  type MarkdownToken,
  type RenderContext,
} from '@tiptap/core';
import { StarterKit } from '@tiptap/starter-kit';
import { endMarksAtEdge } from './mark-edges';
import { convertBlocksToMarkdown, createMarkdownCodeBlock } from './prompt-blocks';
import { promptImageReference, promptSmartLink } from './prompt-reference';
import { customizeMarkdownShortcuts } from './typing-rules';

const promptInlineCodeShortcut = Extension.create({
  name: 'promptInlineCodeShortcut',
  addKeyboardShortcuts: () => ({
    '`': ({ editor }) =>
      !editor.state.selection.empty &&
      !editor.isActive('codeBlock') &&
      editor.commands.toggleCode(),
  }),
});

/** Writes a list item as markdown. All lines after the first are indented by the width of the marker. */
function writeListItem(
  { content = [] }: JSONContent,
  { renderChildren }: MarkdownRendererHelpers,
  { parentType, index, meta }: RenderContext,
): string {
  const [first, second] = content;
  // The editor begins each list item with a paragraph. Leaves out an empty one before another block, such as a nested
  // list, so that the block follows the bullet or number directly.
  const skipsEmptyParagraph = !first?.content?.length && second && second.type !== 'paragraph';
  const lines = convertBlocksToMarkdown(
    skipsEmptyParagraph ? content.slice(1) : content,
    renderChildren,
  );
  const number = (meta?.parentAttrs?.start ?? 1) + index;
  const marker = parentType === 'orderedList' ? `${number}. ` : '- ';
  return marker + lines.replace(/\n(?=[^\n])/g, `\n${' '.repeat(marker.length)}`);
}

/**
 * Adapts how an extension reads and writes markdown, because the markdown of prompts differs from the library's
 * defaults in some details.
 */
function withPromptMarkdown(extension: AnyExtension): AnyExtension {
  switch (extension.name) {
    case 'doc':
      return extension.extend({
        renderMarkdown: ({ content = [] }, { renderChildren }) =>
          convertBlocksToMarkdown(content, renderChildren),
      });
    case 'paragraph':
      return extension.extend({
        parseMarkdown: ({ tokens = [] }: MarkdownToken, { parseInline }) => ({
          type: 'paragraph',
          content: parseInline(tokens),
        }),
        // Restores a space at the beginning of a line, which the library encodes as "&#32;".
        renderMarkdown: ({ content = [] }, { renderChildren }) =>
          renderChildren(content).replace(/^&#(\d+);/, (_, code) => String.fromCharCode(code)),
      });
    case 'heading':
      return extension.extend({
        renderMarkdown: ({ attrs, content = [] }, { renderChildren }) =>
          `${'#'.repeat(attrs?.level)} ${renderChildren(content)}`,
      });
    case 'hardBreak':
      return extension.extend({ renderMarkdown: () => '\n' });
    case 'bold':
    case 'italic':
    case 'strike':
      return extension.extend({
        // Replaces the library's parser, which doesn't apply bold, italic or strikethrough formatting to links.
        parseMarkdown({ tokens = [] }: MarkdownToken, { parseInline, applyMark }) {
          const mark = { type: extension.name };
          const marked = parseInline(tokens).map((piece) =>
            piece.type === 'text' ? piece : { ...piece, marks: [...(piece.marks ?? []), mark] },
          );
          return applyMark(extension.name, marked);
        },
      });
    case 'code':
      // Allows formatting such as bold in inline code. Disables `exitable`, because it inserts a space when the cursor
      // leaves the code.
      return extension.extend({ excludes: '', exitable: false });
    case 'codeBlock':
      return extension.extend({
        parseMarkdown: ({ lang, text }: MarkdownToken) => ({
          type: 'codeBlock',
          attrs: { language: lang || null },
          content: text ? [{ type: 'text', text }] : [],
        }),
        renderMarkdown: ({ attrs, content = [] }: JSONContent) =>
          createMarkdownCodeBlock(attrs?.language, content[0]?.text),
      });
    case 'blockquote':
      return extension.extend({
        renderMarkdown: ({ content = [] }, { renderChildren }) =>
          convertBlocksToMarkdown(content, renderChildren)
            .split('\n')
            .map((line) => (line ? `> ${line}` : '>'))
            .join('\n'),
      });
    case 'orderedList':
      return extension.extend({
        markdownTokenizer: null,
        parseMarkdown: (
          { ordered, start, items = [] }: MarkdownToken,
          { parseChildren }: MarkdownParseHelpers,
        ) =>
          ordered ? { type: 'orderedList', attrs: { start }, content: parseChildren(items) } : [],
      });
    case 'listItem':
      return extension.extend({
        parseMarkdown: (
          { tokens = [] }: MarkdownToken,
          { parseChildren }: MarkdownParseHelpers,
        ) => ({
          type: 'listItem',
          content: parseChildren(tokens),
        }),
        renderMarkdown: writeListItem,
      });
    default:
      return extension;
  }
}

/**
 * Places list markers and quotation bars on the side where the text begins, also if the text runs from right to left.
 */
const AUTO_DIRECTION = { HTMLAttributes: { dir: 'auto' } };

const promptStarterKit = StarterKit.extend({
  addExtensions() {
    return (this.parent?.() ?? []).map(customizeMarkdownShortcuts).map(withPromptMarkdown);
  },
}).configure({
  link: false,
  underline: false,
  horizontalRule: false,
  trailingNode: false,
  bulletList: AUTO_DIRECTION,
  orderedList: AUTO_DIRECTION,
  blockquote: AUTO_DIRECTION,
});

export const promptEditorExtensions: AnyExtension[] = [
  promptStarterKit,
  promptInlineCodeShortcut,
  endMarksAtEdge,
  promptSmartLink,
  promptImageReference,
];
