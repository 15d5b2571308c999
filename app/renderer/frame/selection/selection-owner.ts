import { parseAppRoute } from '../../services/navigation/app-route';
import { rememberDesktopRoute, restoreDesktopRoute } from '../../services/navigation/desktop-route';
import {
  currentRoutePath,
  ensureHistoryIndex,
  type HistoryControls,
  isInviteRoute,
  navigateTo,
  readHistoryControls,
  replaceRoute,
  restartHistory,
  subscribeToNavigation,
  syncHistoryIndex,
} from '../../services/navigation/route-history';
import { writeSelectedProjectId } from '../../services/navigation/selected-project';
import { createSnapshotStore } from '../../services/snapshot-store';
import { followRoute, type Selection, type SelectionStep, startSelection } from './selection';

/** Whose places the address and the browser's history hold. */
let addressUserId: string | null = null;

/** Holds the selection of one account, and keeps the address and the stored project to it. */
export class SelectionOwner {
  private readonly selection;
  private readonly history;

  constructor(private readonly userId: string | null) {
    ensureHistoryIndex();
    // An invitation is for whoever signs in; all else was the other account's.
    if (addressUserId && userId && userId !== addressUserId && !isInviteRoute()) {
      restartHistory('/');
    }
    addressUserId = userId ?? addressUserId;
    const current = currentRoutePath();
    const route = restoreDesktopRoute(userId, current);
    if (route !== current) replaceRoute(route);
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
    rememberDesktopRoute(this.userId, currentRoutePath());
    return subscribeToNavigation(() => {
      syncHistoryIndex();
      const controls = readHistoryControls();
      this.history.publish((known) =>
        known.canNavigateBack === controls.canNavigateBack &&
        known.canNavigateForward === controls.canNavigateForward
          ? known
          : controls,
      );
      const path = currentRoutePath();
      rememberDesktopRoute(this.userId, path);
      this.selection.publish((selection) => followRoute(selection, parseAppRoute(path)));
    });
  };

  /** First the selection, then the address, which finds it as it is to be; then what is stored. */
  take(step: (selection: Selection) => SelectionStep): void {
    const before = this.current;
    const { selection, route } = step(before);
    this.selection.publish(selection);
    if (route !== undefined) navigateTo(route);
    if (selection.project?.id !== before.project?.id) {
      writeSelectedProjectId(selection.project?.id ?? null);
    }
  }
}
