import type { JSONContent } from '@tiptap/core';
import { markdownToPlainText } from '../../../../base/common/markdown-to-plain-text';

/** The target and label of a link or image in a prompt. */
export interface LinkOrImage {
  href: string;
  label: string | null;
}

export const getLinkOrImage = ({ attrs }: Pick<JSONContent, 'attrs'>): LinkOrImage => ({
  href: attrs?.href ?? '',
  label: attrs?.label ?? null,
});

/** Returns the visible name of a link or image: its label without formatting, or its URL. */
export function getLinkOrImageName(node: Pick<JSONContent, 'attrs'>): string {
  const { href, label } = getLinkOrImage(node);
  return label === null ? href : markdownToPlainText(label);
}

const escapedLabel = (label: string) => label.replace(/[\\[\]]/g, '\\$&');
export const createMarkdownLink = ({ href, label }: LinkOrImage): string =>
  `[${escapedLabel(label ?? '')}](<${href.replaceAll('>', '%3E')}>)`;

/**
 * Whether a URL is recognized as a link without brackets around it. Such a URL has a scheme and contains no whitespace.
 */
export const isAutolinkedInMarkdown = (url: string): boolean =>
  /^[a-z][a-z\d+.-]+:[^\s<>]+$/i.test(url);

/** Returns the markdown of a link or image. */
export function convertLinkOrImageToMarkdown(node: JSONContent): string {
  const { href, label } = getLinkOrImage(node);
  if (node.type === 'promptImageReference') return `!${createMarkdownLink({ href, label })}`;
  return !label && isAutolinkedInMarkdown(href)
    ? href
    : createMarkdownLink({ href, label: label ?? href });
}
