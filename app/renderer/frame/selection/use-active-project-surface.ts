import { useQuery } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef } from 'react';
import type { Conversation } from '../../services/cloud/conversations/conversation';
import type { Project } from '../../services/cloud/projects/project';
import {
  conversationWorkspacePath,
  remoteHostConversationId,
} from '../../services/placement/conversation-placement';
import { getProjectQuery } from '../../services/placement/project-query';
import {
  type ProjectSurface,
  projectScopeKey,
  resolveProjectSurface,
  surfaceProject,
} from '../../services/placement/project-surface';
import { onRuntimeConnected } from '../../services/platform/main-process';
import type { SelectedChatAndProject } from './selection';

interface ProjectFilesStatusInputs {
  conversationId: string | null;
  /** Null until it is loaded. */
  conversation: Conversation | null;
  /** Whether it is known where the project's files are, on this computer or another one. */
  isFileLocationKnown: boolean;
  isProjectPending: boolean;
}

/**
 * Determines whether the side panel can show the files of the open chat's project. `projectless` means that there are
 * none to show, and `unresolved` that their location is unknown.
 */
export function getProjectFilesStatus({
  conversationId,
  conversation,
  isFileLocationKnown,
  isProjectPending,
}: ProjectFilesStatusInputs): ProjectSurface['status'] {
  if (isFileLocationKnown) return 'project';
  if (!conversationId || conversation?.project_id === null) return 'projectless';
  // Whether a collaborator has to wait until the host's computer, which has the files, is connected again.
  const isWaitingForHost =
    conversation?.access_role === 'collaborator' &&
    conversation.host_runtime?.status !== 'connected';
  if (isWaitingForHost) return 'projectless';
  const isProjectLoaded = Boolean(conversation?.project_id) && !isProjectPending;
  return isProjectLoaded ? 'unresolved' : 'loading';
}

export interface ActiveProjectSurface {
  activeProject: Project | null;
  loadedActiveConversation: Conversation | null;
  projectSurface: ProjectSurface;
  retryProjectLoad(): void;
}

/**
 * Returns a project and the location of its files. This is the project of the open chat or, if no chat is open, the
 * selected project.
 */
export function useActiveProjectSurface(
  { conversationId, project: selectedProject }: SelectedChatAndProject,
  activeConversation: Conversation | null,
): ActiveProjectSurface {
  const conversation = activeConversation?.id === conversationId ? activeConversation : null;
  const projectId = conversation?.project_id ?? null;
  const known = selectedProject?.id === projectId ? selectedProject : null;
  const { data, isSuccess, isFetching, isFetchedAfterMount, refetch } = useQuery({
    ...getProjectQuery(projectId ?? 'inactive'),
    enabled: projectId !== null,
    initialData: known ?? undefined,
    initialDataUpdatedAt: 0,
  });
  useRetryWhenConnected(projectId !== null && (!isSuccess || isFetching), isFetching, refetch);

  const loaded = data?.id === projectId ? data : null;
  const activeProject = surfaceProject(conversationId, selectedProject, loaded ?? known);
  const remoteConversationId = remoteHostConversationId(conversation);
  const projectPath = remoteConversationId
    ? null
    : conversationWorkspacePath(conversation, activeProject);

  const previous = useRef<ProjectSurface | null>(null);
  const projectSurface = resolveProjectSurface({
    status: getProjectFilesStatus({
      conversationId,
      conversation,
      isFileLocationKnown: Boolean(projectPath ?? remoteConversationId),
      isProjectPending: isFetching && !isFetchedAfterMount,
    }),
    conversationId: conversation?.id ?? conversationId,
    projectId: activeProject?.id ?? projectId,
    projectName: activeProject?.name,
    projectPath,
    remoteConversationId,
    scopeKey:
      projectPath ??
      (remoteConversationId ? `remote:${remoteConversationId}` : projectScopeKey(activeProject)),
    previousSurface: previous.current,
  });
  useEffect(() => {
    if (projectSurface.status === 'project') previous.current = projectSurface;
    else if (projectSurface.status === 'projectless') previous.current = null;
  });

  return {
    activeProject,
    loadedActiveConversation: conversation,
    projectSurface,
    retryProjectLoad: () => void refetch(),
  };
}

/** If a project could not be loaded, tries again once the agent runtime is connected. */
function useRetryWhenConnected(
  isWaiting: boolean,
  isFetching: boolean,
  refetch: () => Promise<{ isError: boolean }>,
): void {
  /**
   * Whether to repeat the request after the current one has ended, because the agent runtime was connected in the
   * meantime.
   */
  const shouldRetryLater = useRef(false);
  const retry = useEffectEvent(() => {
    if (isFetching) shouldRetryLater.current = true;
    else void refetch();
  });
  useEffect(() => {
    if (!isWaiting) return;
    const unsubscribe = onRuntimeConnected(retry);
    return () => {
      shouldRetryLater.current = false;
      unsubscribe();
    };
  }, [isWaiting]);

  const retryAfterRequest = useEffectEvent(() => {
    if (!shouldRetryLater.current) return;
    shouldRetryLater.current = false;
    void refetch();
  });
  useEffect(() => {
    if (isWaiting && !isFetching) retryAfterRequest();
  }, [isWaiting, isFetching]);
}
