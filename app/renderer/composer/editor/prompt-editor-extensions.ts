import {
  type AnyExtension,
  Extension,
  InputRule,
  type JSONContent,
  type MarkdownParseHelpers,
  type MarkdownRendererHelpers,
  type MarkdownToken,
  type RenderContext,
} from '@tiptap/core';
import { StarterKit } from '@tiptap/starter-kit';
import { promptImageReference, promptSmartLink } from './prompt-reference';

const promptInlineCodeShortcut = Extension.create({
  name: 'promptInlineCodeShortcut',
  addKeyboardShortcuts: () => ({
    '`': ({ editor }) =>
      !editor.state.selection.empty &&
      !editor.isActive('codeBlock') &&
      editor.commands.toggleCode(),
  }),
});

/** "[ ]" at the beginning of an item: a prompt keeps it as text. */
const promptTaskMark = Extension.create({
  name: 'promptTaskMark',
  markdownTokenName: 'checkbox',
  parseMarkdown: ({ raw = '' }) => ({ type: 'text', text: raw }),
});

const FIRST_LINE = ['text', 'paragraph', 'heading'];

/** An item begins with a paragraph, also when that is empty. */
function readListItem(
  { tokens = [] }: MarkdownToken,
  { parseInline, parseChildren }: MarkdownParseHelpers,
): JSONContent {
  const marks = tokens.filter(({ type }) => type === 'checkbox');
  const [first, ...others] = tokens.filter(({ type }) => type !== 'checkbox');
  const hasWords = first !== undefined && FIRST_LINE.includes(first.type ?? '');
  const words = hasWords ? (first.tokens ?? [first]) : [];
  const blocks = first && !hasWords ? [first, ...others] : others;
  return {
    type: 'listItem',
    content: [
      { type: 'paragraph', content: parseInline([...marks, ...words]) },
      ...parseChildren(
        blocks.map((block) => (block.type === 'text' ? { ...block, type: 'paragraph' } : block)),
      ),
    ],
  };
}

/** All lines of an item stand under its first one; an empty first line would end it. */
function writeListItem(
  { content = [] }: JSONContent,
  { renderChildren }: MarkdownRendererHelpers,
  { parentType, index, meta }: RenderContext,
): string {
  const [first, ...others] = content;
  const blocks = first?.content?.length || others.length === 0 ? content : others;
  const lines = blocks
    .map((block, place) => {
      const gap = place === 0 ? '' : block.type === 'paragraph' ? '\n\n' : '\n';
      return gap + renderChildren([block]);
    })
    .join('');
  const number = (meta?.parentAttrs?.start ?? 1) + index;
  const marker = parentType === 'orderedList' ? `${number}. ` : '- ';
  return marker + lines.replace(/\n(?=[^\n])/g, `\n${' '.repeat(marker.length)}`);
}

/** Marks stand close to their words: in "2 * 3 * 4" there are none. */
const closeToWords = (rule: InputRule) =>
  new InputRule({
    ...rule,
    handler: (found) => (/^\s|\s$/.test(found.match.at(-1) ?? '') ? null : rule.handler(found)),
  });

/** How prompts are written where the library has other habits. */
function inPromptStyle(extension: AnyExtension): AnyExtension {
  switch (extension.name) {
    case 'paragraph':
      return extension.extend({
        parseMarkdown: ({ tokens = [] }: MarkdownToken, { parseInline }) => ({
          type: 'paragraph',
          content: parseInline(tokens),
        }),
        renderMarkdown: ({ content = [] }, { renderChildren }) => renderChildren(content),
      });
    case 'hardBreak':
      return extension.extend({ renderMarkdown: () => '\n' });
    case 'bold':
    case 'italic':
    case 'strike':
      return extension.extend({
        addInputRules() {
          return (this.parent?.() ?? []).map(closeToWords);
        },
      });
    case 'code':
      // Bold code is code too.
      return extension.extend({ excludes: '' });
    case 'codeBlock':
      // Its own reader drops code whose fence is indented.
      return extension.extend({
        parseMarkdown: ({ lang, text }: MarkdownToken) => ({
          type: 'codeBlock',
          attrs: { language: lang || null },
          content: text ? [{ type: 'text', text }] : [],
        }),
      });
    case 'orderedList':
      // Its own reader loses code in an item, and takes "i. e." for a list.
      return extension.extend({
        markdownTokenizer: null,
        parseMarkdown: (
          { ordered, start, items = [] }: MarkdownToken,
          helpers: MarkdownParseHelpers,
        ) =>
          ordered
            ? {
                type: 'orderedList',
                attrs: { start: start || 1 },
                content: helpers.parseChildren(items),
              }
            : [],
      });
    case 'listItem':
      return extension.extend({ parseMarkdown: readListItem, renderMarkdown: writeListItem });
    default:
      return extension;
  }
}

const promptStarterKit = StarterKit.extend({
  addExtensions() {
    return (this.parent?.() ?? []).map(inPromptStyle);
  },
}).configure({ link: false, underline: false, trailingNode: false });

export const promptEditorExtensions: AnyExtension[] = [
  promptStarterKit,
  promptTaskMark,
  promptInlineCodeShortcut,
  promptSmartLink,
  promptImageReference,
];
