import { relative, resolve } from 'node:path';
import type { ToolResult } from 'vostrel-sidecar-runtime/proto/generated/vostrel/agent';
import { recordOrEmpty } from '../../../base/common/is-record';
import { formatLaunchCommand } from '../../../base/common/quote-for-shell';
import type { EventStream } from '../event-stream';
import { convertPictureForModel } from '../models/model-picture';
import { isReadOnly, getDesktopToolReach } from '../turns/permission-rules';
import type { AgentTool, PermissionRequestDetails, ToolAnswer, ToolCallContext } from './agent-tool';
import { describeBrowserCall, DESCRIBED_ARGUMENTS } from './describe-browser-call';
import { isInside, ToolRefusal } from './contained-path';
import { convertDesktopResult, type LastPageDescriptions } from './desktop-tool-result';
import { convertDesktopToolArguments } from './desktop-tool-arguments';
import { KnownPageElements } from './known-page-elements';

const TIMEOUT_MS = 300_000;

/** What they run or write is the chat's own, and would be lost where the chat does not stay. */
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

/** Screens with many pixels give pictures that are larger than models take. */
async function withModelFiles(answer: ToolAnswer, seesFiles: boolean): Promise<ToolAnswer> {
  const pictures = await Promise.all(
    (answer.files ?? []).map(({ data }) => seesFiles && convertPictureForModel(Buffer.from(data, 'base64'))),
  );
  return { ...answer, files: pictures.filter((picture) => picture !== false && picture !== null) };
}

type Arguments = Record<string, unknown>;

/** A question shows every argument but these, which let nothing happen that it doesn't show. */
const LEFT_OUT = new Set([
  // How long to wait, and what comes into sight. Of the tab its site is shown.
  'timeout_ms',
  'include_image',
  'focus',
  'activate',
  'tab_id',
  // When a server counts as ready, and its page: the desktop takes only addresses of this computer.
  'expected_url',
  'readiness_type',
  'readiness_url',
  'readiness_port',
  'readiness_host',
  'readiness_expect_status',
  'readiness_timeout_ms',
]);

/** Those of the program that is to be run: they are its line. */
const IN_LINE = new Set(['command', 'args', 'env', 'cwd']);

/** The program that the tool is to run, for the user to see before it may. */
function commandOf(
  { command, args, env, cwd = '.' }: Arguments,
  { folder, project }: Pick<ToolCallContext, 'folder' | 'project'>,
): string {
  if (typeof command !== 'string') return '';
  const words = [command, ...(Array.isArray(args) ? args.map(String) : [])];
  const place = resolve(folder, String(cwd));
  const root = isInside(folder, place) ? folder : project;
  return formatLaunchCommand(words, recordOrEmpty(env), relative(root, place));
}

/** The same program as the desktop names it once it is set up. */
function lineOnDesktop(input: Arguments, use: ToolCallContext): string {
  const { command, args, env, cwd } = convertDesktopToolArguments('preview_configure', input, use);
  if (typeof command !== 'string' || typeof cwd !== 'string') return '';
  const program = isInside(cwd, command) ? `./${relative(cwd, command)}` : command;
  const words = [program, ...(Array.isArray(args) ? args.map(String) : [])];
  return formatLaunchCommand(words, recordOrEmpty(env), relative(use.folder, cwd));
}

/** What else a call says, each in lines that pass for nobody else's. */
const detailsOf = (input: Arguments, isShown: (name: string) => boolean): string[] =>
  Object.entries(input)
    .filter(([name]) => !isShown(name) && !LEFT_OUT.has(name))
    .map(([name, value]) => {
      const text = typeof value === 'string' ? value : JSON.stringify(value);
      return `${name.replaceAll('_', ' ')}: ${text.replaceAll('\n', '\n  ')}`;
    });

/**
 * What a lasting permission covers; empty where only the whole question says it. Nobody wants to be asked
 * for each kind of input in a page; who may use pages may not yet look at those where the user is signed in.
 */
function subjectOf(name: string, type: string): string {
  if (type === 'browser') {
    const isLook = isReadOnly(getDesktopToolReach(name, type));
    return `${isLook ? 'Looking at' : 'Opening and using'} pages in the browser beside the chat`;
  }
  if (type === 'deployment') return 'Merging its work into the project, and publishing that';
  if (name === 'preview_status') return 'Looking at the preview and its log';
  return RUNS_PROGRAM.has(name) ? '' : name;
}

/** A lasting permission covers the program that is shown, with just these variables: to set it up, and to run it. */
const programView = (command: string, line: string) => ({
  command,
  subject: line && `preview ${line}`,
});

function sentence(name: string): { verb: string; target: string } {
  const [verb = name, ...rest] = name.split('_');
  return { verb: verb.charAt(0).toUpperCase() + verb.slice(1), target: rest.join(' ') };
}

/** The tools that the desktop runs for the agent: it is asked by an event, and answers with a call. */
export class DesktopTools {
  readonly #events: EventStream;
  readonly #open = new Map<string, (result: ToolResult | undefined) => void>();
  /** By conversation. */
  readonly #told = new Map<string, LastPageDescriptions>();
  readonly #elements = new Map<string, KnownPageElements>();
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
      .map((definition) => this.#toolOf(definition as unknown as DesktopToolDefinition));
  }

  complete(requestId: string, result: ToolResult | undefined): void {
    this.#open.get(requestId)?.(result);
  }

  #toolOf({ name, description, capability, input_schema }: DesktopToolDefinition): AgentTool {
    const type = capability?.type ?? '';
    const names = Object.keys(recordOrEmpty(input_schema?.properties));
    // The wire knows more, such as for whom the call is, and other ways to write the same.
    const known = (input: Arguments): Arguments =>
      Object.fromEntries(names.flatMap((key) => (key in input ? [[key, input[key]]] : [])));
    return {
      name,
      description,
      inputSchema: input_schema ?? { type: 'object', properties: {} },
      ...(WORK_IN_FOLDER.has(name) && { worksInFolder: true }),
      view: (input) => ({
        ...(describeBrowserCall(name, known(input)) ?? sentence(name)),
        reach: getDesktopToolReach(name, type, input),
        subject: subjectOf(name, type),
      }),
      askFor: async (input, use) => await this.#askFor(name, type, known(input), use),
      run: async (input, use) =>
        await withModelFiles(await this.#run(name, known(input), use), use.seesFiles),
    };
  }

  async #askFor(name: string, type: string, input: Arguments, use: ToolCallContext): Promise<PermissionRequestDetails> {
    const isOfBrowser = describeBrowserCall(name, input) !== undefined;
    const isShown = (argument: string) =>
      (isOfBrowser && DESCRIBED_ARGUMENTS.has(argument)) || (RUNS_PROGRAM.has(name) && IN_LINE.has(argument));
    const details = detailsOf(input, isShown);
    if (name === 'preview_configure')
      return { details, view: programView(commandOf(input, use), lineOnDesktop(input, use)) };
    if (type !== 'browser' && name !== 'preview_run') return { details, view: {} };
    const { tab_id, url } = input;
    const args = {
      tab_id,
      url,
      conversation_id: use.chatId,
      project_path: use.folder || undefined,
    };
    const result = await this.call('browser_subject', args, use.callId, use.signal);
    const outcome = result?.outcome;
    if (outcome?.$case !== 'browserSubject')
      throw new ToolRefusal('The desktop does not say what this is about. Try again.');
    const { site, isLocal, previewCommand, tabId, pageUrl } = outcome.browserSubject;
    if (name === 'preview_run')
      return { details, view: programView(previewCommand, previewCommand) };
    const isOnPage = site && !url;
    const element = this.#elements.get(use.conversationId)?.find(tabId, pageUrl, input);
    return {
      details: [
        ...(element ? [`element: ${element}`] : []),
        ...(isOnPage ? [`on ${site}`] : []),
        ...details,
      ],
      view: { reach: getDesktopToolReach(name, type, input, isLocal) },
      site,
    };
  }

  async #run(toolName: string, input: Record<string, unknown>, use: ToolCallContext): Promise<ToolAnswer> {
    const { callId, signal } = use;
    const args = convertDesktopToolArguments(toolName, input, use);
    const told = this.#told.get(use.conversationId) ?? new Map();
    this.#told.set(use.conversationId, told);
    const result = await this.call(toolName, args, callId, signal);
    if (result?.outcome?.$case === 'browserSnapshot') {
      const elements = this.#elements.get(use.conversationId) ?? new KnownPageElements();
      this.#elements.set(use.conversationId, elements);
      elements.recordSnapshot(result.outcome.browserSnapshot);
    }
    return convertDesktopResult(result, told);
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
