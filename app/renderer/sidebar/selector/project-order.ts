import { containsMatch, createSearchPattern } from '../../../../base/common/search-pattern';
import { parseServiceTimestamp } from '../../identity/short-age';
import type { Project } from '../../services/cloud/projects/project';

const createdAt = ({ created_at }: Project) => parseServiceTimestamp(created_at) ?? -1;

/** Those whose creation time nobody knows come last. */
export const compareProjectsNewestFirst = (a: Project, b: Project): number =>
  createdAt(b) - createdAt(a);

/** A list that is longer has a search field. */
const LONGEST_PLAIN_LIST = 8;

export const isSearchable = (projects: readonly Project[]): boolean =>
  projects.length > LONGEST_PLAIN_LIST;

export function matchingProjects<Named extends { name: string }>(
  projects: readonly Named[],
  query: string,
): readonly Named[] {
  const wanted = createSearchPattern(query.trim());
  return projects.filter(({ name }) => containsMatch(name, wanted));
}
