import { useEffect, useLayoutEffect, useMemo, useState } from 'react';
import type { ChatActions, PromptPassage, RailViewer } from '../screen-interfaces';
import {
  type Conversation,
  rootConversationId,
} from '../services/cloud/conversations/conversation';
import type { ProviderAvailability } from '../services/cloud/credentials/model-selection';
import type { Project } from '../services/cloud/projects/project';
import { getWindowStorage } from '../services/navigation/window-storage';
import type { ProjectSurface } from '../services/placement/project-surface';
import { getBrowserWorkspacesApi } from '../services/platform/main-process';
import { usePlatform } from '../services/platform/platform-provider';
import { useAuth } from '../services/session/auth-provider';
import { createSnapshotStore } from '../services/snapshot-store';
import { BackgroundTasksOwner } from './background/background-tasks-owner';
import type { BackgroundTasksAndAgents } from './background/background-work';
import { useDelegatedAgentRuns } from './background/use-delegated-agent-runs';
import { useProjectTasks } from './board/use-project-tasks';
import { identifyChatForBuiltInBrowser } from './browser/browser-place';
import { BrowserWorkspaceController } from './browser/browser-workspace-controller';
import { FileTabsOwner } from './files/file-tabs-owner';
import type { ChatPageLayoutProps } from './panel/chat-page-layout';
import { PanelTabs } from './panel-tabs';
import type { PublishFlowInputs } from './publishing/publish-flow';
import type { PublishFailureActions } from './publishing/remedies/use-publish-failure-remedy';
import { useProjectPublishing } from './publishing/use-project-publishing';
import { type RightRailView, SidePanelStore } from './state/rail-owner';

interface WorkspaceInputs {
  projectSurface: ProjectSurface;
  /** The project on screen, or null until it has been loaded. */
  project: Project | null;
  /** The project that is selected for new chats. */
  selectedProjectId: string | null;
  conversationId: string | null;
  /** Identifies the chat's page. */
  chatSessionKey: string;
  /** Null until it has been loaded. */
  conversation: Conversation | null;
  latestUserText(): string | null;
  modelCatalog: ProviderAvailability;
  confirm: PublishFlowInputs['confirm'];
  /** The actions offered to the user when publishing has failed, such as asking the agent for a repair. */
  publishHelp: PublishFailureActions;
  /** Whether the chat is on screen. */
  isShown: boolean;
}

/** Returns the signed-in user, as the author of comments in the panel. */
function useRailViewer(): RailViewer | null {
  const { user } = useAuth();
  const name = user && (user.display_name || user.primary_email);
  const seed = user?.primary_email ?? undefined;
  const picture = user?.avatar_url;
  return useMemo(() => (name ? { name, seed, picture } : null), [name, seed, picture]);
}

/** The width below which the panel covers the chat, as in `right-rail-panel.css`. */
const MIN_WIDTH_FOR_BOTH = 680;

/**
 * Returns whether the panel covers the chat's text field. In full-screen mode, it doesn't, because the field then
 * floats above the panel.
 */
function coversChat({ rail, isFullscreen }: RightRailView): boolean {
  if (rail.allCollapsed || isFullscreen) return false;
  const page = document.querySelector('.app-main');
  return page !== null && page.clientWidth < MIN_WIDTH_FOR_BOTH;
}

/** Creates everything that the side panel of the chat on screen needs, and connects it with the chat. */
export function useWorkspaceSurfaces({
  projectSurface,
  project,
  selectedProjectId,
  conversationId,
  chatSessionKey,
  conversation,
  latestUserText,
  modelCatalog,
  confirm,
  publishHelp,
  isShown,
}: WorkspaceInputs) {
  const [tabs] = useState(
    () =>
      new PanelTabs(
        new SidePanelStore(getWindowStorage('localStorage')),
        new BrowserWorkspaceController(getBrowserWorkspacesApi()),
      ),
  );
  const { rail, browser } = tabs;
  const platform = usePlatform();
  const [files] = useState(() => new FileTabsOwner(platform, () => rail.openTab('files')));
  const [chatActionsStore] = useState(() => createSnapshotStore<ChatActions | null>(null));
  const { projectId, projectName, projectPath, remoteConversationId, status } = projectSurface;

  useEffect(() => tabs.follow(), [tabs]);
  // Switches to the new chat's browser before the other effects run, because they would otherwise show the previous
  // chat's pages.
  useLayoutEffect(() =>
    browser.enter(
      identifyChatForBuiltInBrowser(projectSurface, conversationId, conversation),
      chatSessionKey,
      conversation?.status === 'archived',
    ),
  );
  const projectScope =
    projectId ??
    selectedProjectId ??
    rail.findLastProjectScope(conversation ? null : conversationId) ??
    projectSurface.scopeKey;
  useLayoutEffect(() => {
    rail.enter(projectScope, conversationId, chatSessionKey);
    // Closes the panel in a new chat if it would cover the text field.
    if (conversationId === null && coversChat(rail.current)) rail.setAllCollapsed(true);
  }, [rail, projectScope, conversationId, chatSessionKey]);
  const { hasProjectSurface, scopeKey } = projectSurface;
  useLayoutEffect(() => {
    const place = {
      scopeKey,
      projectId: projectId ?? null,
      projectPath: projectPath ?? null,
      remoteConversationId: remoteConversationId ?? null,
    };
    files.enter(conversationId, hasProjectSurface ? place : null);
  }, [
    files,
    conversationId,
    hasProjectSurface,
    scopeKey,
    projectId,
    projectPath,
    remoteConversationId,
  ]);

  const [tasks] = useState(() => new BackgroundTasksOwner());
  useEffect(() => tasks.follow(), [tasks]);
  useEffect(
    () => tasks.enter(conversationId, projectPath ?? null),
    [tasks, conversationId, projectPath],
  );
  const isLoaded = conversation !== null && conversation.id === conversationId;
  const delegated = useDelegatedAgentRuns(isLoaded ? rootConversationId(conversation) : null);
  const isElsewhere = Boolean(remoteConversationId);
  const background: BackgroundTasksAndAgents = useMemo(
    () => ({ tasks, delegated, modelCatalog, conversationId, isElsewhere }),
    [tasks, delegated, modelCatalog, conversationId, isElsewhere],
  );

  const [pageMarking] = useState(() => ({
    subscribe: chatActionsStore.subscribe,
    getSnapshot: () => chatActionsStore.getSnapshot()?.pageMarking ?? null,
  }));
  const viewer = useRailViewer();
  const taskStore = useProjectTasks(projectId ?? null, projectPath ?? null);
  const { publishing, heedAgent } = useProjectPublishing({
    surface: projectSurface,
    project,
    rail,
    confirm,
    help: publishHelp,
    conversation: isLoaded ? conversation : null,
  });

  // Memoized, so that the panel renders again only if one of these values has changed.
  const inputs = useMemo(
    () => ({
      projectId: projectId ?? null,
      projectName: projectName ?? null,
      projectPath: projectPath ?? null,
      remoteConversationId: remoteConversationId ?? null,
      conversationId,
      conversation,
      latestUserText,
      isPanelActive: isShown,
      onPrefillPrompt: (text: string) => chatActionsStore.getSnapshot()?.prefillPrompt(text),
      onAskAgent: (prompt: string) => chatActionsStore.getSnapshot()?.askAgent(prompt),
      isAgentBusy: () => chatActionsStore.getSnapshot()?.isAgentBusy() ?? false,
      onAddSelectedTextPill: (passage: PromptPassage) =>
        chatActionsStore.getSnapshot()?.addSelectedTextPill(passage),
      viewer,
      pageMarking,
    }),
    [
      projectId,
      projectName,
      projectPath,
      remoteConversationId,
      conversationId,
      conversation,
      latestUserText,
      isShown,
      chatActionsStore,
      viewer,
      pageMarking,
    ],
  );
  const layout: Omit<ChatPageLayoutProps, 'children'> = {
    tabs,
    files,
    background,
    taskStore,
    publishing,
    status,
    isLoading: status === 'loading' && !hasProjectSurface,
    inputs,
  };
  return { tabs, rail, files, background, publishing, heedAgent, layout, chatActionsStore };
}
