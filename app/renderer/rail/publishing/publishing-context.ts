import { createContext, useContext } from 'react';
import type { DeploymentStore } from './deployment-store';
import type { PublishFlow } from './publish-flow';
import type { PublishTab } from './publish-panel-tabs';
import type { PublishHelp } from './remedies/use-publish-failure-remedy';
import type { AllowanceState } from './use-publish-allowance';

/** Publishing of the project on screen, for the panel and for the chat's bar. */
export interface Publishing {
  deployments: DeploymentStore;
  flow: PublishFlow;
  allowance: AllowanceState;
  /** There is something that could be published, though perhaps not now. */
  isOffered: boolean;
  /** It is not known yet whether there is. */
  mayBeOffered: boolean;
  canPublish: boolean;
  /** The project's code is kept there. */
  isOnGitHub: boolean;
  /** Others see how the project is published, and change nothing about it. */
  isOwner: boolean;
  /** What the user is to see now. Another count is another wish. */
  focus: { projectId: string | null; tab: PublishTab; count: number };
  help: PublishHelp;
}

const PublishingContext = createContext<Publishing | null>(null);
export const PublishingProvider = PublishingContext.Provider;

export function usePublishing(): Publishing {
  const publishing = useContext(PublishingContext);
  if (!publishing) throw new Error('usePublishing must be used within the side panel');
  return publishing;
}
