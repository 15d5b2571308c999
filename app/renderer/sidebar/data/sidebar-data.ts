import { createThrottle } from '../../../../base/common/throttle';
import { cloudApi } from '../../services/cloud/cloud-api';
import type {
  Conversation,
  ConversationStatus,
} from '../../services/cloud/conversations/conversation';
import { onCopyUsed } from '../../services/session/offline-read-cache';
import type { SidebarState } from '../sidebar-state';
import { createActivityMap } from './activity-map';
import { createFreshRuns } from './fresh-runs';
import { SIDEBAR_LISTS } from './noting-copies';
import { createPinQueue } from './pin-queue';
import { createProjectList } from './project-list';
import { expandedGroups, loadedConversationsOf } from './section-pages';
import { createSidebarSections } from './sidebar-sections';

/** Chats that end at the same time are one reason to read the list again. */
const STEP_MS = 100;
/** Until lists that could not be read, or that only a saved copy could give, are asked for again. */
const NEXT_TRY_MS = 10_000;
const LIST_PAGE = 100;

export interface SidebarInputs {
  activeProjectId: string | null;
  /** The groups that the user has folded, by project id. */
  collapsedProjects: Readonly<Record<string, boolean>>;
}

async function listAllProjectConversations(
  projectId: string,
  status?: ConversationStatus,
): Promise<Conversation[]> {
  const found: Conversation[] = [];
  for (;;) {
    const { conversations, total } = await cloudApi.listConversations({
      limit: LIST_PAGE,
      offset: found.length,
      status,
      projectId,
    });
    found.push(...conversations);
    if (conversations.length === 0 || found.length >= total) return found;
  }
}

/** All that the sidebar knows, for as long as it is mounted. */
export function createSidebarData(inputs: () => SidebarInputs) {
  const activeProjectId = () => inputs().activeProjectId;
  const projects = createProjectList();
  const sections = createSidebarSections(activeProjectId, projects.setCounts);
  const groups = () =>
    expandedGroups(projects.getSnapshot().projects, inputs().collapsedProjects, activeProjectId());

  let isListWanted = false;
  let readsOfAll = 0;
  /** Lets a reading under way come to its end: else steady news would keep all of them from it. */
  const reads = createFreshRuns(async () => {
    if (isListWanted) {
      isListWanted = false;
      await projects.loadProjects({ fresh: true });
    }
    readsOfAll++;
    await sections.refresh(groups());
  });
  const readSoon = createThrottle(STEP_MS, () => void reads.fresh());
  const activity = createActivityMap(
    () => loadedConversationsOf(sections.getSnapshot().sections).map(({ id }) => id),
    readSoon.ask,
  );

  const refreshSidebar = (keys = groups()) => sections.refresh(keys);
  const refreshConversationGroup = (key: string) => sections.refresh([key]);
  const loadConversationGroup = (key: string, { append = false } = {}) =>
    append ? sections.loadMore(key) : sections.refresh([key]);

  /** A list that has just brought a project has its chats read in the same moment, with all others. */
  const areAllRead = async (): Promise<boolean> => {
    const before = readsOfAll;
    await new Promise((resolve) => setTimeout(resolve));
    return readsOfAll > before;
  };
  const isRead = (key: string): boolean => {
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
      if (isRead(key) || (await areAllRead()) || isRead(key)) return;
      await sections.refresh([key]);
    },
    async loadExpandedConversationGroup(key) {
      if (!(await areAllRead())) await sections.refresh(key ? [key] : []);
    },
    ...createPinQueue(sections, activeProjectId, groups),
    removeConversationFromSidebar: ({ id }) => sections.removeConversation(id),
    removeProjectFromSidebar(id) {
      projects.removeProject(id);
      sections.removeGroup(id);
    },
    listAllProjectConversations,
  } satisfies Partial<SidebarState>;

  const readEverything = (): void => {
    isListWanted = true;
    void reads.fresh();
  };
  const readAgain = createThrottle(NEXT_TRY_MS, readEverything);
  const askAfterFailure = () => {
    const { projectsLoadFailed } = projects.getSnapshot();
    const lists = Object.values(sections.getSnapshot().sections);
    if (projectsLoadFailed || lists.some(({ error }) => error)) readAgain.ask();
  };

  return {
    projects,
    sections,
    activity,
    operations,
    readEverything,

    follow(): () => void {
      const unfollow = activity.follow();
      const stopAsking = [
        onCopyUsed((path) => {
          if (SIDEBAR_LISTS.test(path)) readAgain.ask();
        }),
        projects.subscribe(askAfterFailure),
        sections.subscribe(askAfterFailure),
      ];
      return () => {
        unfollow();
        for (const stop of stopAsking) stop();
        readAgain.stop();
        readSoon.stop();
        sections.invalidate();
      };
    },
  };
}
