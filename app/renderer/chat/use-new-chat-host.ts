import { useQuery } from '@tanstack/react-query';
import type { Project } from '../services/cloud/projects/project';
import { runsNewChatsOnHostComputer } from '../services/placement/can-use-project-here';
import { getProjectQuery } from '../services/placement/project-query';

const REFRESH_INTERVAL_MS = 5000;

/** Returns whether a new chat would run on the project owner's computer while that computer is offline. */
export function useHostStatusForNewChats(project: Project | null): { isHostOffline: boolean } {
  const isAsked = runsNewChatsOnHostComputer(project);
  const { data } = useQuery({
    ...getProjectQuery(project?.id ?? 'inactive'),
    enabled: isAsked,
    refetchInterval: REFRESH_INTERVAL_MS,
  });
  return { isHostOffline: isAsked && data?.is_host_away === true };
}
