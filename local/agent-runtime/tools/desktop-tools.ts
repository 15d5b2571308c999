import type { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import { commandLine } from '../../../base/common/quote-for-shell';
import type { EventStream } from '../event-stream';
import { modelPicture } from '../models/model-picture';
import { onlyLooks, reachOfDesktopTool } from '../turns/permission-rules';
import type { AgentTool, ToolAnswer, ToolUse } from './agent-tool';
import { browserCallWords } from './browser-call-words';
import { ToolRefusal } from './contained-path';
import { answerOfDesktop, type ToldPages } from './desktop-answer';
import { desktopToolArguments } from './desktop-tool-arguments';

const TIMEOUT_MS = 300_000;

/** What they run or write is the chat's own, and would be lost where the chat does not stay. */
const WORK_IN_FOLDER = new Set(['preview_configure', 'preview_run', 'request_env_values']);

interface DesktopToolDefinition {
  name: string;
  description: string;
  capability?: { type?: string };
  input_schema?: Record<string, unknown>;
}

function isDefinition(value: Record<string, unknown>): boolean {
  return typeof value.name === 'string' && typeof value.description === 'string';
}

/** Screens with many pixels give pictures that are larger than models take. */
async function withModelFiles(answer: ToolAnswer, seesFiles: boolean): Promise<ToolAnswer> {
  const pictures = await Promise.all(
    (answer.files ?? []).map(({ data }) => seesFiles && modelPicture(Buffer.from(data, 'base64'))),
  );
  return { ...answer, files: pictures.filter((picture) => picture !== false && picture !== null) };
}

/** The program that the tool is to run, for the user to see before it may. */
function commandOf({ command, args }: Record<string, unknown>): string {
  if (typeof command !== 'string') return '';
  return commandLine([command, ...(Array.isArray(args) ? args.map(String) : [])]);
}

/**
 * What a lasting permission covers. Nobody wants to be asked for each kind of input in a page; who may
 * use pages may not yet look at those where the user is signed in.
 */
function subjectOf(name: string, type: string, input: Record<string, unknown>): string {
  if (type === 'browser') {
    const isLook = onlyLooks(reachOfDesktopTool(name, type));
    return `${isLook ? 'Looking at' : 'Opening and using'} pages in the browser beside the chat`;
  }
  if (type === 'deployment') return 'Merging its work into the project, and publishing that';
  if (name === 'preview_run') return 'Starting the preview of the project';
  const command = commandOf(input);
  return command ? `${name} ${command}` : name;
}

function sentence(name: string): { verb: string; target: string } {
  const [verb = name, ...rest] = name.split('_');
  return { verb: verb.charAt(0).toUpperCase() + verb.slice(1), target: rest.join(' ') };
}

/** The tools that the desktop runs for the agent: it is asked by an event, and answers with a call. */
export class DesktopTools {
  readonly #events: EventStream;
  readonly #open = new Map<string, (result: ToolResult | undefined) => void>();
  /** By conversation. */
  readonly #told = new Map<string, ToldPages>();
  #tools: AgentTool[] = [];

  constructor(events: EventStream) {
    this.#events = events;
  }

  get offered(): AgentTool[] {
    return this.#tools;
  }

  replace(definitions: Record<string, unknown>[]): void {
    this.#tools = definitions
      .filter(isDefinition)
      .map((definition) => this.#toolOf(definition as unknown as DesktopToolDefinition));
  }

  complete(requestId: string, result: ToolResult | undefined): void {
    this.#open.get(requestId)?.(result);
  }

  #toolOf({ name, description, capability, input_schema }: DesktopToolDefinition): AgentTool {
    return {
      name,
      description,
      inputSchema: input_schema ?? { type: 'object', properties: {} },
      ...(WORK_IN_FOLDER.has(name) && { worksInFolder: true }),
      view: (input) => {
        const type = capability?.type ?? '';
        return {
          ...(browserCallWords(name, input) ?? sentence(name)),
          reach: reachOfDesktopTool(name, type),
          subject: subjectOf(name, type, input),
          command: commandOf(input),
        };
      },
      run: async (input, use) =>
        await withModelFiles(await this.#run(name, input, use), use.seesFiles),
    };
  }

  async #run(toolName: string, input: Record<string, unknown>, use: ToolUse): Promise<ToolAnswer> {
    const { callId, signal } = use;
    const args = desktopToolArguments(toolName, input, use);
    const told = this.#told.get(use.conversationId) ?? new Map();
    this.#told.set(use.conversationId, told);
    return answerOfDesktop(await this.call(toolName, args, callId, signal), told);
  }

  /** Has the desktop run one of its tools, also one that no model is told of. */
  async call(
    toolName: string,
    args: Record<string, unknown>,
    toolCallId: string,
    signal: AbortSignal,
  ): Promise<ToolResult | undefined> {
    signal.throwIfAborted();
    const requestId = crypto.randomUUID();
    const withdraw = (reason: 'cancelled' | 'timeout') => {
      // One that still waits for the desktop is simply never sent.
      if (this.#events.withdraw((event) => event.requestId === requestId)) return;
      this.#events.emit({
        type: 'sidecar.desktop_tool_cancelled',
        requestId,
        toolCallId,
        reason,
      });
    };
    let timer: NodeJS.Timeout | undefined;
    let abort = () => {};
    try {
      return await new Promise<ToolResult | undefined>((resolve, reject) => {
        this.#open.set(requestId, resolve);
        abort = () => {
          withdraw('cancelled');
          reject(signal.reason);
        };
        signal.addEventListener('abort', abort, { once: true });
        timer = setTimeout(() => {
          withdraw('timeout');
          reject(new ToolRefusal('The desktop did not answer in time.'));
        }, TIMEOUT_MS);
        this.#events.request({
          type: 'sidecar.desktop_tool_request',
          requestId,
          toolCallId,
          toolName,
          args,
        });
      });
    } finally {
      clearTimeout(timer);
      signal.removeEventListener('abort', abort);
      this.#open.delete(requestId);
    }
  }
}
