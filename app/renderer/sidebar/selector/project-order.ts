import { containsMatch, createSearchPattern } from '../../../../base/common/search-pattern';
import { parseServiceTimestamp } from '../../identity/format-age';
import type { Project } from '../../services/cloud/projects/project';

const createdAt = ({ created_at }: Project) => parseServiceTimestamp(created_at) ?? -1;

/** Sorts projects by their creation time. Those without a known time come last. */
export const compareProjectsNewestFirst = (a: Project, b: Project): number =>
  createdAt(b) - createdAt(a);

/** The maximum number of projects that are listed without a search field. */
const MAX_WITHOUT_SEARCH = 8;

export const needsSearchField = (projects: readonly Project[]): boolean =>
  projects.length > MAX_WITHOUT_SEARCH;

export function filterProjects<Named extends { name: string }>(
  projects: readonly Named[],
  query: string,
): readonly Named[] {
  const pattern = createSearchPattern(query.trim());
  return projects.filter(({ name }) => containsMatch(name, pattern));
}
