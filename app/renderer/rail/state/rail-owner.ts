import {
  readStoredText,
  type WindowStorage,
  writeStoredText,
} from '../../services/navigation/window-storage';
import { createSnapshotStore } from '../../services/snapshot-store';
import {
  defaultRightRailState,
  type RightRailAction,
  type RightRailState,
  type RightRailTabId,
  rightRailReducer,
} from './rail-state';
import {
  getProjectIdFromChatPanelKey,
  readRightRailState,
  rightRailScopeKey,
  rightRailStorageKey,
} from './right-rail-storage';

const WRITE_DELAY_MS = 200;
const LAST_CHAT_KEY = 'vostrel.right-rail.last-chat.v1';

const fullscreenKey = (projectScope: string | null) =>
  `vostrel.panel-fullscreen.v1:${encodeURIComponent(projectScope || 'global')}`;

export interface RightRailView {
  /** Identifies the chat to which the panel belongs. */
  scopeKey: string;
  rail: RightRailState;
  /** Whether the panel takes the place of the chat while it is open. */
  isFullscreen: boolean;
  /** Whether the user has opened the menu for new tabs. It covers the active tab. */
  isPickerOpen: boolean;
}

/** Holds the state of the side panel for the chat on screen, and stores it separately for each chat. */
export class SidePanelStore {
  private readonly view = createSnapshotStore<RightRailView>({
    scopeKey: '',
    rail: defaultRightRailState,
    isFullscreen: false,
    isPickerOpen: false,
  });
  private projectScope: string | null | undefined;
  private sessionKey: string | undefined;
  private pendingWrite: ReturnType<typeof setTimeout> | undefined;

  private readonly lastChat: string | null;

  constructor(private readonly storage: WindowStorage | null) {
    this.lastChat = readStoredText(storage, LAST_CHAT_KEY);
  }

  get current(): RightRailView {
    return this.view.getSnapshot();
  }

  getView = () => this.view.getSnapshot();
  subscribe = (listener: () => void) => this.view.subscribe(listener);

  findLastProjectScope(conversationId: string | null): string | null {
    const scope = conversationId && getProjectIdFromChatPanelKey(this.lastChat, conversationId);
    return scope || null;
  }

  /**
   * Switches to the side panel that belongs to this chat. `sessionKey` identifies the chat's page and doesn't change
   * when a new chat gets its first message.
   */
  enter(projectScope: string | null, conversationId: string | null, sessionKey: string): void {
    const scopeKey = rightRailScopeKey(projectScope, conversationId);
    const isSameChat = sessionKey === this.sessionKey && projectScope === this.projectScope;
    this.sessionKey = sessionKey;
    if (scopeKey === this.current.scopeKey) return;
    writeStoredText(this.storage, LAST_CHAT_KEY, scopeKey);
    this.writeNow();
    if (isSameChat) {
      this.view.publish((view) => ({ ...view, scopeKey, isPickerOpen: false }));
      this.write();
      return;
    }
    // Leaves full screen when the user opens another chat of the same project, because the panel would cover that chat.
    if (projectScope === this.projectScope) this.setFullscreen(false);
    this.projectScope = projectScope;
    this.view.publish((view) => ({
      ...view,
      scopeKey,
      rail: readRightRailState(this.storage, window.innerWidth, scopeKey, projectScope),
      isFullscreen: readStoredText(this.storage, fullscreenKey(projectScope)) === '1',
      isPickerOpen: false,
    }));
  }

  dispatch = (action: RightRailAction): void => {
    const { rail } = this.current;
    const newState = rightRailReducer(rail, action, window.innerWidth);
    if (newState === rail) return;
    const isSameView =
      newState.activeInstanceId === rail.activeInstanceId &&
      newState.allCollapsed === rail.allCollapsed &&
      action.type !== 'openTab';
    this.view.publish((view) => ({
      ...view,
      rail: newState,
      isPickerOpen: view.isPickerOpen && isSameView,
    }));
    clearTimeout(this.pendingWrite);
    this.pendingWrite = setTimeout(this.writeNow, WRITE_DELAY_MS);
  };

  openTab = (id: RightRailTabId, browserTabId?: string) =>
    this.dispatch({ type: 'openTab', id, browserTabId });
  setAllCollapsed = (collapsed: boolean) => this.dispatch({ type: 'setAllCollapsed', collapsed });

  setPickerOpen = (isPickerOpen: boolean): void => {
    if (isPickerOpen !== this.current.isPickerOpen)
      this.view.publish((view) => ({ ...view, isPickerOpen }));
  };

  setFullscreen = (isFullscreen: boolean): void => {
    if (isFullscreen === this.current.isFullscreen) return;
    this.view.publish((view) => ({ ...view, isFullscreen }));
    const key = fullscreenKey(this.projectScope ?? null);
    writeStoredText(this.storage, key, isFullscreen ? '1' : '0');
  };

  /** Ends full screen for the project on screen, and for the project that is about to be opened. */
  endFullscreenBeforeOpening(projectId: string | null): void {
    this.setFullscreen(false);
    writeStoredText(this.storage, fullscreenKey(projectId), '0');
  }

  private writeNow = (): void => {
    if (this.pendingWrite === undefined) return;
    clearTimeout(this.pendingWrite);
    this.pendingWrite = undefined;
    this.write();
  };

  private write(): void {
    const { scopeKey, rail } = this.current;
    writeStoredText(this.storage, rightRailStorageKey(scopeKey), JSON.stringify(rail));
  }
}
