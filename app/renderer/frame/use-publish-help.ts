import { useState } from 'react';
import { useLatest } from '../kit/use-latest';
import type { PublishFailureActions } from '../rail/publishing/remedies/use-publish-failure-remedy';
import { createPublishFailureActions, type PublishFailureActionInputs } from './publish-help';
import type { Workspace } from './selection/use-workspace';
import { useGetDefaultChatSettings } from './use-new-chat-defaults';

/**
 * Returns the actions that are offered after a failed publish. They use the state of the window at the time of the
 * click.
 */
export function usePublishFailureActions(
  { activeProject, projectSurface, actions }: Workspace,
  openSettings: PublishFailureActionInputs['openSettings'],
  invalidateSidebar: PublishFailureActionInputs['invalidateSidebar'],
): PublishFailureActions {
  const latest = useLatest<PublishFailureActionInputs>({
    project: activeProject,
    projectPath: projectSurface.projectPath ?? null,
    newChatDefaults: useGetDefaultChatSettings(),
    openConversation: actions.selectConversation,
    openSettings,
    invalidateSidebar,
  });
  const [help] = useState(() => createPublishFailureActions(latest));
  return help;
}
