import { hasText } from '../../base/common/non-empty-text';
import { createToolRequest, type SidecarDesktopToolRequest } from '../proto/desktop-tool-request';
import type { ToolRequest, ToolResult } from '../proto/generated/vostrel/agent';
import {
  createFailureForUnavailableTool,
  createFailureForUnknownTool,
  createToolFailureFromError,
} from '../proto/tool-failures';

export interface ToolContext {
  /** The project folder from the tool's arguments. Undefined if it doesn't belong to one of the user's projects. */
  projectPath?: string;
  requestId: string;
  conversationId?: string;
  signal: AbortSignal;
}

/** Runs a tool and returns its result, or nothing if the tool is unknown. */
export type LocalToolExecutor = (
  request: ToolRequest,
  context: ToolContext,
) => Promise<ToolResult | null | undefined>;

export interface ToolRuntime {
  isReady(): boolean;
  completeDesktopTool(requestId: string, result: ToolResult): Promise<void>;
}

export interface DesktopToolBridgeOptions {
  getSidecarClient: () => ToolRuntime | null;
  getLocalToolExecutor: () => LocalToolExecutor | undefined;
  isProjectRootRegistered?: (path: string) => boolean;
  onError: (error: Error) => void;
}

interface Run {
  ending: AbortController;
  conversationId?: string;
  timer: NodeJS.Timeout;
}

const SIDECAR_DESKTOP_TOOL_TIMEOUT_MS = 300_000;
const DESKTOP_TOOL_REQUEST_TIMEOUT_MS = SIDECAR_DESKTOP_TOOL_TIMEOUT_MS - 1000;
const DESKTOP_TOOL_CANCELLATION_TOMBSTONE_MS = 300_000;

const textOrNone = (value: unknown): string | undefined => (hasText(value) ? value : undefined);

/** Runs tools on the desktop at the runtime's request, and sends back their results. */
export class DesktopToolBridge {
  private readonly runs = new Map<string, Run>();
  /** The IDs of requests that were canceled before they arrived, with the timers that remove them from this list. */
  private readonly tombstones = new Map<string, NodeJS.Timeout>();

  constructor(private readonly options: DesktopToolBridgeOptions) {}

  async handleRequest(request: SidecarDesktopToolRequest): Promise<void> {
    const { requestId, args } = request;
    const client = this.options.getSidecarClient();
    if (!client?.isReady() || this.dropTombstone(requestId)) return;

    this.abort(requestId);
    const run: Run = {
      ending: new AbortController(),
      conversationId: textOrNone(args.conversation_id),
      timer: setTimeout(() => this.abort(requestId), DESKTOP_TOOL_REQUEST_TIMEOUT_MS).unref(),
    };
    this.runs.set(requestId, run);
    const result = await this.execute(request, run);
    if (this.runs.get(requestId) === run) {
      clearTimeout(run.timer);
      this.runs.delete(requestId);
    }
    // If the runtime has canceled the tool call, it expects no result.
    if (run.ending.signal.aborted) return;
    await client.completeDesktopTool(requestId, result).catch(this.options.onError);
  }

  rememberCancellation(requestId: string): void {
    this.dropTombstone(requestId);
    if (this.abort(requestId)) return;
    const forget = () => this.tombstones.delete(requestId);
    const timer = setTimeout(forget, DESKTOP_TOOL_CANCELLATION_TOMBSTONE_MS).unref();
    this.tombstones.set(requestId, timer);
  }

  abortForConversation(conversationId: string): void {
    for (const [requestId, run] of Array.from(this.runs)) {
      if (run.conversationId === conversationId) this.abort(requestId);
    }
  }

  abortAll(): void {
    for (const requestId of Array.from(this.runs.keys())) this.abort(requestId);
  }

  clearCancellations(): void {
    for (const requestId of Array.from(this.tombstones.keys())) this.dropTombstone(requestId);
  }

  private async execute(request: SidecarDesktopToolRequest, run: Run): Promise<ToolResult> {
    const { requestId, toolCallId, toolName, args } = request;
    const executor = this.options.getLocalToolExecutor();
    if (!executor) return createFailureForUnavailableTool(toolCallId);
    const { isProjectRootRegistered = () => false } = this.options;
    const path = textOrNone(args.project_path);
    try {
      const result = await executor(createToolRequest(request), {
        // Ignores a path outside of the user's projects, because the model can choose this argument freely.
        projectPath: path && isProjectRootRegistered(path) ? path : undefined,
        requestId,
        conversationId: run.conversationId,
        signal: run.ending.signal,
      });
      return result ?? createFailureForUnknownTool(toolCallId, toolName);
    } catch (error) {
      return createToolFailureFromError(toolCallId, error);
    }
  }

  private abort(requestId: string): boolean {
    const run = this.runs.get(requestId);
    if (!run) return false;
    clearTimeout(run.timer);
    this.runs.delete(requestId);
    run.ending.abort();
    return true;
  }

  private dropTombstone(requestId: string): boolean {
    clearTimeout(this.tombstones.get(requestId));
    return this.tombstones.delete(requestId);
  }
}
