/*
 * Connects each browser, preview and environment value call to the code that runs it.
 * `createBrowserToolHandlers` creates the helper objects once and returns a table with one handler
 * for each call, keyed by the name that tags its parameters. A handler has a `scope`, a `run`
 * method for a chat with a workspace, and a `without` method that gives the result fields when
 * there is none. The types at the top derive the parameters and result of each call from the
 * generated unions, so a mismatch fails to compile.
 */
import type {
  ToolRequest,
  ToolResult,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import type { BrowserTabParams } from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/browser';
import type { BrowserWorkspaceRecord } from '../browser-workspace-types';
import type { PreviewService } from '../previews/preview-service';
import { createUnavailablePreviewState, PreviewTools } from '../previews/preview-tools';
import type { WorkspaceTabs } from '../workspace-tabs';
import { getPageDetailsForPermissionPrompt } from './call-subject';
import { ElementActions } from './element-actions';
import type { OutdatedPages } from './outdated-pages';
import { PageOperations } from './page-operations';
import type { BrowserPageRuntime } from './page-runtime';
import { PageSnapshots } from './page-snapshots';
import { PageWaits } from './page-waits';
import { type TabAction, TabTools } from './tab-tools';
import type { TabCall, ToolTargets } from './tool-targets';

type Params = NonNullable<ToolRequest['params']>;
type Outcome = NonNullable<ToolResult['outcome']>;

/**
 * New calls whose names start with `browser` or `preview` are included automatically, and
 * `BrowserToolHandlers` then doesn't compile until they have a handler. `requestEnvValues` has
 * neither prefix, so it is listed by name.
 */
type BrowserMember = `browser${string}` | `preview${string}` | 'requestEnvValues';
export type BrowserToolCase = Extract<Params, { $case: BrowserMember }>['$case'];

/**
 * Picks the union member tagged with the name, then the property of the same name. From `{ $case:
 * 'browserFill'; browserFill: X }` it gets `X`. This works for a handler's result too, because
 * requests and results use the same names.
 */
type Content<Union, Name extends string> =
  Extract<Union, { $case: Name }> extends Record<Name, infer Value> ? Value : never;
type ParamsOf<Name extends BrowserToolCase> = Content<Params, Name>;
type ResultOf<Name extends BrowserToolCase> = Content<Outcome, Name>;

interface Handler<Name extends BrowserToolCase> {
  /**
   * What the call concerns: one page, the visible browser, or the whole workspace. If the chat has no workspace, only a
   * call for the whole workspace creates one.
   */
  scope: 'page' | 'panel' | 'workspace';
  /**
   * Returns only the fields that are specific to the tool. The type leaves `success` and `error`
   * to the caller. `state` is optional: the preview handlers supply one, and the browser handlers
   * leave it out.
   */
  without(
    params: ParamsOf<Name>,
  ): Omit<ResultOf<Name>, 'success' | 'error' | 'state'> &
    Partial<Pick<ResultOf<Name>, keyof ResultOf<Name> & 'state'>>;
  /**
   * May return a plain value or a promise, so callers have to await it. Handlers that don't pass
   * the signal on can't be stopped through it.
   */
  run(
    workspace: BrowserWorkspaceRecord,
    params: ParamsOf<Name>,
    signal: AbortSignal,
  ): ResultOf<Name> | Promise<ResultOf<Name>>;
}

type BrowserToolHandlers = { [Name in BrowserToolCase]: Handler<Name> };

/** A handler whose tool isn't known at compile time. Its parameters and result therefore have general types. */
export interface UntypedHandler extends Pick<Handler<BrowserToolCase>, 'scope'> {
  /**
   * Must keep the method syntax. TypeScript compares the parameters of methods less strictly than
   * those of function properties, so a handler with more specific parameters can be used here. In
   * return, the caller has to pair handlers and parameters correctly.
   */
  without(params: TabCall): object;
  run(
    workspace: BrowserWorkspaceRecord,
    params: TabCall,
    signal: AbortSignal,
  ): object | Promise<object>;
}

const noProperties = () => ({});

export function createBrowserToolHandlers(
  targets: ToolTargets,
  tabs: WorkspaceTabs,
  runtime: BrowserPageRuntime,
  previews: PreviewService,
  outdatedPages: Pick<OutdatedPages, 'hasSkippedReload'>,
): BrowserToolHandlers {
  // The helpers share one `targets` object, so they find tabs by the same rules.
  const pages = new PageOperations(targets, tabs);
  const snapshots = new PageSnapshots(targets, runtime, outdatedPages);
  const elements = new ElementActions(targets, runtime);
  const waits = new PageWaits(targets, runtime);
  const tabTools = new TabTools(targets, tabs);
  const previewTools = new PreviewTools(previews);
  // A function, so that each call gets a new state object.
  const withoutPreview = () => ({ state: createUnavailablePreviewState() });
  // The tab tools differ only in their action. Their scope lets a chat without a workspace get
  // one, for example to create its first tab.
  const createTabHandler = (action: TabAction) => ({
    scope: 'workspace' as const,
    without: () => ({ tabs: [], activeTabId: '', tabId: '' }),
    run: (workspace: BrowserWorkspaceRecord, params: BrowserTabParams) =>
      tabTools.manageToolTabs(workspace, action, params),
  });
  return {
    browserTabCreate: createTabHandler('create'),
    browserTabList: createTabHandler('list'),
    browserTabActivate: createTabHandler('activate'),
    browserTabClose: createTabHandler('close'),
    browserOpen: {
      scope: 'page',
      without: () => ({ opened: false }),
      // Passes on the workspace, parameters and signal together. The arrow function is needed
      // because a bare reference to the method would lose its `this`.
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
      without: noProperties,
      run: (workspace, params) => pages.statusToolTarget(workspace, params),
    },
    browserSubject: {
      scope: 'page',
      // Agents have no tool definition for this call.
      without: () => ({ site: '', isLocal: true, previewCommand: '', tabId: '', pageUrl: '' }),
      run: (workspace, params) => getPageDetailsForPermissionPrompt(targets, workspace, params),
    },
    browserSnapshot: {
      scope: 'page',
      // The image is empty bytes with a size of 0 by 0, so the fields keep their types without a
      // picture.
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
      // Repeats the requested size. A request for 390 by 844 returns these numbers with `applied:
      // false`.
      without: ({ width, height }) => ({ applied: false, width, height }),
      run: (workspace, params) => pages.setViewportToolTarget(workspace, params),
    },
    previewConfigure: {
      scope: 'workspace',
      without: withoutPreview,
      run: (workspace, params) => previewTools.configurePreviewToolTarget(workspace, params),
    },
    previewRun: {
      scope: 'panel',
      without: withoutPreview,
      // The browser may open only if no chat is visible next to it or the visible one made this
      // call. With chat B visible, a call from chat A passes `false`.
      run: (workspace, { restart, conversationId }) =>
        previewTools.runPreviewToolTarget(workspace, restart, {
          openBrowser: targets.canChangeActiveTab(workspace, conversationId),
        }),
    },
    previewStop: {
      scope: 'panel',
      without: withoutPreview,
      run: (workspace) => previewTools.stopPreviewToolTarget(workspace),
    },
    previewStatus: {
      scope: 'panel',
      without: withoutPreview,
      run: (workspace) => previewTools.previewStatusToolTarget(workspace),
    },
    requestEnvValues: {
      scope: 'workspace',
      without: () => ({ status: 'unavailable' }),
      run: ({ workspaceId }, params) => previews.environment.requests.present(workspaceId, params),
    },
  };
}
