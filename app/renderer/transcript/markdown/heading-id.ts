import { safeDecodeURIComponent } from '../../services/links/smart-link';

/** "Über uns!" can be linked to as "#über-uns". */
export const headingId = (text: string): string =>
  text
    .toLowerCase()
    .replace(/\s+/g, '-')
    .replace(/[^\p{L}\p{M}\p{N}_-]/gu, '');

/** Finds the heading that a link means, whose letters may be written as bytes. */
export const headingSelector = (fragment: string): string =>
  `[id="${CSS.escape(safeDecodeURIComponent(fragment))}"]`;
