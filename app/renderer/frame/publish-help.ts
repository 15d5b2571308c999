import type { NewChatDefaults } from '../projects/setup-chat';
import { saveSetupKickoff } from '../projects/setup-kickoff-outbox';
import { buildPublishRepairPrompt } from '../rail/publishing/remedies/repair-prompt';
import type { PublishHelp } from '../rail/publishing/remedies/use-publish-failure-remedy';
import type { SettingsSectionLink } from '../regions';
import { cloudApi } from '../services/cloud/cloud-api';
import type { Conversation } from '../services/cloud/conversations/conversation';
import type { Project } from '../services/cloud/projects/project';

/** How things stand in the window at the moment in which somebody needs help. */
export interface PublishHelpInputs {
  project: Project | null;
  projectPath: string | null;
  newChatDefaults(): NewChatDefaults;
  openConversation(conversation: Conversation): void;
  openSettings(section: SettingsSectionLink): void;
  invalidateSidebar(): void;
}

/** Where a failed publish can lead the user. */
export function createPublishHelp(now: () => PublishHelpInputs): PublishHelp {
  let isCreating = false;
  return {
    openSettings: (section) => now().openSettings(section),
    async repair(run, failure, folder) {
      const { project, projectPath, newChatDefaults } = now();
      if (!project) throw new Error('Open the project before starting a repair chat.');
      if (isCreating) return;
      isCreating = true;
      try {
        const { id: project_id, checkout_binding_id } = project;
        const conversation = await cloudApi.createConversation({
          project_id,
          ...(checkout_binding_id && { checkout_binding_id }),
          ...newChatDefaults(),
        });
        // The chat begins with it whenever it is opened.
        saveSetupKickoff({
          conversationId: conversation.id,
          message: buildPublishRepairPrompt(run, failure, folder ?? projectPath),
          clientMessageId: `deployment-repair:${conversation.id}`,
        });
        now().invalidateSidebar();
        if (now().project?.id === project_id) now().openConversation(conversation);
      } finally {
        isCreating = false;
      }
    },
  };
}
