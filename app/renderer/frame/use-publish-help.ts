import { useState } from 'react';
import { useLatest } from '../kit/use-latest';
import { saveSetupKickoff } from '../projects/setup-kickoff-outbox';
import { buildPublishRepairPrompt } from '../rail/publishing/remedies/repair-prompt';
import type { PublishHelp } from '../rail/publishing/remedies/use-publish-failure-remedy';
import type { SettingsSectionLink } from '../regions';
import { cloudApi } from '../services/cloud/cloud-api';
import type { Workspace } from './selection/use-workspace';
import { useNewChatDefaults } from './use-new-chat-defaults';

/** Where a failed publish can lead the user. The answer stays the same. */
export function usePublishHelp(
  workspace: Workspace,
  openSettings: (section: SettingsSectionLink) => void,
  invalidateSidebar: () => void,
): PublishHelp {
  const newChatDefaults = useNewChatDefaults();
  const latest = useLatest({ workspace, openSettings, invalidateSidebar, newChatDefaults });
  const [help] = useState((): PublishHelp => {
    let isCreating = false;
    return {
      openSettings: (section) => latest().openSettings(section),
      async repair(run, failure) {
        const { activeProject: project, projectSurface } = latest().workspace;
        if (!project) throw new Error('Open the project before starting a repair chat.');
        if (isCreating) return;
        isCreating = true;
        try {
          const conversation = await cloudApi.createConversation({
            project_id: project.id,
            ...(project.checkout_binding_id && {
              checkout_binding_id: project.checkout_binding_id,
            }),
            ...latest().newChatDefaults(),
          });
          // The chat begins with it whenever it is opened.
          saveSetupKickoff({
            conversationId: conversation.id,
            message: buildPublishRepairPrompt(run, failure, projectSurface.projectPath ?? null),
            clientMessageId: `deployment-repair:${conversation.id}`,
          });
          latest().invalidateSidebar();
          const { activeProject, actions } = latest().workspace;
          if (activeProject?.id === project.id) actions.selectConversation(conversation);
        } finally {
          isCreating = false;
        }
      },
    };
  });
  return help;
}
