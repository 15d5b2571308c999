import { mergeAttributes, Node } from '@tiptap/core';
import { ReactNodeViewRenderer } from '@tiptap/react';
import { removeAngleBracketsFromLinkTargets } from '../../../../base/common/sent-prompt-text';
import { classifySmartLink } from '../../services/links/smart-link';
import { PromptLinkChip } from './prompt-link-chip';
import { isBareAddress, labelled, referenceOf } from './reference-of';

/** Links and pictures stand in a prompt as one piece. */

/** With a title, for example, it would be written otherwise. */
const isWhole = (raw: string, written: string) =>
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
    renderText: ({ node }) => referenceOf(node).href,
    addKeyboardShortcuts() {
      // The library would select it, and the next letter take its place.
      const passBy = (direction: -1 | 1) => () => {
        const { $from, empty, from } = this.editor.state.selection;
        const next = direction < 0 ? $from.nodeBefore : $from.nodeAfter;
        if (!empty || next?.type.name !== name) return false;
        return this.editor.commands.setTextSelection(from + direction);
      };
      return { ArrowLeft: passBy(-1), ArrowRight: passBy(1) };
    },
    addNodeView: () => ReactNodeViewRenderer(PromptLinkChip, { as: 'span' }),
  });

export const promptSmartLink = referenceNode('promptSmartLink', 'data-prompt-link').extend({
  renderHTML({ node, HTMLAttributes }) {
    const { href, label } = referenceOf(node);
    const text = label ?? classifySmartLink(href)?.label ?? href;
    return ['span', mergeAttributes(HTMLAttributes), text];
  },
  markdownTokenName: 'link',
  parseMarkdown({ href = '', text = '', raw = '' }) {
    // An address that stands there as it is.
    const isBare = raw === href;
    // `[key](value)` is code.
    const isKnown = /[./:]/.test(href) && classifySmartLink(href) !== null;
    if (!isKnown || !(isBare || isWhole(raw, labelled({ href, label: text })))) {
      return { type: 'text', text: raw };
    }
    const label = isBare || (text === href && !isBareAddress(href)) ? null : text;
    return { type: this.name, attrs: { href, label } };
  },
});

export const promptImageReference = referenceNode(
  'promptImageReference',
  'data-prompt-image',
).extend({
  renderHTML({ node, HTMLAttributes }) {
    const { href, label } = referenceOf(node);
    return ['span', mergeAttributes(HTMLAttributes), label ?? href];
  },
  markdownTokenName: 'image',
  parseMarkdown: ({ href = '', text = '', raw = '' }) =>
    isWhole(raw, `!${labelled({ href, label: text })}`)
      ? { type: 'promptImageReference', attrs: { href, label: text || null } }
      : { type: 'text', text: raw },
});
