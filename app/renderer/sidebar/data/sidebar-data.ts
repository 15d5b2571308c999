import { createThrottle } from '../../../../base/common/throttle';
import { cloudApi } from '../../services/cloud/cloud-api';
import type {
  Conversation,
  ConversationStatus,
} from '../../services/cloud/conversations/conversation';
import { onResponseFromOfflineCache } from '../../services/session/offline-read-cache';
import type { SidebarState } from '../sidebar-state';
import { SIDEBAR_REQUESTS } from './detect-saved-copy';
import { createNonOverlappingRunner } from './non-overlapping-runner';
import { createPinnedChatSaver } from './pin-queue';
import { createProjectListStore } from './project-list';
import { createRunningChatsTracker } from './running-chats-tracker';
import { expandedGroups, listLoadedConversations } from './section-pages';
import { createSidebarSectionStore } from './sidebar-sections';

/**
 * The delay before the lists are loaded again after a chat has finished. If other chats finish during that time, one
 * request is enough for all of them.
 */
const REFRESH_DELAY_MS = 100;
/** The delay before lists are loaded again after an error, or after a saved copy was used. */
const RETRY_DELAY_MS = 10_000;
const LIST_PAGE_SIZE = 100;

export interface SidebarInputs {
  activeProjectId: string | null;
  /** Whether the user has collapsed a group, by project ID. */
  collapsedProjects: Readonly<Record<string, boolean>>;
}

/** Loads all chats of a project, with several requests if necessary. */
async function listAllProjectConversations(
  projectId: string,
  status?: ConversationStatus,
): Promise<Conversation[]> {
  const loadedChats: Conversation[] = [];
  for (;;) {
    const { conversations, total } = await cloudApi.listConversations({
      limit: LIST_PAGE_SIZE,
      offset: loadedChats.length,
      status,
      projectId,
    });
    loadedChats.push(...conversations);
    if (conversations.length === 0 || loadedChats.length >= total) return loadedChats;
  }
}

/** Creates the sidebar's data and the operations on it. They exist as long as the sidebar is mounted. */
export function createSidebarStore(getInputs: () => SidebarInputs) {
  const activeProjectId = () => getInputs().activeProjectId;
  const projects = createProjectListStore();
  const sections = createSidebarSectionStore(activeProjectId, projects.setCounts);
  const groups = () =>
    expandedGroups(
      projects.getSnapshot().projects,
      getInputs().collapsedProjects,
      activeProjectId(),
    );

  let needsProjectList = false;
  let fullReadCount = 0;
  /**
   * Loads all lists, one run at a time. Canceling a running request for each new event could keep the lists from ever
   * loading.
   */
  const refreshes = createNonOverlappingRunner(async () => {
    if (needsProjectList) {
      needsProjectList = false;
      await projects.loadProjects({ fresh: true });
    }
    fullReadCount++;
    await sections.refresh(groups());
  });
  const scheduledRefresh = createThrottle(REFRESH_DELAY_MS, () => void refreshes.fresh());
  const activity = createRunningChatsTracker(
    () => listLoadedConversations(sections.getSnapshot().sections).map(({ id }) => id),
    scheduledRefresh.ask,
  );

  const refreshSidebar = (keys = groups()) => sections.refresh(keys);
  const refreshConversationGroup = (key: string) => sections.refresh([key]);
  const loadConversationGroup = (key: string, { append = false } = {}) =>
    append ? sections.loadMore(key) : sections.refresh([key]);

  const isFullReadStarted = async (): Promise<boolean> => {
    const countBefore = fullReadCount;
    await new Promise((resolve) => setTimeout(resolve));
    return fullReadCount > countBefore;
  };
  const isLoadedOrLoading = (key: string): boolean => {
    const state = sections.getSnapshot().sections[key];
    return Boolean(state?.hasLoadedConversations || state?.isLoading);
  };

  const operations = {
    loadProjects: projects.loadProjects,
    updateLinkedProject: projects.updateLinkedProject,
    refreshSidebar,
    retryPinnedRead: () => sections.refresh(groups()),
    refreshConversationGroup,
    loadConversationGroup,
    loadMorePinnedConversations: () => sections.loadMore('pinned'),
    async ensureConversationGroupLoaded(key) {
      if (isLoadedOrLoading(key)) return;
      const willBeLoaded = await isFullReadStarted();
      if (willBeLoaded || isLoadedOrLoading(key)) return;
      await sections.refresh([key]);
    },
    async loadExpandedConversationGroup(key) {
      const willBeLoaded = await isFullReadStarted();
      if (!willBeLoaded) await sections.refresh(key ? [key] : []);
    },
    ...createPinnedChatSaver(sections, activeProjectId, groups),
    removeConversationFromSidebar: ({ id }) => sections.removeConversation(id),
    removeProjectFromSidebar(id) {
      projects.removeProject(id);
      sections.removeGroup(id);
    },
    listAllProjectConversations,
  } satisfies Partial<SidebarState>;

  const readEverything = (): void => {
    needsProjectList = true;
    void refreshes.fresh();
  };
  const retries = createThrottle(RETRY_DELAY_MS, readEverything);
  const retryAfterFailure = () => {
    const { projectsLoadFailed } = projects.getSnapshot();
    const lists = sections.getSnapshot().sections;
    // Only checks the lists that would be loaded again. The list of a removed project would keep its error forever.
    const hasFailedList = ['pinned', ...groups()].some((key) => lists[key]?.error);
    if (projectsLoadFailed || hasFailedList) retries.ask();
  };

  return {
    projects,
    sections,
    activity,
    operations,
    readEverything,

    follow(): () => void {
      const stopActivity = activity.follow();
      const unsubscribers = [
        onResponseFromOfflineCache((path) => {
          if (SIDEBAR_REQUESTS.test(path)) retries.ask();
        }),
        projects.subscribe(retryAfterFailure),
        sections.subscribe(retryAfterFailure),
      ];
      return () => {
        stopActivity();
        for (const stop of unsubscribers) stop();
        retries.stop();
        scheduledRefresh.stop();
        sections.invalidate();
      };
    },
  };
}
