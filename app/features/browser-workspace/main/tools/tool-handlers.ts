import type {
  ToolRequest,
  ToolResult,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { BrowserTabParams } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import type { BrowserWorkspaceRecord } from '../browser-workspace-types';
import type { WorkspaceTabs } from '../workspace-tabs';
import { ElementActions } from './element-actions';
import { PageOperations } from './page-operations';
import type { BrowserPageRuntime } from './page-runtime';
import { PageSnapshots } from './page-snapshots';
import { PageWaits } from './page-waits';
import { type TabAction, TabTools } from './tab-tools';
import type { TabCall, ToolTargets } from './tool-targets';

type Params = NonNullable<ToolRequest['params']>;
type Outcome = NonNullable<ToolResult['outcome']>;

export type BrowserParams = Extract<Params, { $case: `browser${string}` }>;
export type Member = BrowserParams['$case'];

type Content<Union, Name extends string> =
  Extract<Union, { $case: Name }> extends Record<Name, infer Value> ? Value : never;
type ParamsOf<Name extends Member> = Content<Params, Name>;
type ResultOf<Name extends Member> = Content<Outcome, Name>;

interface Handler<Name extends Member> {
  /** What the call is about; a chat that uses tabs gets a browser if it has none. */
  scope: 'page' | 'panel' | 'tabs';
  /** What the agent is told where the chat has no browser, beside the error and the state. */
  without(params: ParamsOf<Name>): Omit<ResultOf<Name>, 'success' | 'error' | 'state'>;
  run(
    workspace: BrowserWorkspaceRecord,
    params: ParamsOf<Name>,
    signal: AbortSignal,
  ): ResultOf<Name> | Promise<ResultOf<Name>>;
}

export type ToolHandlers = { [Name in Member]: Handler<Name> };

/** One of them as it is called, whatever its member. */
export interface AnyHandler extends Pick<Handler<Member>, 'scope'> {
  without(params: TabCall): object;
  run(
    workspace: BrowserWorkspaceRecord,
    params: TabCall,
    signal: AbortSignal,
  ): object | Promise<object>;
}

const nothing = () => ({});

/** One for each member of a request that is the browser's. */
export function createToolHandlers(
  targets: ToolTargets,
  tabs: WorkspaceTabs,
  runtime: BrowserPageRuntime,
): ToolHandlers {
  const pages = new PageOperations(targets, tabs);
  const snapshots = new PageSnapshots(targets, runtime);
  const elements = new ElementActions(targets, runtime);
  const waits = new PageWaits(targets, runtime);
  const tabTools = new TabTools(targets, tabs);
  const ofTabs = (action: TabAction) => ({
    scope: 'tabs' as const,
    without: () => ({ tabs: [], activeTabId: '', tabId: '' }),
    run: (workspace: BrowserWorkspaceRecord, params: BrowserTabParams) =>
      tabTools.manageToolTabs(workspace, action, params),
  });
  return {
    browserTabCreate: ofTabs('create'),
    browserTabList: ofTabs('list'),
    browserTabActivate: ofTabs('activate'),
    browserTabClose: ofTabs('close'),
    browserOpen: {
      scope: 'page',
      without: () => ({ opened: false }),
      run: (...call) => pages.openToolTarget(...call),
    },
    browserClose: {
      scope: 'panel',
      without: () => ({ closed: false }),
      run: (workspace, params) => pages.closeToolTarget(workspace, params),
    },
    browserNavigate: {
      scope: 'page',
      without: () => ({ navigated: false, finalUrl: '' }),
      run: (...call) => pages.navigateToolTarget(...call),
    },
    browserRefresh: {
      scope: 'page',
      without: () => ({ refreshed: false }),
      run: (...call) => pages.refreshToolTarget(...call),
    },
    browserStatus: {
      scope: 'page',
      without: nothing,
      run: (workspace, params) => pages.statusToolTarget(workspace, params),
    },
    browserSnapshot: {
      scope: 'page',
      without: () => ({
        snapshotJson: '',
        imagePng: new Uint8Array(),
        imageWidth: 0,
        imageHeight: 0,
      }),
      run: (...call) => snapshots.snapshotToolTarget(...call),
    },
    browserClick: {
      scope: 'page',
      without: () => ({ clicked: false, matchCount: 0, finalUrl: '' }),
      run: (...call) => elements.clickToolTarget(...call),
    },
    browserFill: {
      scope: 'page',
      without: () => ({ filled: false, matchCount: 0 }),
      run: (...call) => elements.fillToolTarget(...call),
    },
    browserSelectOption: {
      scope: 'page',
      without: () => ({ selectedValues: [], matchCount: 0 }),
      run: (...call) => elements.selectOptionToolTarget(...call),
    },
    browserPress: {
      scope: 'page',
      without: () => ({ pressed: false, matchCount: 0 }),
      run: (...call) => elements.pressToolTarget(...call),
    },
    browserWaitFor: {
      scope: 'page',
      without: ({ condition }) => ({ satisfied: false, condition, observed: '' }),
      run: (...call) => waits.waitForToolTarget(...call),
    },
    browserSetViewport: {
      scope: 'page',
      without: ({ width, height }) => ({ applied: false, width, height }),
      run: (workspace, params) => pages.setViewportToolTarget(workspace, params),
    },
  };
}
