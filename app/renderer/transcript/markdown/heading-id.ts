import { safeDecodeURIComponent } from '../../services/links/smart-link';

/** "Über uns!" can be linked to as "#über-uns". */
export const headingId = (text: string): string =>
  text
    .toLowerCase()
    .replace(/\s+/g, '-')
    .replace(/[^\p{L}\p{M}\p{N}_-]/gu, '');

/** Brings the heading into sight that a link means, whose letters may be written as bytes. */
export function scrollToHeading(text: Element | null, fragment: string): void {
  const id = safeDecodeURIComponent(fragment);
  const headings = [...(text?.querySelectorAll('[id]') ?? [])];
  headings.find((heading) => heading.id === id)?.scrollIntoView({ behavior: 'smooth' });
}
