interface ScopedProject {
  id?: string | null;
  path?: string | null;
}

/** The project that the window shows beside the active conversation. */
export interface ProjectSurface {
  conversationId: string | null;
  projectId?: string | null;
  projectName?: string | null;
  projectPath?: string | null;
  /** Set when the project's files lie on another computer. */
  remoteConversationId?: string | null;
  scopeKey: string;
  status: 'project' | 'unresolved' | 'loading' | 'projectless';
  hasProjectSurface: boolean;
  canUseProjectSurfaceActions: boolean;
}

type SurfaceFacts = Omit<ProjectSurface, 'hasProjectSurface' | 'canUseProjectSurfaceActions'> & {
  previousSurface?: ProjectSurface | null;
};

/** An open conversation has a project of its own, or none; the selected one is for new chats. */
export const surfaceProject = <Project>(
  conversationId: string | null,
  selectedProject: Project,
  conversationProject: Project,
): Project => (conversationId ? conversationProject : selectedProject);

export const projectScopeKey = (project: ScopedProject | null | undefined): string =>
  project?.id || project?.path || '__no-project__';

/** While a conversation is being read again, what it showed before stays, out of use. */
export function resolveProjectSurface(facts: SurfaceFacts): ProjectSurface {
  const { previousSurface, ...given } = facts;
  const { conversationId, scopeKey, status } = given;
  const previous =
    conversationId && previousSurface?.conversationId === conversationId ? previousSurface : null;
  const empty = { hasProjectSurface: false, canUseProjectSurfaceActions: false };

  if (status === 'project' && (given.projectPath || given.remoteConversationId)) {
    return { ...given, hasProjectSurface: true, canUseProjectSurfaceActions: true };
  }
  if (status === 'unresolved') {
    const { projectId, projectName } = given;
    if (!previous?.projectPath) {
      return { conversationId, projectId, projectName, scopeKey, status, ...empty };
    }
    return {
      ...previous,
      projectId: projectId ?? previous.projectId,
      projectName: projectName ?? previous.projectName,
      status,
      hasProjectSurface: true,
      canUseProjectSurfaceActions: false,
    };
  }
  if (status === 'loading') {
    return previous?.projectPath || previous?.remoteConversationId
      ? { ...previous, status, hasProjectSurface: true, canUseProjectSurfaceActions: false }
      : { conversationId, scopeKey, status, ...empty };
  }
  return {
    conversationId,
    scopeKey,
    status: 'projectless',
    hasProjectSurface: false,
    canUseProjectSurfaceActions: true,
  };
}
