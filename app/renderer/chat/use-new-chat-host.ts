import { useQuery } from '@tanstack/react-query';
import type { Project } from '../services/cloud/projects/project';
import { isOnHostDesktop } from '../services/placement/can-use-project-here';
import { projectQuery } from '../services/placement/project-query';

const ASK_AGAIN_MS = 5000;

/** Whether the computer is away on which a new chat of the project would work, if that is its owner's. */
export function useNewChatHost(project: Project | null): { isAway: boolean } {
  const isAsked = isOnHostDesktop(project);
  const { data } = useQuery({
    ...projectQuery(project?.id ?? 'inactive'),
    enabled: isAsked,
    refetchInterval: ASK_AGAIN_MS,
  });
  return { isAway: isAsked && data?.is_host_away === true };
}
