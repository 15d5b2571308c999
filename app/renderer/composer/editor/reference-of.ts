import type { JSONContent } from '@tiptap/core';

/** What a link or a picture in a prompt leads to. */
export interface Reference {
  href: string;
  label: string | null;
}

export const referenceOf = ({ attrs }: Pick<JSONContent, 'attrs'>): Reference => ({
  href: attrs?.href ?? '',
  label: attrs?.label ?? null,
});
