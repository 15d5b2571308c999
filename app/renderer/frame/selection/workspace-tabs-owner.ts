import type { QueryClient } from '@tanstack/react-query';
import { readCachedConversation } from '../../conversation/records/conversation-metadata';
import type { Project } from '../../services/cloud/projects/project';
import { windowStorage } from '../../services/navigation/window-storage';
import {
  addReadTabs,
  closeWorkspaceTab,
  ensureProjectTab,
  projectTab,
  projectTabId,
  readWorkspaceTabs,
  recordActiveTabConversation,
  reorderWorkspaceTabs,
  retargetActiveTab,
  type UnreadWorkspaceTabs,
  updateProjectInTabs,
  type WorkspaceTab,
  type WorkspaceTabs,
  writeWorkspaceTabs,
} from '../../services/navigation/workspace-tabs';
import { projectQuery } from '../../services/placement/project-query';
import { createSnapshotStore } from '../../services/snapshot-store';
import type { ConversationActions } from './conversation-actions';
import { openProjectConversation } from './selection';
import type { SelectionOwner } from './selection-owner';

/** The service is certain that the user has no such project. */
const GONE_STATUSES: readonly unknown[] = [403, 404];

const storage = () => windowStorage('localStorage');

/** The projects' tabs over the window, of one account. */
export class WorkspaceTabsOwner {
  private readonly tabs = createSnapshotStore<WorkspaceTabs<Project>>({
    tabs: [],
    activeTabId: null,
  });
  /** Null until the stored tabs are back; only then is anything stored over them. */
  private unread: UnreadWorkspaceTabs | null = null;
  private listed: readonly Project[] = [];

  constructor(
    private readonly client: QueryClient,
    private readonly selection: SelectionOwner,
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
    const found = await Promise.all(
      saved.tabs.map(async (tab): Promise<WorkspaceTab<Project>[]> => {
        try {
          const project = await this.client.fetchQuery(projectQuery(tab.projectId));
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
    const tabs = [...found.flat().filter((tab) => !isOpened(tab)), ...opened];
    this.unread = {
      tabs: saved.tabs.flatMap((tab, place) =>
        unread.has(tab) ? { ...tab, after: saved.tabs[place - 1]?.projectId ?? null } : [],
      ),
      activeTabId: saved.activeTabId,
    };
    const ids = [
      ...tabs.map(({ id }) => id),
      ...this.unread.tabs.map(({ projectId }) => projectTabId(projectId)),
    ];
    const active = activeTabId ?? ids.find((id) => id === saved.activeTabId);
    this.change({ tabs, activeTabId: active ?? tabs[0]?.id ?? null });
    this.takeUnread();
  }

  selectTab = (id: string): void => {
    const tab = this.getTabs().tabs.find((candidate) => candidate.id === id);
    if (!tab) return;
    this.change({ ...this.getTabs(), activeTabId: id });
    this.openTab(tab);
  };

  closeTab = (id: string): void => {
    const next = this.removeTab(id);
    if (next) this.openTab(next);
  };

  /** A project that the user has no more takes its tab along. Whoever is elsewhere stays there. */
  projectsChanged(projects: readonly Project[]): void {
    const gone = this.listed.filter(({ id }) => !projects.some((project) => project.id === id));
    this.listed = projects;
    for (const { id } of gone) {
      const next = this.removeTab(projectTabId(id));
      if (next && this.isUserIn(id)) this.openTab(next);
    }
    this.takeUnread();
  }

  /** Beside the project that the user is in. */
  openProjectTab = (project: Project): void => {
    const { tabs, activeTabId } = this.getTabs();
    const { project: current, conversationId } = this.selection.current;
    const open = readCachedConversation(this.client, conversationId);
    // The open chat may be of a project that is not selected yet: then the tab keeps its own.
    const isOfCurrent = !open || open.project_id === current?.id;
    const kept = isOfCurrent
      ? conversationId
      : (tabs.find(({ id }) => id === activeTabId)?.conversationId ?? null);
    this.change(ensureProjectTab(tabs, activeTabId, current, kept, project));
    if (!current) this.actions.selectProject(project);
  };

  selectProjectInActiveTab = (project: Project): void => {
    const { tabs, activeTabId } = this.getTabs();
    this.change(retargetActiveTab(tabs, activeTabId, project));
    this.actions.restoreProjectConversation(project);
  };

  /** The user may have come to a project by an address, or back through the history. */
  followSelection(): void {
    const { project } = this.selection.current;
    const { tabs, activeTabId } = this.getTabs();
    const tab = tabs.find(({ id }) => id === projectTabId(project?.id ?? ''));
    if (!project || !activeTabId || tab?.id === activeTabId) return;
    this.change(
      tab ? { tabs, activeTabId: tab.id } : retargetActiveTab(tabs, activeTabId, project),
    );
  }

  reorderTabs = (order: string[]): void => {
    const { tabs, activeTabId } = this.getTabs();
    this.change({ tabs: reorderWorkspaceTabs(tabs, order), activeTabId });
  };

  updateProject = (project: Project): void => {
    const { tabs, activeTabId } = this.getTabs();
    this.change({ tabs: updateProjectInTabs(tabs, project), activeTabId });
  };

  /** `projectId` is the open conversation's own, or the selected one's when none is open. */
  recordConversation(projectId: string | null | undefined, conversationId: string | null): void {
    const { tabs, activeTabId } = this.getTabs();
    const recorded = recordActiveTabConversation(tabs, activeTabId, projectId, conversationId);
    if (recorded !== tabs) this.change({ tabs: [...recorded], activeTabId });
  }

  /** What the service did not answer in time comes with the list of projects. */
  private takeUnread(): void {
    const { unread, listed } = this;
    const left = unread?.tabs.filter(({ projectId }) => !listed.some(({ id }) => id === projectId));
    if (!unread || !left || left.length === unread.tabs.length) return;
    this.unread = { ...unread, tabs: left };
    const { tabs, activeTabId } = this.getTabs();
    this.change({ tabs: addReadTabs(tabs, unread.tabs, listed), activeTabId });
  }

  /** Answers the tab that is the active one instead, if it was that. */
  private removeTab(id: string): WorkspaceTab<Project> | null {
    const { tabs, activeTabId } = this.getTabs();
    if (!tabs.some((tab) => tab.id === id)) return null;
    const { nextActiveTab, ...left } = closeWorkspaceTab(tabs, activeTabId, id);
    this.change(left);
    return nextActiveTab;
  }

  /** The selection may have lost a project that is gone before its tab does. */
  private isUserIn(projectId: string): boolean {
    const { page, project, conversationId } = this.selection.current;
    const currentId = conversationId
      ? readCachedConversation(this.client, conversationId)?.project_id
      : (project?.id ?? projectId);
    return page === 'home' && currentId === projectId;
  }

  private openTab({ project, conversationId }: WorkspaceTab<Project>): void {
    if (conversationId) {
      this.selection.take((selection) =>
        openProjectConversation(selection, project, conversationId),
      );
    } else {
      this.actions.selectProject(project);
    }
  }

  private change(next: WorkspaceTabs<Project>): void {
    this.tabs.publish(next);
    if (this.unread) writeWorkspaceTabs(storage(), next.tabs, next.activeTabId, this.unread);
  }
}
