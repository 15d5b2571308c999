import { lazy } from 'react';
import { FindInChatBar } from '../conversation/find/find-in-chat-bar';
import { ChatPage } from '../conversation/page/chat-page';
import { PermissionPromptOverlay } from '../conversation/permissions/permission-prompt-overlay';
import { usePrefetchConversation } from '../conversation/thread/use-prefetch-conversation';
import type { Regions } from '../regions';
import { AppSidebar } from '../sidebar/app-sidebar';

/** The screens that the frame holds. */
export const regions: Regions = {
  AppSidebar,
  ChatPage,
  FindInChatBar,
  PermissionPromptOverlay,
  // Loaded when it is first opened.
  SettingsPage: lazy(async () => ({
    default: (await import('../settings/settings-page')).SettingsPage,
  })),
  usePrefetchConversation,
};
