import { nonEmptyText } from '../../../../base/common/non-empty-text';
import { parseStoredRecord, readStored, type StoredTexts, writeStored } from './window-storage';

export interface TabProject {
  id: string;
  name: string;
}

/** One project open in the top bar, with the conversation that was last open in it. */
export interface WorkspaceTab<Project extends TabProject = TabProject> {
  id: string;
  label: string;
  project: Project | null;
  conversationId: string | null;
}

export interface WorkspaceTabs<Project extends TabProject = TabProject> {
  tabs: WorkspaceTab<Project>[];
  activeTabId: string | null;
}

export interface SavedWorkspaceTabs {
  tabs: { projectId: string; conversationId: string | null }[];
  activeTabId: string | null;
}

/** Saved tabs whose project could not be read, each with the project that stood before it. */
export interface UnreadWorkspaceTabs {
  tabs: (SavedWorkspaceTabs['tabs'][number] & { after?: string | null })[];
  activeTabId: string | null;
}

const NO_TABS: UnreadWorkspaceTabs = { tabs: [], activeTabId: null };

type Tabs<Project extends TabProject> = readonly WorkspaceTab<Project>[];

const WORKSPACE_TABS_KEY = 'vostrel.workspace-tabs.v1';
const NEW_CHAT = 'New chat';

export const projectTabId = (projectId: string) => `project:${projectId}`;

export function projectTab<Project extends TabProject>(
  project: Project,
  conversationId: string | null = null,
): WorkspaceTab<Project> {
  return { id: projectTabId(project.id), label: project.name, project, conversationId };
}

export function parseWorkspaceTabs(text: string | null): SavedWorkspaceTabs | null {
  const record = parseStoredRecord(text);
  if (!record) return null;
  const { tabs, projectIds, activeTabId } = record;
  // Earlier versions kept nothing but the projects' ids.
  const entries: unknown[] = Array.isArray(tabs)
    ? tabs
    : Array.isArray(projectIds)
      ? projectIds.map((projectId) => ({ projectId }))
      : [];
  const saved = new Map<string, SavedWorkspaceTabs['tabs'][number]>();
  for (const entry of entries) {
    const tab = entry as { projectId?: unknown; conversationId?: unknown } | null;
    const projectId = nonEmptyText(tab?.projectId);
    if (projectId && !saved.has(projectId)) {
      saved.set(projectId, { projectId, conversationId: nonEmptyText(tab?.conversationId) });
    }
  }
  return {
    tabs: [...saved.values()],
    activeTabId: typeof activeTabId === 'string' ? activeTabId : null,
  };
}

/** Behind the project that stood before it, or at the end when that is gone. */
const placeBehind = (ids: readonly unknown[], after: string | null | undefined) =>
  after === null ? 0 : ids.indexOf(after) + 1 || ids.length;

/** With each saved tab whose project is known by now, in its place. */
export function addReadTabs<Project extends TabProject>(
  tabs: Tabs<Project>,
  unread: UnreadWorkspaceTabs['tabs'],
  projects: readonly Project[],
): WorkspaceTab<Project>[] {
  const next = [...tabs];
  for (const { projectId, conversationId, after } of unread) {
    const ids = next.map(({ project }) => project?.id);
    const project = projects.find(({ id }) => id === projectId);
    if (!project || ids.includes(projectId)) continue;
    next.splice(placeBehind(ids, after), 0, projectTab(project, conversationId));
  }
  return next;
}

export const readWorkspaceTabs = (storage: StoredTexts | null) =>
  parseWorkspaceTabs(readStored(storage, WORKSPACE_TABS_KEY));

/** Tabs whose project could not be read stay in the record until it can, and in their places. */
export function writeWorkspaceTabs(
  storage: StoredTexts | null,
  tabs: Tabs<TabProject>,
  activeTabId: string | null,
  unread: UnreadWorkspaceTabs = NO_TABS,
): void {
  const kept = tabs.flatMap(({ project, conversationId }) =>
    project?.id ? [{ projectId: project.id, conversationId }] : [],
  );
  for (const { after, ...tab } of unread.tabs) {
    const ids = kept.map(({ projectId }) => projectId);
    if (!ids.includes(tab.projectId)) kept.splice(placeBehind(ids, after), 0, tab);
  }
  const record: SavedWorkspaceTabs = {
    tabs: kept,
    activeTabId: activeTabId ?? unread.activeTabId,
  };
  writeStored(storage, WORKSPACE_TABS_KEY, JSON.stringify(record));
}

/** The active tab goes over to another project, or to a new chat without one. */
export function retargetActiveTab<Project extends TabProject>(
  tabs: Tabs<Project>,
  activeTabId: string | null,
  project: Project | null,
): WorkspaceTabs<Project> {
  if (!activeTabId || !tabs.some(({ id }) => id === activeTabId)) {
    return { tabs: [...tabs], activeTabId };
  }
  const retargeted: WorkspaceTab<Project> = project
    ? projectTab(project)
    : { id: activeTabId, label: NEW_CHAT, project: null, conversationId: null };
  const isReplaced = (tab: WorkspaceTab<Project>) =>
    project !== null && (tab.id === retargeted.id || tab.project?.id === project.id);
  return {
    tabs: tabs.flatMap((tab) => {
      if (tab.id === activeTabId) return [retargeted];
      return isReplaced(tab) ? [] : [tab];
    }),
    activeTabId: retargeted.id,
  };
}

/** Opens a project's tab behind the one that the user is in. */
export function ensureProjectTab<Project extends TabProject>(
  tabs: Tabs<Project>,
  activeTabId: string | null,
  currentProject: Project | null,
  currentConversationId: string | null,
  target: Project,
): WorkspaceTabs<Project> {
  const keptId = currentProject
    ? (activeTabId ?? projectTabId(currentProject.id))
    : projectTabId(target.id);
  let next = [...tabs];
  if (currentProject) {
    const current = projectTab(currentProject, currentConversationId);
    next = next.some(({ id }) => id === keptId)
      ? next.map((tab) => (tab.id === keptId ? { ...current, id: keptId } : tab))
      : [...next, current];
  }
  next = next.some(({ project }) => project?.id === target.id)
    ? updateProjectInTabs(next, target)
    : [...next, projectTab(target)];
  return { tabs: next, activeTabId: keptId };
}

export function closeWorkspaceTab<Project extends TabProject>(
  tabs: Tabs<Project>,
  activeTabId: string | null,
  closedId: string,
): WorkspaceTabs<Project> & { nextActiveTab: WorkspaceTab<Project> | null } {
  const place = tabs.findIndex(({ id }) => id === closedId);
  const left = tabs.filter((_, index) => index !== place);
  if (place === -1 || closedId !== activeTabId) {
    return { tabs: left, activeTabId, nextActiveTab: null };
  }
  const nextActiveTab = left[Math.max(place - 1, 0)] ?? null;
  return { tabs: left, activeTabId: nextActiveTab?.id ?? null, nextActiveTab };
}

/** An order that does not name every tab once is not taken. */
export function reorderWorkspaceTabs<Project extends TabProject>(
  tabs: Tabs<Project>,
  order: readonly string[],
): WorkspaceTab<Project>[] {
  const ordered = [...new Set(order)].flatMap((id) => tabs.find((tab) => tab.id === id) ?? []);
  const isWhole = order.length === tabs.length && ordered.length === tabs.length;
  return isWhole ? ordered : [...tabs];
}

export function updateProjectInTabs<Project extends TabProject>(
  tabs: Tabs<Project>,
  project: Project,
): WorkspaceTab<Project>[] {
  return tabs.map((tab) =>
    tab.project?.id === project.id ? { ...tab, label: project.name, project } : tab,
  );
}

/** `projectId` is the open conversation's own, or the selected one's when none is open. */
export function recordActiveTabConversation<Project extends TabProject>(
  tabs: Tabs<Project>,
  activeTabId: string | null,
  projectId: string | null | undefined,
  conversationId: string | null,
): Tabs<Project> {
  const active = tabs.find(({ id }) => id === activeTabId);
  if (!projectId || active?.project?.id !== projectId) return tabs;
  if (active.conversationId === conversationId) return tabs;
  return tabs.map((tab) => (tab === active ? { ...tab, conversationId } : tab));
}
