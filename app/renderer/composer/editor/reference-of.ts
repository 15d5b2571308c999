import type { JSONContent } from '@tiptap/core';
import { markdownToPlainText } from '../../../../base/common/markdown-to-plain-text';

/** What a link or a picture in a prompt leads to. */
export interface Reference {
  href: string;
  label: string | null;
}

export const referenceOf = ({ attrs }: Pick<JSONContent, 'attrs'>): Reference => ({
  href: attrs?.href ?? '',
  label: attrs?.label ?? null,
});

/** As it is shown, also where the label has marks of its own. */
export function nameOf(node: Pick<JSONContent, 'attrs'>): string {
  const { href, label } = referenceOf(node);
  return label === null ? href : markdownToPlainText(label);
}

const escapedLabel = (label: string) => label.replace(/[\\[\]]/g, '\\$&');
export const labelled = ({ href, label }: Reference): string =>
  `[${escapedLabel(label ?? '')}](<${href.replaceAll('>', '%3E')}>)`;

/** Without a scheme, or with white space, an address in angle brackets is none. */
export const isBareAddress = (href: string): boolean => /^[a-z][a-z\d+.-]+:[^\s<>]+$/i.test(href);

/** As it stands in the text of a prompt. */
export function writeReference(node: JSONContent): string {
  const { href, label } = referenceOf(node);
  if (node.type === 'promptImageReference') return `!${labelled({ href, label })}`;
  return !label && isBareAddress(href) ? href : labelled({ href, label: label ?? href });
}
