import { createSearchPattern } from '../../../../base/common/search-pattern';

/** The page and the source of a row are searched for the same words, and in the same way; null for none. */
export function soughtPattern(query: string): RegExp | null {
  const words = query.trim().replace(/\s+/g, ' ');
  return words ? createSearchPattern(words) : null;
}
