import { createContext, useContext, useSyncExternalStore } from 'react';
import type { ProviderAvailability } from '../../services/cloud/credentials/model-selection';
import type { BackgroundTasksOwner } from './background-tasks-owner';
import type { DelegatedAgentRuns } from './use-delegated-agent-runs';

/** The background tasks and subagents of the chat on screen. */
export interface BackgroundWork {
  tasks: BackgroundTasksOwner;
  delegated: DelegatedAgentRuns;
  modelCatalog: ProviderAvailability;
  /** The ID of the chat on screen. */
  conversationId: string | null;
  /** Whether the chat works on another computer. In this case, its background tasks can't be shown here. */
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
