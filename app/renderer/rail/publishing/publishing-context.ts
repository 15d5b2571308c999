import { createContext, useContext } from 'react';
import type { DeploymentStore } from './deployment-store';
import type { PublishFlow } from './publish-flow';
import type { PublishTab } from './publish-panel-tabs';
import type { PublishFailureActions } from './remedies/use-publish-failure-remedy';
import type { AllowanceState } from './use-publish-allowance';

/**
 * The publishing state of the project on screen, and the actions that change it. Used by the side panel and the chat's
 * top bar.
 */
export interface Publishing {
  deployments: DeploymentStore;
  flow: PublishFlow;
  allowance: AllowanceState;
  /** Whether the button for publishing is shown. It may still be disabled. */
  isOffered: boolean;
  /** Whether to reserve space for the “Publish” button, because it may appear once the project has loaded. */
  mayBeOffered: boolean;
  canPublish: boolean;
  /** Whether the project's code is stored on GitHub. */
  isOnGitHub: boolean;
  /** Whether the user owns the project. Members can see how it is published, but can't change it. */
  isOwner: boolean;
  /**
   * The tab of the panel that should open. `count` increases with each request, so that the same tab can be requested
   * again.
   */
  focus: { projectId: string | null; tab: PublishTab; count: number };
  help: PublishFailureActions;
}

const PublishingContext = createContext<Publishing | null>(null);
export const PublishingProvider = PublishingContext.Provider;

export function usePublishing(): Publishing {
  const publishing = useContext(PublishingContext);
  if (!publishing) throw new Error('usePublishing must be used within the side panel');
  return publishing;
}
