/*
 * Connects the sidebar's store to React. The store is created once per mount; the component
 * subscribes to its lists, projects and marks, lays newer titles over the lists, and returns them
 * together with the store's operations. In the other direction, effects tell the store when to
 * load and which chats are listed or running. React runs these effects in the order they are
 * written, so the store already follows its own failures when the first load starts.
 */
import { useEffect, useMemo, useRef, useState, useSyncExternalStore } from 'react';
import { useLatest } from '../../kit/use-latest';
import { useOnAuthRecovered } from '../../services/session/on-auth-recovered';
import type { SidebarState } from '../sidebar-state';
import {
  emptySectionState,
  expandedGroups,
  listLoadedConversations,
  PINNED,
} from './section-pages';
import { createSidebarStore, type SidebarInputs } from './sidebar-data';
import { useSidebarTitleOverlay } from './title-overlay';

export interface SidebarStateInputs extends SidebarInputs {
  activeConversationId: string | null;
  activeConversationBusy: boolean;
  /** All lists are loaded again when this number changes. */
  sidebarRefreshKey: number;
}

/**
 * One object for all renders, so that an empty pinned list doesn't look like a change each time.
 */
const NOTHING_PINNED = emptySectionState();

/**
 * Loads the user's projects and chats, and keeps them up to date. Used once, by the sidebar of the signed-in account.
 */
export function useSidebarState({
  activeProjectId,
  collapsedProjects,
  activeConversationId,
  activeConversationBusy,
  sidebarRefreshKey,
}: SidebarStateInputs): SidebarState {
  // The store outlives many renders, so it gets a function that reads the latest inputs instead of
  // the values of the first render.
  const inputs = useLatest<SidebarInputs>({ activeProjectId, collapsedProjects });
  const [data] = useState(() => createSidebarStore(inputs));
  const { projects, sections, activity, operations, readEverything, follow } = data;
  const chatLists = useSyncExternalStore(sections.subscribe, sections.getSnapshot);
  const projectList = useSyncExternalStore(projects.subscribe, projects.getSnapshot);
  const busyMap = useSyncExternalStore(activity.subscribe, activity.getSnapshot);
  const { awaiting } = activity;
  const awaitingMap = useSyncExternalStore(awaiting.subscribe, awaiting.getSnapshot);
  const titledSections = useSidebarTitleOverlay(chatLists.sections);
  const loadedConversations = useMemo(
    () => listLoadedConversations(titledSections),
    [titledSections],
  );

  // `follow` returns its own cleanup, which stops the subscriptions and timers and outdates
  // running requests on unmount.
  useEffect(follow, [follow]);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the key changes when the lists are outdated
  useEffect(readEverything, [readEverything, sidebarRefreshKey]);
  useOnAuthRecovered(readEverything);

  // Starts with the current project, because the first full load already covers it. Only a later
  // change loads a group from here.
  const readProjectId = useRef(activeProjectId);
  useEffect(() => {
    if (readProjectId.current === activeProjectId) return;
    readProjectId.current = activeProjectId;
    void operations.loadExpandedConversationGroup(activeProjectId ?? undefined);
  }, [operations, activeProjectId]);

  useEffect(() => activity.listed(loadedConversations), [activity, loadedConversations]);
  // The chat last reported as busy. For a chat `x`, a first false is ignored, as the ref holds
  // null. True marks `x` as running and stores it, and the next false then matches the ref and
  // marks `x` as finished.
  const busyId = useRef<string | null>(null);
  useEffect(() => {
    // While a chat is loading, `activeConversationBusy` may be false although the chat is running. So only trust false
    // once the chat has loaded.
    const isKnown = activeConversationBusy || busyId.current === activeConversationId;
    // Set after `isKnown` was computed, which needs the value from the previous run.
    busyId.current = activeConversationBusy ? activeConversationId : null;
    if (activeConversationId && isKnown) {
      activity.setRunning(activeConversationId, activeConversationBusy);
    }
  }, [activity, activeConversationId, activeConversationBusy]);

  const [pinned, projectConversationStates] = useMemo(() => {
    const { [PINNED]: first, ...groups } = titledSections;
    return [first, groups];
  }, [titledSections]);
  const expandedProjectIds = useMemo(
    () => expandedGroups(projectList.projects, collapsedProjects, activeProjectId),
    [projectList.projects, collapsedProjects, activeProjectId],
  );
  // Right after a change of project, the store may still hold the pinned chats of the previous
  // one. They are hidden until the scope matches.
  const pinnedState = (chatLists.pinnedScope === activeProjectId && pinned) || NOTHING_PINNED;
  return {
    ...operations,
    ...projectList,
    pinnedState,
    pinnedConversations: pinnedState.conversations,
    projectConversationStates,
    loadedConversations,
    busyMap,
    awaitingMap,
    expandedProjectIds,
  };
}
