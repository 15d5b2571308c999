/*
 * Offers the follow-ups to a failed publish. A repair creates a chat in the current project,
 * stores its first prompt in the outbox under the new chat's ID, and only then opens it. The
 * inputs are fetched through a getter at each use, because the user may move on while the chat is
 * being created.
 */
import type { NewChatDefaults } from '../projects/setup-chat';
import { saveSetupKickoff } from '../projects/setup-kickoff-outbox';
import { buildPublishRepairPrompt } from '../rail/publishing/remedies/repair-prompt';
import type { PublishFailureActions } from '../rail/publishing/remedies/use-publish-failure-remedy';
import type { SettingsSectionLink } from '../screen-interfaces';
import { cloudApi } from '../services/cloud/cloud-api';
import type { Conversation } from '../services/cloud/conversations/conversation';
import type { Project } from '../services/cloud/projects/project';

export interface PublishFailureActionInputs {
  project: Project | null;
  projectPath: string | null;
  newChatDefaults(): NewChatDefaults;
  openConversation(conversation: Conversation): void;
  openSettings(section: SettingsSectionLink): void;
  invalidateSidebar(): void;
}

/** Creates the actions that are offered after a failed publish: opening the settings, and starting a repair chat. */
export function createPublishFailureActions(
  getInputs: () => PublishFailureActionInputs,
): PublishFailureActions {
  // Shared by all calls to `repair` on this object. A call made during another one returns
  // silently, so a double click creates one chat.
  let isCreating = false;
  return {
    openSettings: (section) => getInputs().openSettings(section),
    async repair(run, failure, folder) {
      const { project, projectPath, newChatDefaults } = getInputs();
      if (!project) throw new Error('Open the project before starting a repair chat.');
      if (isCreating) return;
      isCreating = true;
      try {
        // The ID is kept for the comparison after the request, when the current project may be a
        // different one.
        const { id: project_id, checkout_binding_id } = project;
        const conversation = await cloudApi.createConversation({
          project_id,
          ...(checkout_binding_id && { checkout_binding_id }),
          ...newChatDefaults(),
        });
        // Must come before the chat is opened, so that the prompt is there when the chat looks for
        // it. A given folder takes precedence over the project's path.
        saveSetupKickoff({
          conversationId: conversation.id,
          message: buildPublishRepairPrompt(run, failure, folder ?? projectPath),
          clientMessageId: `deployment-repair:${conversation.id}`,
        });
        getInputs().invalidateSidebar();
        // If the user has switched projects, the chat isn't forced on them, but it still exists
        // with its prompt saved.
        if (getInputs().project?.id === project_id) getInputs().openConversation(conversation);
      } finally {
        // Runs after failures too, otherwise one failed request would block all later repairs.
        isCreating = false;
      }
    },
  };
}
