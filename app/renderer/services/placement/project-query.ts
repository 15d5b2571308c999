import type { QueryClient } from '@tanstack/react-query';
import type { Project } from '../cloud/projects/project';

export const projectQueryKey = (id: string) => ['project', id] as const;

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
