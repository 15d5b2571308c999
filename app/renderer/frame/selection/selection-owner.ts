import type { Project } from '../../services/cloud/projects/project';
import { parseAppRoute } from '../../services/navigation/app-route';
import { rememberDesktopRoute, restoreDesktopRoute } from '../../services/navigation/desktop-route';
import {
  currentRoutePath,
  dispatchNavigationEvent,
  ensureHistoryIndex,
  type HistoryControls,
  isInviteRoute,
  navigateTo,
  readHistoryControls,
  readHistoryIndex,
  replaceRoute,
  resetNavigationHistory,
  subscribeToNavigation,
  syncHistoryIndex,
} from '../../services/navigation/route-history';
import { writeSelectedProjectId } from '../../services/navigation/selected-project';
import { createSnapshotStore } from '../../services/snapshot-store';
import {
  createSelectionForRoute,
  getSelectionAfterBackOrForward,
  getSelectionAfterReturningToProject,
  type SelectedChatAndProject,
  type SelectionWithRoute,
} from './selection';

/**
 * The address that was last open in this window, and the account that opened it. Another user who signs in doesn't
 * start at this address.
 */
let lastPlace: { userId: string; path: string } | null = null;

const wasLeftByAnotherAccount = (userId: string | null, path: string) =>
  userId !== null && lastPlace !== null && lastPlace.userId !== userId && lastPlace.path === path;

/**
 * Manages which chat and project an account has open, and updates the window's address and the stored project to match.
 */
export class SelectionStore {
  private readonly selection;
  private readonly history;
  private readonly firstRoute: string;
  /**
   * The project of each history entry, by the entry's index. It is stored here because the address of a new chat
   * doesn't contain its project.
   */
  private readonly projectsByHistoryIndex = new Map<number, Project>();

  constructor(private readonly userId: string | null) {
    ensureHistoryIndex();
    // If the current URL belongs to another account, starts on the home page instead. An invitation's URL is kept,
    // because the invitation is meant for the user who signs in.
    if (wasLeftByAnotherAccount(userId, currentRoutePath()) && !isInviteRoute())
      resetNavigationHistory('/');
    const current = currentRoutePath();
    const route = restoreDesktopRoute(userId, current);
    if (route !== current) replaceRoute(route);
    this.firstRoute = currentRoutePath();
    this.selection = createSnapshotStore(createSelectionForRoute(parseAppRoute(route)));
    this.history = createSnapshotStore<HistoryControls>(readHistoryControls());
  }

  get current(): SelectedChatAndProject {
    return this.selection.getSnapshot();
  }

  getSelection = () => this.selection.getSnapshot();
  getHistoryControls = () => this.history.getSnapshot();

  subscribe = (listener: () => void) => {
    const ends = [this.selection.subscribe(listener), this.history.subscribe(listener)];
    return () => {
      for (const end of ends) end();
    };
  };

  /** Updates the selection whenever the address changes. Returns a function that stops this. */
  followAddress = () => {
    const follow = (event?: Event) => {
      syncHistoryIndex();
      const controls = readHistoryControls();
      this.history.publish((known) =>
        known.canNavigateBack === controls.canNavigateBack &&
        known.canNavigateForward === controls.canNavigateForward
          ? known
          : controls,
      );
      const path = currentRoutePath();
      this.rememberPlace(path);
      const isReturn = event?.type === 'popstate';
      const knownProject = isReturn && this.projectsByHistoryIndex.get(readHistoryIndex());
      this.applyChange((current) => {
        const selection = knownProject
          ? getSelectionAfterReturningToProject(current, knownProject)
          : current;
        return getSelectionAfterBackOrForward(selection, parseAppRoute(path));
      });
    };
    if (currentRoutePath() === this.firstRoute) this.rememberPlace(this.firstRoute);
    else follow();
    return subscribeToNavigation(follow);
  };

  /**
   * Changes the selection first, and then the address and the stored project. Functions that react to the new address
   * need the new selection.
   */
  applyChange(step: (selection: SelectedChatAndProject) => SelectionWithRoute): void {
    const before = this.current;
    const { selection, route, isPlaceGone } = step(before);
    this.selection.publish(selection);
    if (route !== undefined && isPlaceGone) {
      replaceRoute(route);
      dispatchNavigationEvent();
    } else if (route !== undefined) {
      navigateTo(route);
    }
    if (selection.project?.id !== before.project?.id) {
      writeSelectedProjectId(selection.project?.id ?? null);
    }
    const historyIndex = readHistoryIndex();
    if (selection.project) this.projectsByHistoryIndex.set(historyIndex, selection.project);
    else this.projectsByHistoryIndex.delete(historyIndex);
  }

  forgetLostProjects(availableProjects: readonly Project[]): void {
    for (const [place, { id }] of this.projectsByHistoryIndex) {
      if (!availableProjects.some((project) => project.id === id))
        this.projectsByHistoryIndex.delete(place);
    }
  }

  private rememberPlace(path: string): void {
    if (this.userId) lastPlace = { userId: this.userId, path };
    rememberDesktopRoute(this.userId, path);
  }
}
