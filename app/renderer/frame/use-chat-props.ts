/*
 * Gathers what the chat page needs from the workspace, the open chat, the side panel and the
 * provider settings into one set of properties. Two of them are derived from the browser tab's
 * store, so the chat is redrawn when these values change. The other values are passed on, apart
 * from small adaptations such as binding the session key.
 */
import { useSyncExternalStore } from 'react';
import type { useProviderConfig } from '../account/use-provider-config';
import type { ChatPageProps } from '../chat/chat-page-props';
import { getPreviewUrl } from '../rail/browser/browser-workspace-controller';
import type { Workspace } from './selection/use-workspace';
import type { useCurrentChatState } from './use-open-chat-state';
import { useUnsentProjectSetupPrompt } from './use-pending-kickoff';
import type { useSidePanel } from './use-side-panel';

/**
 * Left out of the result, so whoever renders the page has to add them.
 */
type PropsAddedByLayout = 'headerSlot' | 'chatOverlay';

interface ChatPageInputs
  extends Pick<ChatPageProps, 'findViewportChannel' | 'onNavigateToSettings'> {
  workspace: Workspace;
  chat: ReturnType<typeof useCurrentChatState>;
  panel: ReturnType<typeof useSidePanel>;
  providers: ReturnType<typeof useProviderConfig>;
  invalidateSidebar(): void;
}

/** Returns the properties of the open chat. Returns null until the project for a new chat is known. */
export function useChatPageProps({
  workspace,
  chat,
  panel,
  providers,
  invalidateSidebar,
  ...otherProps
}: ChatPageInputs): Omit<ChatPageProps, PropsAddedByLayout> | null {
  const { actions, activeProject, selection } = workspace;
  const { conversationId, sessionKey } = selection;
  const kickoff = useUnsentProjectSetupPrompt(conversationId);
  const { browser } = panel.tabs;
  const previewUrl = useSyncExternalStore(browser.subscribe, () =>
    getPreviewUrl(browser.getView()),
  );
  // Yields a boolean, so other changes in the browser's store cause no redraw through this
  // subscription. Without a workspace it is false. With a moved preview it is true unless the
  // phase is 'starting', which prevents a second start meanwhile.
  const canStartPreview = useSyncExternalStore(browser.subscribe, () => {
    const { hasMovedPreview, previewRuntime } = browser.getView().workspace ?? {};
    return Boolean(hasMovedPreview) && previewRuntime?.phase !== 'starting';
  });
  // Must stay below the hooks, which React requires to run in the same order in every render.
  if (workspace.hasNowhereToChat) return null;
  return {
    ...otherProps,
    ...chat.reports,
    ...kickoff,
    chatSessionKey: sessionKey,
    conversationId,
    isOnScreen: selection.page === 'home',
    isPanelFullscreen: panel.isFullscreen,
    activeProject,
    checkoutBindingId: activeProject?.checkout_binding_id ?? null,
    projectSurface: workspace.projectSurface,
    retryProjectLoad: workspace.retryProjectLoad,
    availableProviders: providers.availableProviders,
    providersLoaded: providers.providersLoaded,
    chatActionsStore: panel.chatActionsStore,
    fileViewer: panel.files,
    clearFinishedBackgroundTasks: panel.background.tasks.clearTerminal,
    onDeploymentToolUsed: panel.heedAgent,
    openPage: panel.tabs.openPage,
    previewUrl,
    startPreview: canStartPreview ? panel.tabs.startPreview : null,
    // Passes the session key of the render that created this callback, so the new conversation is
    // reported with the chat it was started from, even if another one has been selected since.
    onConversationCreated: (created) => actions.conversationCreated(created, sessionKey),
    onConversationUpdated: invalidateSidebar,
    onProjectUpdated: workspace.projectUpdated,
    onNewConversation: panel.startConversation,
  };
}
