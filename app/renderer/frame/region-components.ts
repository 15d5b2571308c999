import { PermissionPromptOverlay } from '../conversation/permissions/permission-prompt-overlay';
import type { Regions } from '../regions';

/** The screens that the frame holds. */
export const regions: Regions = {
  ChatPage: null,
  FindInChatBar: null,
  PermissionPromptOverlay,
  usePrefetchConversation: null,
};
