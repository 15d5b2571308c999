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
  restartHistory,
  subscribeToNavigation,
  syncHistoryIndex,
} from '../../services/navigation/route-history';
import { writeSelectedProjectId } from '../../services/navigation/selected-project';
import { createSnapshotStore } from '../../services/snapshot-store';
import {
  comeBackTo,
  followAddress,
  type Selection,
  type SelectionStep,
  startSelection,
} from './selection';

/** Where an account was last; the address says so until the next one goes elsewhere. */
let lastPlace: { userId: string; path: string } | null = null;

const isLeftByAnother = (userId: string | null, path: string) =>
  userId !== null && lastPlace !== null && lastPlace.userId !== userId && lastPlace.path === path;

/** Holds the selection of one account, and keeps the address and the stored project to it. */
export class SelectionOwner {
  private readonly selection;
  private readonly history;
  private readonly firstRoute: string;
  /** By their number in the history: the address of a new chat does not say in which project it begins. */
  private readonly projectsOfPlaces = new Map<number, Project>();

  constructor(private readonly userId: string | null) {
    ensureHistoryIndex();
    // An invitation is for whoever signs in.
    if (isLeftByAnother(userId, currentRoutePath()) && !isInviteRoute()) restartHistory('/');
    const current = currentRoutePath();
    const route = restoreDesktopRoute(userId, current);
    if (route !== current) replaceRoute(route);
    this.firstRoute = currentRoutePath();
    this.selection = createSnapshotStore(startSelection(parseAppRoute(route)));
    this.history = createSnapshotStore<HistoryControls>(readHistoryControls());
  }

  get current(): Selection {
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

  /** Follows the address until the returned function is called. */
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
      const known = isReturn && this.projectsOfPlaces.get(readHistoryIndex());
      this.take((current) => {
        const selection = known ? comeBackTo(current, known) : current;
        return followAddress(selection, parseAppRoute(path));
      });
    };
    // Nobody heard of what changed before the first screen was drawn.
    if (currentRoutePath() === this.firstRoute) this.rememberPlace(this.firstRoute);
    else follow();
    return subscribeToNavigation(follow);
  };

  /** First the selection, then the address, which finds it as it is to be; then what is stored. */
  take(step: (selection: Selection) => SelectionStep): void {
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
    const place = readHistoryIndex();
    if (selection.project) this.projectsOfPlaces.set(place, selection.project);
    else this.projectsOfPlaces.delete(place);
  }

  /** Nobody is led back into a project that he has no more. */
  keepProjects(projects: readonly Project[]): void {
    for (const [place, { id }] of this.projectsOfPlaces) {
      if (!projects.some((project) => project.id === id)) this.projectsOfPlaces.delete(place);
    }
  }

  private rememberPlace(path: string): void {
    if (this.userId) lastPlace = { userId: this.userId, path };
    rememberDesktopRoute(this.userId, path);
  }
}
