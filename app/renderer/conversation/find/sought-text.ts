import { createSearchPattern } from '../../../../base/common/search-pattern';

/**
 * Creates the pattern for a query, both for the page and for the data of its rows. Returns null if the query is empty.
 */
export function soughtPattern(query: string): RegExp | null {
  const words = query.trim().replace(/\s+/g, ' ');
  return words ? createSearchPattern(words) : null;
}
