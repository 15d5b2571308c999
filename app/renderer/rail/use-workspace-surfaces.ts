import { useCallback, useLayoutEffect, useState } from 'react';
import type { ChatReach } from '../regions';
import type { Conversation } from '../services/cloud/conversations/conversation';
import { windowStorage } from '../services/navigation/window-storage';
import type { ProjectSurface } from '../services/placement/project-surface';
import { createSnapshotStore } from '../services/snapshot-store';
import type { ChatPageLayoutProps } from './panel/chat-page-layout';
import { RightRailOwner } from './state/rail-owner';

interface WorkspaceInputs {
  projectSurface: ProjectSurface;
  /** The one for new chats. */
  selectedProjectId: string | null;
  conversationId: string | null;
  /** Null until it is loaded. */
  conversation: Conversation | null;
  /** The chat is on screen. */
  isShown: boolean;
}

/** What stands beside the chat on screen, and how the two reach each other. */
export function useWorkspaceSurfaces({
  projectSurface,
  selectedProjectId,
  conversationId,
  conversation,
  isShown,
}: WorkspaceInputs) {
  const [rail] = useState(() => new RightRailOwner(windowStorage('localStorage')));
  const [chatReachChannel] = useState(() => createSnapshotStore<ChatReach | null>(null));
  const { projectId, projectName, projectPath, remoteConversationId, status } = projectSurface;

  const projectScope = projectId ?? selectedProjectId ?? projectSurface.scopeKey;
  useLayoutEffect(
    () => rail.enter(projectScope, conversationId),
    [rail, projectScope, conversationId],
  );
  const onPrefillPrompt = useCallback(
    (text: string) => chatReachChannel.getSnapshot()?.prefillPrompt(text),
    [chatReachChannel],
  );

  const layout: Omit<ChatPageLayoutProps, 'children'> = {
    rail,
    relevance: { status, projectId, projectPath, remoteConversationId, hasFileTabs: false },
    isLoading: status === 'loading' && !projectSurface.hasProjectSurface,
    inputs: {
      projectId: projectId ?? null,
      projectName: projectName ?? null,
      projectPath: projectPath ?? null,
      remoteConversationId: remoteConversationId ?? null,
      conversationId,
      conversation,
      isPanelActive: isShown,
      onPrefillPrompt,
    },
  };
  return { rail, layout, chatReachChannel };
}
