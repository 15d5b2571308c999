/*
 * Exercises the pure reducer of the side panel, the reading of stored panels, and the store that
 * ties both to the chat on screen. Tabs are written as short texts such as "files changes*":
 * `rail` builds a state from such a text and `describeTabs` turns a state back into one, so
 * expectations compare tools, order, active tab and closed state. Tests of the store replace
 * browser storage with a map, and some depend on its delayed writes, which is why they control the
 * timers.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { SidePanelStore } from './rail-owner';
import {
  defaultRightRailState,
  normalizeRightRailState,
  type RightRailAction,
  type RightRailState,
  type RightRailTabId,
  rightRailReducer,
} from './rail-state';
import { readRightRailState, rightRailScopeKey, rightRailStorageKey } from './right-rail-storage';

const WINDOW_WIDTH = 1200;

/** Creates a panel from its tabs, such as "files changes* diff". The active one has a star. */
function rail(tabs: string, more: Partial<RightRailState> = {}): RightRailState {
  // Splitting an empty text gives one empty name. The filter drops it, so `rail('')` has no tabs.
  const names = tabs.split(' ').filter(Boolean);
  return normalizeRightRailState({
    ...defaultRightRailState,
    allCollapsed: false,
    tabInstances: names.map((name) => {
      // The instance ID equals the tool's name, so that actions can refer to a tab by it. A tool
      // may therefore appear only once in the text. Without a star, normalizing makes the first
      // tab active.
      const tabId = name.replace('*', '') as RightRailTabId;
      return { instanceId: tabId, tabId };
    }),
    activeInstanceId: names.find((name) => name.endsWith('*'))?.replace('*', '') ?? null,
    ...more,
  });
}
/**
 * Prints tool names because the IDs of newly opened tabs contain the time and a counter. A closed
 * panel without tabs gives " closed", with a leading space.
 */
const describeTabs = ({ tabInstances, activeInstanceId, allCollapsed }: RightRailState) =>
  tabInstances
    .map(({ instanceId, tabId }) => tabId + (instanceId === activeInstanceId ? '*' : ''))
    .join(' ') + (allCollapsed ? ' closed' : '');

describe('the reducer of the side panel', () => {
  // Closing the active tab selects the one that moves into its position, or the last one if there
  // is none: without `changes` at index 1, `diff` takes over. When reordering, tabs that aren't
  // listed keep their order behind the listed ones.
  it.each<[string, RightRailAction, string]>([
    ['files changes*', { type: 'openTab', id: 'files' }, 'files* changes'],
    ['files changes*', { type: 'openTab', id: 'diff' }, 'files changes diff*'],
    ['files changes*', { type: 'createTab', id: 'files' }, 'files changes files*'],
    ['files changes* diff', { type: 'closeInstance', instanceId: 'changes' }, 'files diff*'],
    ['files changes diff*', { type: 'closeInstance', instanceId: 'diff' }, 'files changes*'],
    ['files changes*', { type: 'closeInstance', instanceId: 'files' }, 'changes*'],
    ['files*', { type: 'closeInstance', instanceId: 'files' }, ''],
    ['files changes*', { type: 'closeTab', id: 'changes' }, 'files*'],
    [
      'files changes diff*',
      { type: 'reorderInstances', instanceIds: ['diff'] },
      'diff* files changes',
    ],
  ])('changes the tabs "%s" with %j to "%s"', (before, action, after) => {
    expect(describeTabs(rightRailReducer(rail(before), action, WINDOW_WIDTH))).toBe(after);
  });

  // `SidePanelStore.dispatch` compares states by identity to skip publishing and saving, so an
  // equal copy wouldn't be enough here. The width of 480 is the default that `rail` starts with.
  it.each<RightRailAction>([
    { type: 'closeTab', id: 'files' },
    { type: 'closeInstance', instanceId: 'gone' },
    { type: 'selectInstance', instanceId: 'gone' },
    { type: 'selectInstance', instanceId: 'changes' },
    { type: 'setPanelWidth', widthPx: 480 },
    { type: 'setAllCollapsed', collapsed: false },
  ])('returns the same state if %j changes nothing', (action) => {
    const state = rail('files changes*');
    expect(rightRailReducer(state, action, WINDOW_WIDTH)).toBe(state);
  });

  // `files` is already active here, so selecting it must still produce a new state while the panel
  // is closed.
  it('opens the panel when a tab is opened or selected', () => {
    const closed = rail('files* changes', { allCollapsed: true });
    const actions: RightRailAction[] = [
      { type: 'openTab', id: 'files' },
      { type: 'selectInstance', instanceId: 'files' },
    ];
    for (const action of actions) {
      expect(describeTabs(rightRailReducer(closed, action, WINDOW_WIDTH))).toBe('files* changes');
    }
  });

  // The maximum is 70% of the window: 1200 gives 840. An unknown window width gives 640. For a
  // window of 400, the share of 280 is below the minimum, so 360 wins.
  it.each([
    [100, WINDOW_WIDTH, 360],
    [5000, WINDOW_WIDTH, 840],
    [5000, undefined, 640],
    [5000, 400, 360],
    [500.4, WINDOW_WIDTH, 500],
  ])(
    'changes a width of %i pixels, in a window with a width of %s pixels, to %i pixels',
    (widthPx, windowWidth, width) => {
      const action = { type: 'setPanelWidth', widthPx } as const;
      expect(rightRailReducer(rail(''), action, windowWidth).panelWidth).toBe(width);
    },
  );
});

it('after a restart, the side panel remembers which project the last open chat belongs to', () => {
  const entries = new Map<string, string>();
  const storage = {
    getItem: (name: string) => entries.get(name) ?? null,
    setItem: (name: string, text: string) => void entries.set(name, text),
    removeItem: (name: string) => void entries.delete(name),
  };
  new SidePanelStore(storage).enter('p1', 'c1', 'page');
  // The last chat is read only in the constructor, so a second store on the same entries stands
  // for the restart. `enter` writes that entry at once, without waiting for the timer.
  const next = new SidePanelStore(storage);
  expect(next.findLastProjectScope('c1')).toBe('p1');
  expect(next.findLastProjectScope('c2')).toBeNull();
  expect(next.findLastProjectScope(null)).toBeNull();
});

describe('reading a stored panel', () => {
  const key = rightRailScopeKey('p1', null);
  const read = (entries: Record<string, string>) => {
    const storage = { getItem: (name: string) => entries[name] ?? null } as Storage;
    return readRightRailState(storage, WINDOW_WIDTH, key, 'p1');
  };
  const tab = (instanceId: unknown, tabId: string) => ({ instanceId, tabId });

  // Only the first tab is valid in the last case: the others are null, repeat the ID `a`, have a
  // number as ID, or name an unknown tool. Since `gone` doesn't exist, the remaining tab becomes
  // active.
  it.each<[string, unknown, string]>([
    ['no entry', undefined, ' closed'],
    ['a damaged entry', null, ' closed'],
    ['an empty entry', {}, ''],
    ['an entry of an earlier version', { activeTab: 'subagents' }, 'background-agents*'],
    [
      'an entry with damaged tabs',
      {
        activeInstanceId: 'gone',
        tabInstances: [null, tab('a', 'files'), tab('a', 'diff'), tab(1, 'diff'), tab('b', 'x')],
      },
      'files*',
    ],
  ])('restores the valid tabs of %s', (_, stored, after) => {
    const entries =
      stored === undefined ? {} : { [rightRailStorageKey(key)]: JSON.stringify(stored) };
    expect(describeTabs(read(entries))).toBe(after);
  });

  // The tabs are kept, but the panel is closed even though the stored one was open.
  it('returns a closed panel if an earlier version has stored the panel for the whole project', () => {
    const entries = { 'vostrel.right-rail.v3:p1': JSON.stringify(rail('files*')) };
    expect(describeTabs(read(entries))).toBe('files* closed');
  });
});

describe('the side panel of each chat', () => {
  // `dispatch` saves after a delay of 200 ms, and both `enter` and `dispatch` read the window's
  // width.
  beforeEach(() => {
    vi.useFakeTimers();
    vi.stubGlobal('innerWidth', WINDOW_WIDTH);
  });
  afterEach(() => {
    vi.useRealTimers();
    vi.unstubAllGlobals();
  });

  it('has the same tabs again when the user returns to the chat', () => {
    const texts = new Map<string, string>();
    const storage = {
      getItem: (key: string) => texts.get(key) ?? null,
      setItem: vi.fn((key: string, text: string) => void texts.set(key, text)),
      removeItem: () => {},
    };
    const owner = new SidePanelStore(storage);
    owner.enter('p1', 'a', 'a');
    owner.openTab('files');
    owner.openTab('changes');
    owner.enter('p1', 'b', 'b');
    expect(describeTabs(owner.current.rail)).toBe(' closed');
    // Two writes record the last chat, one per `enter`. The third saves the tabs of chat `a`: its
    // pending write must run before the scope changes, or the tabs would be saved under `b`.
    // Opening two tabs in a row causes just one write.
    expect(storage.setItem).toHaveBeenCalledTimes(3);
    owner.openTab('diff');
    vi.runAllTimers();
    owner.setFullscreen(true);
    owner.enter('p1', 'a', 'a');
    expect(describeTabs(owner.current.rail)).toBe('files changes*');
    expect(owner.current.isFullscreen).toBe(false);
    // The four further writes are the tabs of `b` when the timer fires, full screen on, the last
    // chat, and full screen off. Nothing is pending when `b` is left, so its tabs aren't saved
    // twice.
    expect(storage.setItem).toHaveBeenCalledTimes(7);
  });

  it('stays the same when the user sends the first message of a new chat', () => {
    const texts = new Map<string, string>();
    const storage = {
      getItem: (key: string) => texts.get(key) ?? null,
      setItem: (key: string, text: string) => void texts.set(key, text),
      removeItem: () => {},
    };
    const owner = new SidePanelStore(storage);
    owner.enter('p1', null, 'draft');
    owner.openTab('files');
    // The unchanged session key `draft` marks this as the same chat, so the open tabs are kept and
    // saved at once under the new scope instead of being read from storage.
    owner.enter('p1', 'a', 'draft');
    expect(describeTabs(owner.current.rail)).toBe('files*');
    owner.enter('p1', 'b', 'b');
    expect(describeTabs(owner.current.rail)).toBe(' closed');
    owner.enter('p1', 'a', 'a');
    expect(describeTabs(owner.current.rail)).toBe('files*');
  });

  it('opens in full screen if it was last used that way in the project, unless the user has chosen a chat', () => {
    const texts = new Map<string, string>();
    const owner = new SidePanelStore({
      getItem: (key) => texts.get(key) ?? null,
      setItem: (key, text) => void texts.set(key, text),
      removeItem: () => {},
    });
    const fills = (project: string) => {
      owner.enter(project, null, project);
      return owner.current.isFullscreen;
    };
    expect(fills('p1')).toBe(false);
    owner.setFullscreen(true);
    // Moving to another project leaves the stored choice of the previous one alone; only a switch
    // within a project ends full screen. The final visit to `p2` also matters below, because
    // entering the scope already on screen returns early without reading storage.
    expect([fills('p2'), fills('p1'), fills('p2')]).toEqual([false, true, false]);

    // The user opens a chat of the project from another one, for example from the search.
    owner.endFullscreenBeforeOpening('p1');
    expect(fills('p1')).toBe(false);
  });
});
