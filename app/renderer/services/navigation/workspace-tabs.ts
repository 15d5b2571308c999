import { getTextOrNull } from '../../../../base/common/non-empty-text';
import {
  parseStoredRecord,
  readStoredText,
  type WindowStorage,
  writeStoredText,
} from './window-storage';

export interface TabProject {
  id: string;
  name: string;
}

/** A tab in the top bar: an open project with the chat that was last open in it. */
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

/** Saved tabs whose projects couldn't be loaded. `after` is the ID of the project in the tab to their left. */
export interface UnloadedWorkspaceTabs {
  tabs: (SavedWorkspaceTabs['tabs'][number] & { after?: string | null })[];
  activeTabId: string | null;
}

const NO_TABS: UnloadedWorkspaceTabs = { tabs: [], activeTabId: null };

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

/** Parses the stored project tabs. Skips invalid entries, and keeps only the first tab of each project. */
export function parseWorkspaceTabs(text: string | null): SavedWorkspaceTabs | null {
  const record = parseStoredRecord(text);
  if (!record) return null;
  const { tabs, projectIds, activeTabId } = record;
  let entries: unknown[] = [];
  if (Array.isArray(tabs)) {
    entries = tabs;
  } else if (Array.isArray(projectIds)) {
    // Earlier versions stored only the IDs of the projects.
    entries = projectIds.map((projectId) => ({ projectId }));
  }

  const tabsByProject = new Map<string, SavedWorkspaceTabs['tabs'][number]>();
  for (const entry of entries) {
    const tab = entry as { projectId?: unknown; conversationId?: unknown } | null;
    const projectId = getTextOrNull(tab?.projectId);
    if (!projectId || tabsByProject.has(projectId)) continue;
    const conversationId = getTextOrNull(tab?.conversationId);
    tabsByProject.set(projectId, { projectId, conversationId });
  }
  return {
    tabs: [...tabsByProject.values()],
    activeTabId: typeof activeTabId === 'string' ? activeTabId : null,
  };
}

/**
 * Returns the index for a new tab to the right of project `after`: 0 if `after` is null, or the end of the list if
 * `after` has no tab.
 */
const getInsertIndex = (ids: readonly unknown[], after: string | null | undefined) =>
  after === null ? 0 : ids.indexOf(after) + 1 || ids.length;

/**
 * If the projects of some saved tabs couldn't be loaded earlier, but are available now, adds these tabs at their old
 * positions.
 */
export function restoreTabsOfLoadedProjects<Project extends TabProject>(
  openTabs: Tabs<Project>,
  tabsWaitingForProject: UnloadedWorkspaceTabs['tabs'],
  loadedProjects: readonly Project[],
): WorkspaceTab<Project>[] {
  const newTabs = [...openTabs];
  for (const { projectId, conversationId, after } of tabsWaitingForProject) {
    const ids = newTabs.map(({ project }) => project?.id);
    const project = loadedProjects.find(({ id }) => id === projectId);
    if (!project || ids.includes(projectId)) continue;
    newTabs.splice(getInsertIndex(ids, after), 0, projectTab(project, conversationId));
  }
  return newTabs;
}

export const readWorkspaceTabs = (storage: WindowStorage | null) =>
  parseWorkspaceTabs(readStoredText(storage, WORKSPACE_TABS_KEY));

/** Saves the tabs, including those whose projects couldn't be loaded, so that these keep their positions. */
export function writeWorkspaceTabs(
  storage: WindowStorage | null,
  tabs: Tabs<TabProject>,
  activeTabId: string | null,
  unloaded: UnloadedWorkspaceTabs = NO_TABS,
): void {
  const savedTabs = tabs.flatMap(({ project, conversationId }) =>
    project?.id ? [{ projectId: project.id, conversationId }] : [],
  );
  for (const { after, ...tab } of unloaded.tabs) {
    const ids = savedTabs.map(({ projectId }) => projectId);
    if (!ids.includes(tab.projectId)) savedTabs.splice(getInsertIndex(ids, after), 0, tab);
  }
  const record: SavedWorkspaceTabs = {
    tabs: savedTabs,
    activeTabId: activeTabId ?? unloaded.activeTabId,
  };
  writeStoredText(storage, WORKSPACE_TABS_KEY, JSON.stringify(record));
}

/** Switches the active tab to another project, or to a new chat without a project. */
export function retargetActiveTab<Project extends TabProject>(
  tabs: Tabs<Project>,
  activeTabId: string | null,
  project: Project | null,
): WorkspaceTabs<Project> {
  if (!activeTabId || !tabs.some(({ id }) => id === activeTabId)) {
    return { tabs: [...tabs], activeTabId };
  }
  const newTab: WorkspaceTab<Project> = project
    ? projectTab(project)
    : { id: activeTabId, label: NEW_CHAT, project: null, conversationId: null };
  const belongsToProject = (tab: WorkspaceTab<Project>) =>
    project !== null && (tab.id === newTab.id || tab.project?.id === project.id);

  const newTabs: WorkspaceTab<Project>[] = [];
  for (const tab of tabs) {
    if (tab.id === activeTabId) newTabs.push(newTab);
    else if (!belongsToProject(tab)) newTabs.push(tab);
  }
  return { tabs: newTabs, activeTabId: newTab.id };
}

/** Replaces the content of a tab, which keeps its ID. If there is no tab with this ID, adds the new tab at the end. */
function replaceOrAddTab<Project extends TabProject>(
  tabs: Tabs<Project>,
  tabId: string,
  newTab: WorkspaceTab<Project>,
): WorkspaceTab<Project>[] {
  if (!tabs.some(({ id }) => id === tabId)) return [...tabs, newTab];
  return tabs.map((tab) => (tab.id === tabId ? { ...newTab, id: tabId } : tab));
}

/**
 * Adds a tab for the project `target` if it has none. The current project's tab stays active and remembers the open
 * chat. If no project is open, the tab of `target` becomes active.
 */
export function ensureProjectTab<Project extends TabProject>(
  tabs: Tabs<Project>,
  activeTabId: string | null,
  currentProject: Project | null,
  currentConversationId: string | null,
  target: Project,
): WorkspaceTabs<Project> {
  let newTabs = [...tabs];
  let newActiveTabId = projectTabId(target.id);
  if (currentProject) {
    newActiveTabId = activeTabId ?? projectTabId(currentProject.id);
    const currentTab = projectTab(currentProject, currentConversationId);
    newTabs = replaceOrAddTab(newTabs, newActiveTabId, currentTab);
  }
  const hasTargetTab = newTabs.some(({ project }) => project?.id === target.id);
  newTabs = hasTargetTab ? updateProjectInTabs(newTabs, target) : [...newTabs, projectTab(target)];
  return { tabs: newTabs, activeTabId: newActiveTabId };
}

export function closeWorkspaceTab<Project extends TabProject>(
  tabs: Tabs<Project>,
  activeTabId: string | null,
  closedId: string,
): WorkspaceTabs<Project> & { nextActiveTab: WorkspaceTab<Project> | null } {
  const closedIndex = tabs.findIndex(({ id }) => id === closedId);
  const remaining = tabs.filter((_, index) => index !== closedIndex);
  if (closedIndex === -1 || closedId !== activeTabId) {
    return { tabs: remaining, activeTabId, nextActiveTab: null };
  }
  const nextActiveTab = remaining[Math.max(closedIndex - 1, 0)] ?? null;
  return { tabs: remaining, activeTabId: nextActiveTab?.id ?? null, nextActiveTab };
}

/** Reorders the tabs. Keeps the old order if the new order doesn't contain every tab exactly once. */
export function reorderWorkspaceTabs<Project extends TabProject>(
  tabs: Tabs<Project>,
  order: readonly string[],
): WorkspaceTab<Project>[] {
  const ordered = [...new Set(order)].flatMap((id) => tabs.find((tab) => tab.id === id) ?? []);
  const isComplete = order.length === tabs.length && ordered.length === tabs.length;
  return isComplete ? ordered : [...tabs];
}

export function updateProjectInTabs<Project extends TabProject>(
  tabs: Tabs<Project>,
  project: Project,
): WorkspaceTab<Project>[] {
  return tabs.map((tab) =>
    tab.project?.id === project.id ? { ...tab, label: project.name, project } : tab,
  );
}

/** Stores which chat is open in the active tab. Does nothing if the tab belongs to a project other than `projectId`. */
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
