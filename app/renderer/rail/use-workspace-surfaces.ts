import { useEffect, useLayoutEffect, useMemo, useState } from 'react';
import type { ChatReach, PromptPassage, RailViewer } from '../regions';
import {
  type Conversation,
  rootConversationId,
} from '../services/cloud/conversations/conversation';
import type { ProviderAvailability } from '../services/cloud/credentials/model-selection';
import type { Project } from '../services/cloud/projects/project';
import { windowStorage } from '../services/navigation/window-storage';
import type { ProjectSurface } from '../services/placement/project-surface';
import { browserWorkspaces } from '../services/platform/main-process';
import { usePlatform } from '../services/platform/platform-provider';
import { useAuth } from '../services/session/auth-provider';
import { createSnapshotStore } from '../services/snapshot-store';
import { BackgroundTasksOwner } from './background/background-tasks-owner';
import type { BackgroundWork } from './background/background-work';
import { useDelegatedAgentRuns } from './background/use-delegated-agent-runs';
import { useProjectTasks } from './board/use-project-tasks';
import { browserPlace } from './browser/browser-place';
import { BrowserWorkspaceController } from './browser/browser-workspace-controller';
import { FileTabsOwner } from './files/file-tabs-owner';
import type { ChatPageLayoutProps } from './panel/chat-page-layout';
import { PanelTabs } from './panel-tabs';
import type { PublishFlowInputs } from './publishing/publish-flow';
import type { PublishHelp } from './publishing/remedies/use-publish-failure-remedy';
import { useProjectPublishing } from './publishing/use-project-publishing';
import { RightRailOwner, type RightRailView } from './state/rail-owner';

interface WorkspaceInputs {
  projectSurface: ProjectSurface;
  /** The record of the project on screen; null until it is known. */
  project: Project | null;
  /** The one for new chats. */
  selectedProjectId: string | null;
  conversationId: string | null;
  /** Names the chat's page. */
  chatSessionKey: string;
  /** Null until it is loaded. */
  conversation: Conversation | null;
  latestUserText(): string | null;
  modelCatalog: ProviderAvailability;
  confirm: PublishFlowInputs['confirm'];
  /** For publishes that fail. */
  publishHelp: PublishHelp;
  /** The chat is on screen. */
  isShown: boolean;
}

/** Whoever is signed in, for what he writes beside the chat. */
function useRailViewer(): RailViewer | null {
  const { user } = useAuth();
  const name = user && (user.display_name || user.primary_email);
  const seed = user?.primary_email ?? undefined;
  const picture = user?.avatar_url;
  return useMemo(() => (name ? { name, seed, picture } : null), [name, seed, picture]);
}

/** As `right-rail-panel.css` has it. */
const ROOM_FOR_BOTH = 680;

/** In full screen the field for prompts floats over the panel. */
function coversChat({ rail, isFullscreen }: RightRailView): boolean {
  if (rail.allCollapsed || isFullscreen) return false;
  const page = document.querySelector('.app-main');
  return page !== null && page.clientWidth < ROOM_FOR_BOTH;
}

/** What stands beside the chat on screen, and how the two reach each other. */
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
        new RightRailOwner(windowStorage('localStorage')),
        new BrowserWorkspaceController(browserWorkspaces()),
      ),
  );
  const { rail, browser } = tabs;
  const platform = usePlatform();
  const [files] = useState(() => new FileTabsOwner(platform, () => rail.openTab('files')));
  const [chatReachChannel] = useState(() => createSnapshotStore<ChatReach | null>(null));
  const { projectId, projectName, projectPath, remoteConversationId, status } = projectSurface;

  useEffect(() => tabs.follow(), [tabs]);
  // First: else the pages of the chat before would be taken for those of the new one.
  useLayoutEffect(() =>
    browser.enter(
      browserPlace(projectSurface, conversationId, conversation),
      chatSessionKey,
      conversation?.status === 'archived',
    ),
  );
  const projectScope =
    projectId ??
    selectedProjectId ??
    rail.lastScopeOf(conversation ? null : conversationId) ??
    projectSurface.scopeKey;
  useLayoutEffect(() => {
    rail.enter(projectScope, conversationId, chatSessionKey);
    // Whoever begins a chat wants to write.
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
  const background: BackgroundWork = useMemo(
    () => ({ tasks, delegated, modelCatalog, conversationId, isElsewhere }),
    [tasks, delegated, modelCatalog, conversationId, isElsewhere],
  );

  // Not followed here: the whole window would be drawn anew with each chat that is opened.
  const [pageMarking] = useState(() => ({
    subscribe: chatReachChannel.subscribe,
    getSnapshot: () => chatReachChannel.getSnapshot()?.pageMarking ?? null,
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

  // The panel is drawn anew only when something of it is another.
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
      onPrefillPrompt: (text: string) => chatReachChannel.getSnapshot()?.prefillPrompt(text),
      onAskAgent: (prompt: string) => chatReachChannel.getSnapshot()?.askAgent(prompt),
      isAgentBusy: () => chatReachChannel.getSnapshot()?.isAgentBusy() ?? false,
      onAddSelectedTextPill: (passage: PromptPassage) =>
        chatReachChannel.getSnapshot()?.addSelectedTextPill(passage),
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
      chatReachChannel,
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
  return { tabs, rail, files, background, publishing, heedAgent, layout, chatReachChannel };
}
