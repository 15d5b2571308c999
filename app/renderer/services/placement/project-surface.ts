interface ScopedProject {
  id?: string | null;
  path?: string | null;
}

/** The project whose files, changes and previews the side panel shows. */
export interface ProjectSurface {
  conversationId: string | null;
  projectId?: string | null;
  projectName?: string | null;
  projectPath?: string | null;
  /** If the project's files are on another computer, this is the ID of the chat through which they can be reached. */
  remoteConversationId?: string | null;
  scopeKey: string;
  status: 'project' | 'unresolved' | 'loading' | 'projectless';
  hasProjectSurface: boolean;
  canUseProjectSurfaceActions: boolean;
}

type SurfaceFacts = Omit<ProjectSurface, 'hasProjectSurface' | 'canUseProjectSurfaceActions'> & {
  previousSurface?: ProjectSurface | null;
};

/** Returns the project of the open chat, or the selected project if no chat is open. */
export const surfaceProject = <Project>(
  conversationId: string | null,
  selectedProject: Project,
  conversationProject: Project,
): Project => (conversationId ? conversationProject : selectedProject);

export const projectScopeKey = (project: ScopedProject | null | undefined): string =>
  project?.id || project?.path || '__no-project__';

const HIDDEN = { hasProjectSurface: false, canUseProjectSurfaceActions: false };
const VISIBLE_WITHOUT_ACTIONS = { hasProjectSurface: true, canUseProjectSurfaceActions: false };

/**
 * Determines which project the side panel shows, and whether the panel's actions are enabled. While the open chat is
 * being loaded again, shows the last known project with disabled actions.
 */
export function resolveProjectSurface(facts: SurfaceFacts): ProjectSurface {
  const { previousSurface, ...current } = facts;
  const { conversationId, projectId, projectName, scopeKey, status } = current;
  const isSameChat = conversationId && previousSurface?.conversationId === conversationId;
  const previous = isSameChat ? previousSurface : null;

  if (status === 'project' && (current.projectPath || current.remoteConversationId)) {
    return { ...current, hasProjectSurface: true, canUseProjectSurfaceActions: true };
  }
  // The project is known, but not where its files are.
  if (status === 'unresolved') {
    if (!previous?.projectPath) {
      return { conversationId, projectId, projectName, scopeKey, status, ...HIDDEN };
    }
    return {
      ...previous,
      projectId: projectId ?? previous.projectId,
      projectName: projectName ?? previous.projectName,
      status,
      ...VISIBLE_WITHOUT_ACTIONS,
    };
  }
  if (status === 'loading') {
    const wasVisible = previous?.projectPath || previous?.remoteConversationId;
    if (!wasVisible) return { conversationId, scopeKey, status, ...HIDDEN };
    return { ...previous, status, ...VISIBLE_WITHOUT_ACTIONS };
  }
  return {
    conversationId,
    scopeKey,
    status: 'projectless',
    hasProjectSurface: false,
    canUseProjectSurfaceActions: true,
  };
}
