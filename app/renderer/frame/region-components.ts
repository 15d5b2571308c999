import { ChatPage } from '../chat/chat-page';
import { PermissionPromptOverlay } from '../chat/permissions/permission-prompt-overlay';
import { FindInChatBar } from '../conversation/find/find-in-chat-bar';
import { usePrefetchConversation } from '../conversation/thread/use-prefetch-conversation';
import type { Regions } from '../regions';
import { AppSidebar } from '../sidebar/app-sidebar';
import { LoadedSettingsPage } from './loaded-settings-page';

/** The screens that the frame holds. */
export const regions: Regions = {
  AppSidebar,
  ChatPage,
  FindInChatBar,
  PermissionPromptOverlay,
  SettingsPage: LoadedSettingsPage,
  usePrefetchConversation,
};
