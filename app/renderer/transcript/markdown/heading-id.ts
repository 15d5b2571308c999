import { safeDecodeURIComponent } from '../../services/links/smart-link';

/** "Über uns!" can be linked to as "#über-uns". */
export const headingId = (text: string): string =>
  text
    .toLowerCase()
    .replace(/\s+/g, '-')
    .replace(/[^\p{L}\p{M}\p{N}_-]/gu, '');

/**
 * Brings the heading or footnote into sight that a link means, whose letters may be written as bytes.
 * Answers whether the text has it.
 */
export function scrollToHeading(text: Element | null, fragment: string): boolean {
  const id = safeDecodeURIComponent(fragment);
  const places = [...(text?.querySelectorAll('[id], h1, h2, h3, h4, h5, h6') ?? [])];
  // Only documents name their headings: one page shows many answers.
  const place =
    places.find((one) => one.id === id) ??
    places.find((one) => !one.id && headingId(one.textContent ?? '') === id);
  place?.scrollIntoView({ behavior: 'smooth' });
  return place !== undefined;
}
