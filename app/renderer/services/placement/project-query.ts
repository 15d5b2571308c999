import { type QueryClient, queryOptions } from '@tanstack/react-query';
import { cloudApi } from '../cloud/cloud-api';
import type { Project } from '../cloud/projects/project';

const FRESH_MS = 5000;

export const projectQueryKey = (id: string) => ['project', id] as const;

/** How a project is read, whoever needs it. */
export const projectQuery = (id: string) =>
  queryOptions({
    queryKey: projectQueryKey(id),
    queryFn: () => cloudApi.getProject(id),
    staleTime: FRESH_MS,
    retry: false,
  });

/** Puts in a project that is newer than any read under way. */
export async function writeProjectQuery(client: QueryClient, project: Project): Promise<void> {
  const queryKey = projectQueryKey(project.id);
  await client.cancelQueries({ queryKey, exact: true });
  client.setQueryData(queryKey, project);
}

export function seedProjectQuery(client: QueryClient, project: Project): void {
  const queryKey = projectQueryKey(project.id);
  if (client.getQueryData(queryKey) === undefined) client.setQueryData(queryKey, project);
}
