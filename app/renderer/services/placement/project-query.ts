import { type QueryClient, queryOptions } from '@tanstack/react-query';
import { cloudApi } from '../cloud/cloud-api';
import type { Project } from '../cloud/projects/project';

const FRESH_MS = 5000;

export const projectQueryKey = (id: string) => ['project', id] as const;

/** Returns the query that loads a project. All components use it, so that they share the result. */
export const getProjectQuery = (id: string) =>
  queryOptions({
    queryKey: projectQueryKey(id),
    queryFn: () => cloudApi.getProject(id),
    staleTime: FRESH_MS,
    retry: false,
  });

/** Stores a project in the cache. Cancels requests that are still running, because their results would be older. */
export async function writeProjectQuery(client: QueryClient, project: Project): Promise<void> {
  const queryKey = projectQueryKey(project.id);
  await client.cancelQueries({ queryKey, exact: true });
  client.setQueryData(queryKey, project);
}

export function seedProjectQuery(client: QueryClient, project: Project): void {
  const queryKey = projectQueryKey(project.id);
  if (client.getQueryData(queryKey) === undefined) client.setQueryData(queryKey, project);
}
