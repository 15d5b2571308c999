import { createSearchPattern } from '../../../../base/common/search-pattern';

/** Creates the pattern that finds a query, or returns null if the query is empty. */
export function createQueryPattern(query: string): RegExp | null {
  const words = query.trim().replace(/\s+/g, ' ');
  return words ? createSearchPattern(words) : null;
}
