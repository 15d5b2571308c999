import { relative, resolve } from 'node:path';
import type { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import { getRecordOrEmptyObject } from '../../../base/common/is-record';
import { formatLaunchCommand } from '../../../base/common/quote-for-shell';
import type { EventStream } from '../event-stream';
import { convertPictureForModel } from '../models/model-picture';
import { getDesktopToolAccessLevel, isReadOnlyAccessLevel } from '../turns/permission-rules';
import type {
  AgentTool,
  PermissionRequestDetails,
  ToolAnswer,
  ToolCallContext,
} from './agent-tool';
import { isPathInside, ToolRefusal } from './contained-path';
import { DESCRIBED_ARGUMENTS, describeBrowserToolCall } from './describe-browser-call';
import { convertAgentArgumentsForDesktopTool } from './desktop-tool-arguments';
import { convertDesktopToolResultForModel, type SentPageDescriptions } from './desktop-tool-result';
import { KnownPageElements } from './known-page-elements';

const TIMEOUT_MS = 300_000;

/**
 * The desktop tools that run programs or write files. A chat must get its own folder before it uses one of these tools.
 * Otherwise, the tool would change the project folder.
 */
const WORK_IN_FOLDER = new Set(['preview_configure', 'preview_run', 'request_env_values']);

const RUNS_PROGRAM = new Set(['preview_configure', 'preview_run']);

interface DesktopToolDefinition {
  name: string;
  description: string;
  capability?: { type?: string };
  input_schema?: Record<string, unknown>;
}

function isDefinition(value: Record<string, unknown>): boolean {
  return typeof value.name === 'string' && typeof value.description === 'string';
}

async function withModelFiles(answer: ToolAnswer, seesFiles: boolean): Promise<ToolAnswer> {
  if (!seesFiles || !answer.files) return { ...answer, files: [] };
  const pictures = await Promise.all(
    answer.files.map(({ data }) => convertPictureForModel(Buffer.from(data, 'base64'))),
  );
  return { ...answer, files: pictures.filter((picture) => picture !== null) };
}

type Arguments = Record<string, unknown>;

/** The arguments that permission requests leave out, because they have no effects that the user needs to know about. */
const HIDDEN_ARGUMENTS = new Set([
  'timeout_ms',
  'include_image',
  'focus',
  'activate',
  'tab_id',
  'expected_url',
  'readiness_type',
  'readiness_url',
  'readiness_port',
  'readiness_host',
  'readiness_expect_status',
  'readiness_timeout_ms',
]);

/** The arguments that are part of the displayed command line. */
const COMMAND_LINE_ARGUMENTS = new Set(['command', 'args', 'env', 'cwd']);

/** Returns the command line of a preview as the permission request shows it. */
function getCommandLine(
  { command, args, env, cwd = '.' }: Arguments,
  { folder, project }: Pick<ToolCallContext, 'folder' | 'project'>,
): string {
  if (typeof command !== 'string') return '';
  const words = [command, ...(Array.isArray(args) ? args.map(String) : [])];
  const workingFolder = resolve(folder, String(cwd));
  const root = isPathInside(folder, workingFolder) ? folder : project;
  return formatLaunchCommand(words, getRecordOrEmptyObject(env), relative(root, workingFolder));
}

function getDesktopCommandLine(input: Arguments, context: ToolCallContext): string {
  const { command, args, env, cwd } = convertAgentArgumentsForDesktopTool(
    'preview_configure',
    input,
    context,
  );
  if (typeof command !== 'string' || typeof cwd !== 'string') return '';
  const program = isPathInside(cwd, command) ? `./${relative(cwd, command)}` : command;
  const words = [program, ...(Array.isArray(args) ? args.map(String) : [])];
  return formatLaunchCommand(words, getRecordOrEmptyObject(env), relative(context.folder, cwd));
}

/**
 * Lists the arguments for which `isShown` returns true, for the permission request. Further lines of an argument are
 * indented, so that they can't be mistaken for other arguments.
 */
const listDetails = (input: Arguments, isShown: (name: string) => boolean): string[] =>
  Object.entries(input)
    .filter(([name]) => !isShown(name) && !HIDDEN_ARGUMENTS.has(name))
    .map(([name, value]) => {
      const text = typeof value === 'string' ? value : JSON.stringify(value);
      return `${name.replaceAll('_', ' ')}: ${text.replaceAll('\n', '\n  ')}`;
    });

/**
 * Returns what a permanent permission for a tool covers, in words for the user. Returns an empty string if this depends
 * on the arguments.
 */
function subjectOf(name: string, type: string): string {
  if (type === 'browser') {
    const isLook = isReadOnlyAccessLevel(getDesktopToolAccessLevel(name, type));
    return `${isLook ? 'Viewing' : 'Opening and using'} pages in the built-in browser`;
  }
  if (type === 'deployment') return 'Merging the chat’s work and publishing the app';
  if (name === 'preview_status') return 'Viewing the preview and its log';
  return RUNS_PROGRAM.has(name) ? '' : name;
}

/** Returns the command line for the permission request. A permanent permission covers only this exact command line. */
const programView = (command: string, line: string) => ({
  command,
  subject: line && `preview ${line}`,
});

function describeByName(name: string): { verb: string; target: string } {
  const [verb = name, ...rest] = name.split('_');
  return { verb: verb.charAt(0).toUpperCase() + verb.slice(1), target: rest.join(' ') };
}

/**
 * The tools that the desktop runs for agents. The desktop receives an event for each call, and sends back the result.
 */
export class DesktopTools {
  readonly #events: EventStream;
  readonly #openCalls = new Map<string, (result: ToolResult | undefined) => void>();
  /** The page descriptions that each agent has received, by conversation ID. */
  readonly #lastDescriptions = new Map<string, SentPageDescriptions>();
  readonly #knownElements = new Map<string, KnownPageElements>();
  #tools: AgentTool[] = [];

  constructor(events: EventStream) {
    this.#events = events;
  }

  get tools(): AgentTool[] {
    return this.#tools;
  }

  replace(definitions: Record<string, unknown>[]): void {
    this.#tools = definitions
      .filter(isDefinition)
      .map((definition) => this.#createTool(definition as unknown as DesktopToolDefinition));
  }

  complete(requestId: string, result: ToolResult | undefined): void {
    this.#openCalls.get(requestId)?.(result);
  }

  #createTool({ name, description, capability, input_schema }: DesktopToolDefinition): AgentTool {
    const type = capability?.type ?? '';
    const names = Object.keys(getRecordOrEmptyObject(input_schema?.properties));
    // Removes arguments that the tool's schema doesn't contain. The desktop would accept some of them, such as the ID
    // of another chat.
    const keepKnownArguments = (input: Arguments): Arguments =>
      Object.fromEntries(names.flatMap((key) => (key in input ? [[key, input[key]]] : [])));
    return {
      name,
      description,
      inputSchema: input_schema ?? { type: 'object', properties: {} },
      ...(WORK_IN_FOLDER.has(name) && { worksInFolder: true }),
      view: (input) => ({
        ...(describeBrowserToolCall(name, keepKnownArguments(input)) ?? describeByName(name)),
        reach: getDesktopToolAccessLevel(name, type, input),
        subject: subjectOf(name, type),
      }),
      askFor: async (input, context) =>
        await this.#askFor(name, type, keepKnownArguments(input), context),
      run: async (input, context) =>
        await withModelFiles(
          await this.#run(name, keepKnownArguments(input), context),
          context.seesFiles,
        ),
    };
  }

  async #askFor(
    name: string,
    type: string,
    input: Arguments,
    context: ToolCallContext,
  ): Promise<PermissionRequestDetails> {
    const isDescribed = describeBrowserToolCall(name, input) !== undefined;
    const isShown = (argument: string) =>
      (isDescribed && DESCRIBED_ARGUMENTS.has(argument)) ||
      (RUNS_PROGRAM.has(name) && COMMAND_LINE_ARGUMENTS.has(argument));
    const details = listDetails(input, isShown);

    if (name === 'preview_configure') {
      const view = programView(
        getCommandLine(input, context),
        getDesktopCommandLine(input, context),
      );
      return { details, view };
    }
    if (name === 'preview_run') {
      const { previewCommand } = await this.#findSubject(input, context);
      return { details, view: programView(previewCommand, previewCommand) };
    }
    if (type !== 'browser') return { details, view: {} };

    const { site, isLocal, tabId, pageUrl } = await this.#findSubject(input, context);
    const element = this.#knownElements.get(context.conversationId)?.find(tabId, pageUrl, input);
    // Adds the site's name to the permission request, unless the call contains an address, which already shows the
    // site.
    if (site && !input.url) details.unshift(`on ${site}`);
    if (element) details.unshift(`element: ${element}`);
    return {
      details,
      view: { reach: getDesktopToolAccessLevel(name, type, input, isLocal) },
      site,
    };
  }

  /** Asks the desktop which page or preview a tool call would use. */
  async #findSubject({ tab_id, url }: Arguments, context: ToolCallContext) {
    const args = {
      tab_id,
      url,
      conversation_id: context.chatId,
      project_path: context.folder || undefined,
    };
    const result = await this.call('browser_subject', args, context.callId, context.signal);
    if (result?.outcome?.$case !== 'browserSubject') {
      throw new ToolRefusal(
        'The tool did not run, because its browser page or preview was not found. Try again.',
      );
    }
    return result.outcome.browserSubject;
  }

  async #run(
    toolName: string,
    input: Record<string, unknown>,
    context: ToolCallContext,
  ): Promise<ToolAnswer> {
    const { callId, signal } = context;
    const args = convertAgentArgumentsForDesktopTool(toolName, input, context);
    const lastDescriptions = this.#lastDescriptions.get(context.conversationId) ?? new Map();
    this.#lastDescriptions.set(context.conversationId, lastDescriptions);
    const result = await this.call(toolName, args, callId, signal);
    if (result?.outcome?.$case === 'browserSnapshot') {
      const elements = this.#knownElements.get(context.conversationId) ?? new KnownPageElements();
      this.#knownElements.set(context.conversationId, elements);
      elements.recordSnapshot(result.outcome.browserSnapshot);
    }
    return convertDesktopToolResultForModel(result, lastDescriptions);
  }

  /** Asks the desktop application to run one of its tools, which can also be a tool that isn't offered to models. */
  async call(
    toolName: string,
    args: Record<string, unknown>,
    toolCallId: string,
    signal: AbortSignal,
  ): Promise<ToolResult | undefined> {
    signal.throwIfAborted();
    const requestId = crypto.randomUUID();
    const withdraw = (reason: 'cancelled' | 'timeout') => {
      // If the request hasn't been sent to the desktop yet, removes it from the queue. There is then nothing to cancel.
      if (this.#events.removeWaitingRequests((event) => event.requestId === requestId)) return;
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
        this.#openCalls.set(requestId, resolve);
        abort = () => {
          withdraw('cancelled');
          reject(signal.reason);
        };
        signal.addEventListener('abort', abort, { once: true });
        timer = setTimeout(() => {
          withdraw('timeout');
          reject(new ToolRefusal('Vostrel did not respond in time.'));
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
      this.#openCalls.delete(requestId);
    }
  }
}
