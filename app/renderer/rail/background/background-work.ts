import { createContext, useContext, useSyncExternalStore } from 'react';
import type { ProviderAvailability } from '../../services/cloud/credentials/model-selection';
import type { BackgroundTasksOwner } from './background-tasks-owner';
import type { DelegatedAgentRuns } from './use-delegated-agent-runs';

/** What works for the chat on screen besides its agent. */
export interface BackgroundWork {
  tasks: BackgroundTasksOwner;
  delegated: DelegatedAgentRuns;
  modelCatalog: ProviderAvailability;
  /** The chat on screen, which stays at hand whatever else is read. */
  conversationId: string | null;
  /** It works on another computer, which alone knows the commands that run there. */
  isElsewhere: boolean;
}

const WorkContext = createContext<BackgroundWork | null>(null);
export const BackgroundWorkProvider = WorkContext.Provider;

export function useBackgroundWork(): BackgroundWork {
  const work = useContext(WorkContext);
  if (!work) throw new Error('useBackgroundWork must be used within the side panel');
  return work;
}

export const useRunningTaskCount = ({ tasks }: Pick<BackgroundWork, 'tasks'>): number =>
  useSyncExternalStore(tasks.subscribe, tasks.getRunningCount);
