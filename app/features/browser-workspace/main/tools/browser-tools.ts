import type {
  ToolRequest,
  ToolResult,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import {
  createBrowserCanceledFailure,
  createTabNotFoundFailure,
} from 'vostrel-sidecar-runtime/proto/tool-failures';
import type { BrowserWorkspaceRecord } from '../browser-workspace-types';
import type { WorkspaceGuests } from '../guest-contract';
import type { PreviewService } from '../previews/preview-service';
import type { TabsOwner, WorkspaceTabs } from '../workspace-tabs';
import { OldPages } from './old-pages';
import type { BrowserPageRuntime } from './page-runtime';
import { browserContextError } from './tool-errors';
import { type AnyHandler, createToolHandlers, type Member } from './tool-handlers';
import { ToolQueue } from './tool-queue';
import { type TabCall, ToolTargets, unavailableState } from './tool-targets';

type Outcome = NonNullable<ToolResult['outcome']>;

interface BrowserToolsOptions {
  owner: Pick<TabsOwner, 'chatOf' | 'lifecycle' | 'schedulePersist' | 'emitStateChanged'>;
  guests: WorkspaceGuests;
  tabs: WorkspaceTabs;
  runtime: BrowserPageRuntime;
  previews: PreviewService;
  /** Null where the chat has no browser yet, and need not get one for this call. */
  workspaceOf(
    conversationId: string,
    projectPath: string | undefined,
    isNeeded: boolean,
  ): Promise<BrowserWorkspaceRecord | null>;
}

/** Carries out the calls of agents in the in-app browser. */
export class BrowserTools {
  private readonly queue = new ToolQueue();
  private readonly targets: ToolTargets;
  private readonly oldPages: OldPages;
  private readonly handlers: ReturnType<typeof createToolHandlers>;

  constructor(private readonly options: BrowserToolsOptions) {
    this.targets = new ToolTargets(options.owner, options.guests);
    this.oldPages = new OldPages(options.guests, options.runtime);
    this.handlers = createToolHandlers(
      this.targets,
      options.tabs,
      options.runtime,
      options.previews,
      this.oldPages,
    );
  }

  /**
   * An agent has changed a file where the chat works; after a command perhaps, since it began. What it
   * looks at next is new.
   */
  followChange = async (conversationId: string, commandBegan?: number): Promise<void> => {
    const workspace = await this.options.workspaceOf(conversationId, undefined, false);
    if (!workspace || !this.oldPages.noteChange(workspace, commandBegan)) return;
    const refresh = () => this.oldPages.refresh(workspace);
    const load = () => this.queue.run(workspace.workspaceId, undefined, refresh);
    while (await (await load())?.startsAnew);
  };

  /** Answers null for a call that is none of the browser's. */
  execute = async (
    { toolCallId, params }: ToolRequest,
    projectPath: string | undefined,
    signal: AbortSignal,
  ): Promise<ToolResult | null> => {
    if (!params || !(params.$case in this.handlers)) return null;
    if (signal.aborted) return createBrowserCanceledFailure(toolCallId, 'workspace resolution');
    const member = params.$case as Member;
    const handler = this.handlers[member] as unknown as AnyHandler;
    const payload = (params as unknown as Record<Member, TabCall>)[member];
    const answer = (result: object): ToolResult => ({
      toolCallId,
      outcome: { $case: member, [member]: result } as unknown as Outcome,
    });

    const { conversationId } = payload;
    const needsBrowser = handler.scope === 'workspace';
    const workspace = await this.options.workspaceOf(conversationId, projectPath, needsBrowser);
    if (!workspace) {
      return answer({
        success: false,
        error: browserContextError(),
        ...(handler.scope !== 'workspace' && { state: unavailableState(conversationId) }),
        ...handler.without(payload),
      });
    }

    // The tab of this moment: the user may well turn to another one while the call waits.
    const tabId =
      handler.scope === 'page'
        ? payload.tabId || this.targets.tabOfChat(workspace, conversationId)?.tabId
        : undefined;
    const call = tabId ? { ...payload, tabId } : payload;
    return this.queue.run(workspace.workspaceId, tabId, async (waitedMs) => {
      if (signal.aborted) return createBrowserCanceledFailure(toolCallId, 'execution');
      if (tabId && !workspace.tabs.some((tab) => tab.tabId === tabId)) {
        return createTabNotFoundFailure(toolCallId, tabId);
      }
      const result = answer(await handler.run(workspace, call, signal));
      noteWait(result.outcome, waitedMs);
      return result;
    });
  };
}

/** Part of the times that a snapshot tells. */
function noteWait(outcome: ToolResult['outcome'], waitedMs: number): void {
  if (outcome?.$case !== 'browserSnapshot' || !outcome.browserSnapshot.success) return;
  const page = JSON.parse(outcome.browserSnapshot.snapshotJson);
  page.timings.queue_wait_ms = waitedMs;
  outcome.browserSnapshot.snapshotJson = JSON.stringify(page);
}
