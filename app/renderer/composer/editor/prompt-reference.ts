import { mergeAttributes, Node } from '@tiptap/core';
import { ReactNodeViewRenderer } from '@tiptap/react';
import { removeAngleBracketsFromLinkTargets } from '../../../../base/common/sent-prompt-text';
import { classifySmartLink } from '../../services/links/smart-link';
import { createMarkdownLink, getLinkOrImage, isAutolinkedInMarkdown } from './link-references';
import { PromptLinkChip } from './prompt-link-chip';

/**
 * Whether the link's markdown stays the same when the editor reads and writes it. For example,
 * `[label](address "title")` changes, because the editor drops the title.
 */
const isWrittenUnchanged = (raw: string, written: string) =>
  removeAngleBracketsFromLinkTargets(raw) === removeAngleBracketsFromLinkTargets(written);

const referenceNode = (name: string, marker: string) =>
  Node.create({
    name,
    group: 'inline',
    inline: true,
    atom: true,
    addAttributes: () => ({
      href: {
        default: '',
        parseHTML: (element) => element.getAttribute(marker) ?? '',
        renderHTML: ({ href }) => ({ [marker]: href }),
      },
      label: {
        default: null,
        parseHTML: (element) => element.getAttribute('data-label'),
        renderHTML: ({ label }) => (label ? { 'data-label': label } : {}),
      },
    }),
    parseHTML: () => [{ tag: `span[${marker}]` }],
    renderText: ({ node }) => getLinkOrImage(node).href,
    addKeyboardShortcuts() {
      // Moves the caret past the link. Otherwise, the library would select the link, and the next typed character would
      // replace it.
      const moveCaretPast = (direction: -1 | 1) => () => {
        const { $from, empty, from } = this.editor.state.selection;
        const next = direction < 0 ? $from.nodeBefore : $from.nodeAfter;
        if (!empty || next?.type.name !== name) return false;
        return this.editor.commands.setTextSelection(from + direction);
      };
      return { ArrowLeft: moveCaretPast(-1), ArrowRight: moveCaretPast(1) };
    },
    addNodeView: () => ReactNodeViewRenderer(PromptLinkChip, { as: 'span' }),
  });

export const promptSmartLink = referenceNode('promptSmartLink', 'data-prompt-link').extend({
  renderHTML({ node, HTMLAttributes }) {
    const { href, label } = getLinkOrImage(node);
    const text = label ?? classifySmartLink(href)?.label ?? href;
    return ['span', mergeAttributes(HTMLAttributes), text];
  },
  markdownTokenName: 'link',
  parseMarkdown({ href = '', text = '', raw = '' }) {
    // Whether the URL is in the text by itself, without a label.
    const isBare = raw === href;
    // Only treat `[text](target)` as a link if the target looks like an address. Text such as `[key](value)` is
    // probably code.
    const isProbablyLink = /[./:]/.test(href) && classifySmartLink(href) !== null;
    if (
      !isProbablyLink ||
      !(isBare || isWrittenUnchanged(raw, createMarkdownLink({ href, label: text })))
    ) {
      return { type: 'text', text: raw };
    }
    const label = isBare || (text === href && !isAutolinkedInMarkdown(href)) ? null : text;
    return { type: this.name, attrs: { href, label } };
  },
});

export const promptImageReference = referenceNode(
  'promptImageReference',
  'data-prompt-image',
).extend({
  renderHTML({ node, HTMLAttributes }) {
    const { href, label } = getLinkOrImage(node);
    return ['span', mergeAttributes(HTMLAttributes), label ?? href];
  },
  markdownTokenName: 'image',
  parseMarkdown: ({ href = '', text = '', raw = '' }) =>
    isWrittenUnchanged(raw, `!${createMarkdownLink({ href, label: text })}`)
      ? { type: 'promptImageReference', attrs: { href, label: text || null } }
      : { type: 'text', text: raw },
});
