import { safeDecodeURIComponent } from '../../services/links/smart-link';

/** Returns the ID by which links refer to a heading, such as "über-uns" for "Über uns!". */
export const createHeadingId = (text: string): string =>
  text
    .toLowerCase()
    .replace(/\s+/g, '-')
    .replace(/[^\p{L}\p{M}\p{N}_-]/gu, '');

/**
 * Scrolls to the heading or footnote that a link's fragment refers to, and returns whether the text contains it. The
 * fragment may be percent-encoded.
 */
export function scrollToHeading(container: Element | null, fragment: string): boolean {
  const id = safeDecodeURIComponent(fragment);
  const places = [...(container?.querySelectorAll('[id], h1, h2, h3, h4, h5, h6') ?? [])];
  // Headings in chats have no IDs, so their text is compared with the link's fragment.
  const target =
    places.find((element) => element.id === id) ??
    places.find((element) => !element.id && createHeadingId(element.textContent ?? '') === id);
  target?.scrollIntoView({ behavior: 'smooth' });
  return target !== undefined;
}
