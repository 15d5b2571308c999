import type {
  ToolRequest,
  ToolResult,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import {
  createBrowserOperationCanceledFailure,
  createTabNotFoundFailure,
} from 'vostrel-sidecar-runtime/proto/tool-failures';
import type { BrowserWorkspaceRecord } from '../browser-workspace-types';
import type { GuestPageRegistry } from '../guest-contract';
import type { PreviewService } from '../previews/preview-service';
import type { TabsOwner, WorkspaceTabs } from '../workspace-tabs';
import { OutdatedPages } from './outdated-pages';
import type { BrowserPageRuntime } from './page-runtime';
import { browserContextError } from './tool-errors';
import {
  type BrowserToolCase,
  createBrowserToolHandlers,
  type UntypedHandler,
} from './tool-handlers';
import { ToolQueue } from './tool-queue';
import { createUnavailableBrowserState, type TabCall, ToolTargets } from './tool-targets';

type Outcome = NonNullable<ToolResult['outcome']>;

interface BrowserToolsOptions {
  owner: Pick<TabsOwner, 'chatOf' | 'lifecycle' | 'schedulePersist' | 'emitStateChanged'>;
  guests: GuestPageRegistry;
  tabs: WorkspaceTabs;
  runtime: BrowserPageRuntime;
  previews: PreviewService;
  workspaceOf(
    conversationId: string,
    projectPath: string | undefined,
    isNeeded: boolean,
  ): Promise<BrowserWorkspaceRecord | null>;
}

/** Carries out agents' tool calls for the built-in browser. */
export class BrowserTools {
  private readonly queue = new ToolQueue();
  private readonly targets: ToolTargets;
  private readonly oldPages: OutdatedPages;
  private readonly handlers: ReturnType<typeof createBrowserToolHandlers>;

  constructor(private readonly options: BrowserToolsOptions) {
    this.targets = new ToolTargets(options.owner, options.guests);
    this.oldPages = new OutdatedPages(options.guests, options.runtime);
    this.handlers = createBrowserToolHandlers(
      this.targets,
      options.tabs,
      options.runtime,
      options.previews,
      this.oldPages,
    );
  }

  /**
   * Reloads outdated pages after an agent has changed a file in the chat's folder, or has run a command that may have
   * changed some. `commandBegan` is the time at which the command started.
   */
  reloadAfterChange = async (conversationId: string, commandBegan?: number): Promise<void> => {
    const workspace = await this.options.workspaceOf(conversationId, undefined, false);
    if (!workspace || !this.oldPages.recordChange(workspace, commandBegan)) return;
    const refresh = () => this.oldPages.refresh(workspace);
    const load = () => this.queue.run(workspace.workspaceId, undefined, refresh);
    while (await (await load())?.startsAnew);
  };

  /** Carries out a tool call. Returns null if the tool doesn't belong to the browser. */
  execute = async (
    { toolCallId, params }: ToolRequest,
    projectPath: string | undefined,
    signal: AbortSignal,
  ): Promise<ToolResult | null> => {
    if (!params || !(params.$case in this.handlers)) return null;
    if (signal.aborted)
      return createBrowserOperationCanceledFailure(toolCallId, 'workspace resolution');
    const member = params.$case as BrowserToolCase;
    const handler = this.handlers[member] as unknown as UntypedHandler;
    const payload = (params as unknown as Record<BrowserToolCase, TabCall>)[member];
    const createResult = (result: object): ToolResult => ({
      toolCallId,
      outcome: { $case: member, [member]: result } as unknown as Outcome,
    });

    const { conversationId } = payload;
    const needsBrowser = handler.scope === 'workspace';
    const workspace = await this.options.workspaceOf(conversationId, projectPath, needsBrowser);
    if (!workspace) {
      return createResult({
        success: false,
        error: browserContextError(),
        ...(handler.scope !== 'workspace' && {
          state: createUnavailableBrowserState(conversationId),
        }),
        ...handler.without(payload),
      });
    }

    // Pick the tab before the call is queued, because the user may switch tabs while it waits.
    const tabId =
      handler.scope === 'page'
        ? payload.tabId || this.targets.findTabOfChat(workspace, conversationId)?.tabId
        : undefined;
    const callWithTab = tabId ? { ...payload, tabId } : payload;
    return this.queue.run(workspace.workspaceId, tabId, async (waitedMs) => {
      if (signal.aborted) return createBrowserOperationCanceledFailure(toolCallId, 'execution');
      if (tabId && !workspace.tabs.some((tab) => tab.tabId === tabId)) {
        return createTabNotFoundFailure(toolCallId, tabId);
      }
      const result = createResult(await handler.run(workspace, callWithTab, signal));
      addWaitTime(result.outcome, waitedMs);
      return result;
    });
  };
}

function addWaitTime(outcome: ToolResult['outcome'], waitedMs: number): void {
  if (outcome?.$case !== 'browserSnapshot' || !outcome.browserSnapshot.success) return;
  const page = JSON.parse(outcome.browserSnapshot.snapshotJson);
  page.timings.queue_wait_ms = waitedMs;
  outcome.browserSnapshot.snapshotJson = JSON.stringify(page);
}
