import { createContext, useContext, useSyncExternalStore } from 'react';
import type { ProviderAvailability } from '../../services/cloud/credentials/model-selection';
import type { BackgroundTasksOwner } from './background-tasks-owner';
import type { DelegatedAgentRuns } from './use-delegated-agent-runs';

/** The background tasks and subagents of the chat on screen. */
export interface BackgroundTasksAndAgents {
  tasks: BackgroundTasksOwner;
  delegated: DelegatedAgentRuns;
  modelCatalog: ProviderAvailability;
  /** The ID of the chat on screen. */
  conversationId: string | null;
  /** Whether the chat works on another computer. In this case, its background tasks can't be shown here. */
  isElsewhere: boolean;
}

const WorkContext = createContext<BackgroundTasksAndAgents | null>(null);
export const BackgroundWorkProvider = WorkContext.Provider;

export function useBackgroundTasksAndAgents(): BackgroundTasksAndAgents {
  const work = useContext(WorkContext);
  if (!work) throw new Error('useBackgroundTasksAndAgents must be used within the side panel');
  return work;
}

export const useRunningTaskCount = ({ tasks }: Pick<BackgroundTasksAndAgents, 'tasks'>): number =>
  useSyncExternalStore(tasks.subscribe, tasks.getRunningCount);
