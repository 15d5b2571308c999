import type { QueryClient } from '@tanstack/react-query';
import { readCachedConversation } from '../../conversation/records/conversation-metadata';
import type { Project } from '../../services/cloud/projects/project';
import { getWindowStorage } from '../../services/navigation/window-storage';
import {
  closeWorkspaceTab,
  ensureProjectTab,
  projectTab,
  projectTabId,
  readWorkspaceTabs,
  recordActiveTabConversation,
  reorderWorkspaceTabs,
  restoreTabsOfLoadedProjects,
  retargetActiveTab,
  type UnloadedWorkspaceTabs,
  updateProjectInTabs,
  type WorkspaceTab,
  type WorkspaceTabs,
  writeWorkspaceTabs,
} from '../../services/navigation/workspace-tabs';
import { getProjectQuery } from '../../services/placement/project-query';
import { createSnapshotStore } from '../../services/snapshot-store';
import type { ConversationActions } from './conversation-actions';
import { getSelectionForProjectConversation } from './selection';
import type { SelectionStore } from './selection-owner';

/** The status codes with which the service responds if the user has no access to a project. */
const GONE_STATUSES: readonly unknown[] = [403, 404];

const storage = () => getWindowStorage('localStorage');

/** Manages the project tabs of one account. */
export class WorkspaceTabsStore {
  private readonly tabs = createSnapshotStore<WorkspaceTabs<Project>>({
    tabs: [],
    activeTabId: null,
  });
  /**
   * The stored tabs whose projects couldn't be loaded yet. Null until the stored tabs have been read. Until then, no
   * tabs may be written, because they would overwrite the stored ones.
   */
  private unread: UnloadedWorkspaceTabs | null = null;
  private listed: readonly Project[] = [];

  constructor(
    private readonly client: QueryClient,
    private readonly selection: SelectionStore,
    private readonly actions: Pick<
      ConversationActions,
      'selectProject' | 'restoreProjectConversation'
    >,
  ) {}

  getTabs = () => this.tabs.getSnapshot();
  subscribe = (listener: () => void) => this.tabs.subscribe(listener);

  hasSavedTabs = () => (readWorkspaceTabs(storage())?.tabs.length ?? 0) > 0;

  async restore(): Promise<void> {
    const saved = readWorkspaceTabs(storage()) ?? { tabs: [], activeTabId: null };
    const unread = new Set<unknown>();
    const loadedTabs = await Promise.all(
      saved.tabs.map(async (tab): Promise<WorkspaceTab<Project>[]> => {
        try {
          const project = await this.client.fetchQuery(getProjectQuery(tab.projectId));
          return [projectTab(project, tab.conversationId)];
        } catch (error) {
          const { status } = (error ?? {}) as { status?: unknown };
          if (!GONE_STATUSES.includes(status)) unread.add(tab);
          return [];
        }
      }),
    );
    if (this.unread) return;
    const { tabs: opened, activeTabId } = this.getTabs();
    const isOpened = ({ id }: WorkspaceTab) => opened.some((tab) => tab.id === id);
    const tabs = [...loadedTabs.flat().filter((tab) => !isOpened(tab)), ...opened];
    this.unread = {
      tabs: saved.tabs.flatMap((tab, index) =>
        unread.has(tab) ? { ...tab, after: saved.tabs[index - 1]?.projectId ?? null } : [],
      ),
      activeTabId: saved.activeTabId,
    };
    const ids = [
      ...tabs.map(({ id }) => id),
      ...this.unread.tabs.map(({ projectId }) => projectTabId(projectId)),
    ];
    const active = activeTabId ?? ids.find((id) => id === saved.activeTabId);
    this.updateTabs({ tabs, activeTabId: active ?? tabs[0]?.id ?? null });
    this.restoreUnreadTabs();
  }

  selectTab = (id: string): void => {
    const tab = this.getTabs().tabs.find((candidate) => candidate.id === id);
    if (!tab) return;
    this.updateTabs({ ...this.getTabs(), activeTabId: id });
    this.openTab(tab);
  };

  closeTab = (id: string): void => {
    const nextTab = this.removeTab(id);
    if (nextTab) this.openTab(nextTab);
  };

  /**
   * Closes the tabs of projects that the user can no longer access. If one of these projects was open, opens the next
   * tab.
   */
  projectsChanged(projects: readonly Project[]): void {
    const lostProjects = this.listed.filter(
      ({ id }) => !projects.some((project) => project.id === id),
    );
    this.listed = projects;
    for (const { id } of lostProjects) {
      const nextTab = this.removeTab(projectTabId(id));
      if (nextTab && this.wasLostProjectOpen(id)) this.openTab(nextTab);
    }
    this.restoreUnreadTabs();
  }

  /** Opens a tab for a project, next to the tab of the current project. */
  openProjectTab = (project: Project): void => {
    const { tabs, activeTabId } = this.getTabs();
    const { project: current, conversationId } = this.selection.current;
    const open = readCachedConversation(this.client, conversationId);
    const belongsToCurrentProject = !open || open.project_id === current?.id;
    const tabConversationId = belongsToCurrentProject
      ? conversationId
      : (tabs.find(({ id }) => id === activeTabId)?.conversationId ?? null);
    this.updateTabs(ensureProjectTab(tabs, activeTabId, current, tabConversationId, project));
    if (!current) this.actions.selectProject(project);
  };

  selectProjectInActiveTab = (project: Project): void => {
    const { tabs, activeTabId } = this.getTabs();
    this.updateTabs(retargetActiveTab(tabs, activeTabId, project));
    this.actions.restoreProjectConversation(project);
  };

  /** Activates the tab of the selected project after the user has gone back or forward, or has opened a link. */
  followSelection(): void {
    const { project } = this.selection.current;
    const { tabs, activeTabId } = this.getTabs();
    const tab = tabs.find(({ id }) => id === projectTabId(project?.id ?? ''));
    if (!project || !activeTabId || tab?.id === activeTabId) return;
    this.updateTabs(
      tab ? { tabs, activeTabId: tab.id } : retargetActiveTab(tabs, activeTabId, project),
    );
  }

  reorderTabs = (order: string[]): void => {
    const { tabs, activeTabId } = this.getTabs();
    this.updateTabs({ tabs: reorderWorkspaceTabs(tabs, order), activeTabId });
  };

  updateProject = (project: Project): void => {
    const { tabs, activeTabId } = this.getTabs();
    this.updateTabs({ tabs: updateProjectInTabs(tabs, project), activeTabId });
  };

  /**
   * Stores the open chat in the active tab. `projectId` is the chat's project or, if no chat is open, the selected
   * project.
   */
  recordConversation(projectId: string | null | undefined, conversationId: string | null): void {
    const { tabs, activeTabId } = this.getTabs();
    const recorded = recordActiveTabConversation(tabs, activeTabId, projectId, conversationId);
    if (recorded !== tabs) this.updateTabs({ tabs: [...recorded], activeTabId });
  }

  /** Restores stored tabs whose projects are available now, but couldn't be loaded at startup. */
  private restoreUnreadTabs(): void {
    const { unread, listed } = this;
    const left = unread?.tabs.filter(({ projectId }) => !listed.some(({ id }) => id === projectId));
    if (!unread || !left || left.length === unread.tabs.length) return;
    this.unread = { ...unread, tabs: left };
    const { tabs, activeTabId } = this.getTabs();
    this.updateTabs({
      tabs: restoreTabsOfLoadedProjects(tabs, unread.tabs, listed),
      activeTabId,
    });
  }

  /** Removes a tab. Returns the newly active tab if the removed one was active, else null. */
  private removeTab(id: string): WorkspaceTab<Project> | null {
    const { tabs, activeTabId } = this.getTabs();
    if (!tabs.some((tab) => tab.id === id)) return null;
    const { nextActiveTab, ...left } = closeWorkspaceTab(tabs, activeTabId, id);
    this.updateTabs(left);
    return nextActiveTab;
  }

  /**
   * Returns whether the project to which the user has lost access was open. If no project is selected, this returns
   * true, because losing access to the open project clears the selection.
   */
  private wasLostProjectOpen(projectId: string): boolean {
    const { page, project, conversationId } = this.selection.current;
    const currentId = conversationId
      ? readCachedConversation(this.client, conversationId)?.project_id
      : (project?.id ?? projectId);
    return page === 'home' && currentId === projectId;
  }

  private openTab({ project, conversationId }: WorkspaceTab<Project>): void {
    if (conversationId) {
      this.selection.applyChange((selection) =>
        getSelectionForProjectConversation(selection, project, conversationId),
      );
    } else {
      this.actions.selectProject(project);
    }
  }

  private updateTabs(next: WorkspaceTabs<Project>): void {
    this.tabs.publish(next);
    if (this.unread) writeWorkspaceTabs(storage(), next.tabs, next.activeTabId, this.unread);
  }
}
