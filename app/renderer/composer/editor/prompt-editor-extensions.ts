import { type AnyExtension, Extension, type MarkdownToken } from '@tiptap/core';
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
const taskMarkText = ({ raw = '' }: MarkdownToken): MarkdownToken => ({
  type: 'text',
  raw,
  text: raw,
});
const promptTaskMark = Extension.create({
  name: 'promptTaskMark',
  markdownTokenName: 'checkbox',
  parseMarkdown: ({ raw = '' }) => ({ type: 'text', text: raw }),
});

function withTaskMark(item: MarkdownToken): MarkdownToken {
  const [mark, text, ...others] = item.tokens ?? [];
  if (mark?.type !== 'checkbox') return item;
  const words = text?.type === 'text' ? (text.tokens ?? [text]) : [];
  const first = { ...text, type: 'text', tokens: [taskMarkText(mark), ...words] };
  return { ...item, tokens: [first, ...(words.length > 0 || !text ? [] : [text]), ...others] };
}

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
    case 'listItem':
      return extension.extend({
        parseMarkdown(item: MarkdownToken, helpers) {
          return this.parent?.(withTaskMark(item), helpers) ?? [];
        },
      });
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
