/*
 * Provides both ends that a test of the agent runtime needs: a simulated cloud service with HTTP
 * routes and a WebSocket link, and the built runtime as a child process that is controlled through
 * gRPC on a Unix socket. `configure` gives the runtime the service's address and token, so the
 * service must have been started before. A submitted prompt then reaches the service as a command,
 * which goes back over the link as `turn.start`. The runtime answers with turn reports, which the
 * service records and acknowledges. Tests steer the service through its public fields and read
 * there what has arrived.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, realpath } from 'node:fs/promises';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { json } from 'node:stream/consumers';
import { promisify } from 'node:util';
import { type CallOptions, credentials, type Metadata, type ServiceError } from '@grpc/grpc-js';
import { expect } from 'vitest';
import {
  ConfigureRuntimeRequest,
  LocalRuntimeServiceClient,
  SubmitPromptRequest,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { type WebSocket, WebSocketServer } from 'ws';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import {
  type ConversationCommand,
  REHEARSAL_MODEL_ID,
  RUNTIME_LINK_PATH,
  type RuntimeToService,
  type ServiceToRuntime,
  type TurnReport,
} from '../local/runtime-link';
import { eventually, WAIT } from './eventually';

/**
 * This is build output, so the program must have been built before the tests run, and changed
 * sources have no effect on them until the next build.
 */
export const RUNTIME_PROGRAM = join(import.meta.dirname, '../dist/release/local/agent-runtime.js');
export const ACCESS_TOKEN = 'access-token-that-nobody-may-see';

/** Names of real models, because the agent runtime and its model SDK enable some features by model name. */
const MODEL_NAMES = {
  a_model: 'some-model',
  anthropic: 'claude-opus-5-5',
  openai: 'gpt-6.1-sol',
  openrouter: 'anthropic/claude-opus-5.5',
};

type RuntimeEvent = { type: string } & Record<string, unknown>;

/** A chat in the simulated cloud service. */
export interface TestConversation {
  folder: string;
  /** The status codes with which the first requests for this chat fail. */
  failures?: number[];
  /**
   * The service reports `full_access` if this is not set.
   */
  permissionMode?: string;
  /** The chat's worktree. By default, the chat changes files directly in `folder`. */
  worktree?: string;
  /**
   * Errors for the next `host-operations` requests. Each one is used up by one request, and after
   * the last one the requests succeed again.
   */
  refusals?: { message: string; retryable: boolean }[];
  /** Whether the chat has no folder until it changes files for the first time. */
  isUnbound?: boolean;
  /** The branch that the worktree is merged into. If it is set, `folder` is a worktree. */
  baseBranch?: string;
  /** Whether earlier work of the chat is on the computer of a former host. */
  hasWorkElsewhere?: boolean;
  /**
   * The list of attachments is served without `content`, which has to be requested separately for
   * each attachment.
   */
  attachments?: { attachment_id: string; filename: string; mime_type: string; content: Buffer }[];
}

/** Simulates the cloud service for an agent runtime, as far as it is needed to run turns. */
export class SimulatedCloudService {
  readonly conversations = new Map<string, TestConversation>();
  /**
   * The position in this list determines a command's sequence number and message IDs, so entries
   * must not be removed or reordered.
   */
  readonly commands: ConversationCommand[] = [];
  readonly reports: TurnReport[] = [];
  readonly events: RuntimeEvent[] = [];
  readonly received: RuntimeToService[] = [];
  participants = [{ user_id: 'user-2', display_name: 'Colin', email: 'colin@example.com' }];
  readonly placesAsked: Record<string, unknown>[] = [];
  /** The requests to start subagents. */
  readonly delegations: Record<string, unknown>[] = [];
  /** How many of the next requests to start a subagent get no response. */
  lostAnswers = 0;
  /**
   * Checked for HTTP requests and for the link alike. A test can change it to make the service
   * reject the token that the runtime holds.
   */
  acceptedToken = ACCESS_TOKEN;
  /** Everything that the agent runtime has sent, to check that it contains no secrets. */
  traffic = '';
  address = '';
  /**
   * The link that was opened last. Messages to the runtime go to this one, even if an earlier link
   * is still open.
   */
  #link: WebSocket | null = null;
  readonly #sockets = new WebSocketServer({ noServer: true });
  readonly #server = createServer(async (request, response) => {
    const [status, body] = await this.#answer(request);
    // Status 0 stands for a lost answer: the connection is cut without a response, although the
    // request has been handled.
    if (status === 0) {
      response.destroy();
      return;
    }
    response.writeHead(status, { 'Content-Type': 'application/json' });
    // Attachments are sent as raw bytes, because `JSON.stringify` would turn a buffer into an
    // object with a list of numbers.
    response.end(Buffer.isBuffer(body) ? body : JSON.stringify(body));
  });

  async start(): Promise<void> {
    this.#server.on('upgrade', (request, socket, head) => {
      if (request.url !== RUNTIME_LINK_PATH || !this.#isSignedIn(request)) {
        // An upgrade request comes with a bare socket and no response object, so the refusal is
        // written as raw HTTP.
        socket.end('HTTP/1.1 401 Unauthorized\r\nContent-Length: 0\r\nConnection: close\r\n\r\n');
        return;
      }
      this.#sockets.handleUpgrade(request, socket, head, (link) => {
        this.#link = link;
        link.on('message', (data) => this.#receive(JSON.parse(String(data)), String(data)));
      });
    });
    // Port 0 lets the operating system choose a free port, so test files can run side by side. The
    // address is therefore unknown until the server listens.
    this.#server.listen(0, '127.0.0.1');
    await once(this.#server, 'listening');
    this.address = `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
  }

  async stop(): Promise<void> {
    // The link has to be ended separately, because `closeAllConnections` leaves out sockets that
    // were upgraded to WebSocket, and `close` would wait for them.
    this.dropLink();
    this.#server.closeAllConnections();
    // `resolve` also takes the error that `close` reports for a server that is not running, so a
    // test may stop the service itself before the cleanup does it again.
    await new Promise((resolve) => this.#server.close(resolve));
  }

  dropLink(): void {
    // Ends the connection without the closing handshake, so the runtime experiences it as a sudden
    // loss.
    this.#link?.terminate();
  }

  send(message: ServiceToRuntime): void {
    // Without a link the message is dropped silently. It is not kept for a later connection.
    this.#link?.send(JSON.stringify(message));
  }

  /** Waits until the agent runtime has received everything that was sent to it. */
  async waitForDelivery(): Promise<void> {
    if (!this.#link) throw new Error('The runtime is not there.');
    // WebSocket messages arrive in order, so the answer to a ping shows that everything sent
    // before it has arrived, though not that the runtime has finished acting on it. The listener
    // is added before the ping so that the pong cannot be missed.
    const answered = once(this.#link, 'pong');
    this.#link.ping();
    await answered;
  }

  /**
   * Builds the message that starts the turn of a command, which must already be in `commands`. The
   * IDs follow from its position: the second command gets `user-2`, `assistant-2` and sequence 2,
   * the same values that `#answer` returns for it.
   */
  createStartMessage(commandId: string): Extract<ServiceToRuntime, { type: 'turn.start' }> {
    const index = this.commands.findIndex(({ command_id }) => command_id === commandId);
    return {
      type: 'turn.start',
      command: this.commands[index] as ConversationCommand,
      user_message_id: `user-${index + 1}`,
      assistant_message_id: `assistant-${index + 1}`,
      execution_sequence: index + 1,
      history: [],
    };
  }

  /**
   * Waits until a turn has ended, and returns its last report. There is no time limit as long as new reports arrive.
   */
  async waitForTurnEnd(commandId: string): Promise<TurnReport> {
    for (let known = 0; ; ) {
      // Each pass waits for more reports than the last pass saw, with a new time limit. If one
      // report has arrived and its status is `streaming`, `known` becomes 1 and the next pass
      // needs at least two.
      const reports = await eventually(() => {
        const found = this.reports.filter(({ command_id }) => command_id === commandId);
        expect(found.length, `news of ${commandId}`).toBeGreaterThan(known);
        return found;
      });
      const last = reports.at(-1) as TurnReport;
      if (last.status !== 'streaming') return last;
      known = reports.length;
    }
  }

  #isSignedIn(request: IncomingMessage): boolean {
    return request.headers.authorization === `Bearer ${this.acceptedToken}`;
  }

  async #answer(request: IncomingMessage): Promise<[number, unknown]> {
    if (!this.#isSignedIn(request)) return [401, { detail: 'Sign in again.' }];
    // The path starts with a slash, so the first part is empty. The second part is skipped, and
    // the third and fourth are the kind of resource and its ID.
    const [, , kind, id = '', action, , attachmentId] = (request.url ?? '').split('/');
    if (kind === 'conversations') {
      const conversation = this.conversations.get(id);
      if (!conversation) return [404, { detail: 'No such conversation.' }];
      const { attachments = [] } = conversation;
      // Checked before the action, because the path of a single attachment also contains the
      // action `attachments` and would otherwise get the list.
      if (attachmentId) {
        const found = attachments.find(({ attachment_id }) => attachment_id === attachmentId);
        return [found ? 200 : 404, found?.content ?? {}];
      }
      if (action === 'attachments') {
        return [200, attachments.map(({ content: _, ...record }) => record)];
      }
      if (action === 'delegations') {
        this.delegations.push((await json(request)) as Record<string, unknown>);
        // The request is recorded before its answer may get lost, so tests see it either way. With
        // `lostAnswers` at 2, two requests get no response and the third gets status 200.
        return this.lostAnswers-- > 0 ? [0, {}] : [200, {}];
      }
      if (action === 'participants') return [200, this.participants];
      if (action === 'host-operations') {
        const asked = (await json(request)) as object;
        this.placesAsked.push({ conversation_id: id, ...asked });
        return [200, { response: this.#place(conversation) }];
      }
      // Only requests for the conversation itself get here, so the routes above do not use up
      // failures. With `[503, 500]`, the first two requests fail with these codes and the third
      // succeeds.
      const failure = conversation.failures?.shift();
      if (failure !== undefined) return [failure, { detail: 'Not now.' }];
      return [
        200,
        {
          id,
          permission_mode: conversation.permissionMode ?? 'full_access',
          model_selection: { provider: 'openrouter', model_id: REHEARSAL_MODEL_ID },
          ...(conversation.isUnbound
            ? { host_runtime: { workspace_path: conversation.folder } }
            : {
                metadata: {
                  git: {
                    mode: conversation.baseBranch ? 'worktree' : 'local',
                    resolved_project_path: conversation.folder,
                    base_branch: conversation.baseBranch,
                  },
                  has_work_elsewhere: conversation.hasWorkElsewhere,
                },
              }),
        },
      ];
    }
    if (kind === 'credentials') return [200, { resolved_model_names: MODEL_NAMES }];
    if (kind !== 'conversation-actors' || action !== 'commands') return [404, {}];
    let text = '';
    for await (const chunk of request) text += chunk;
    const { command } = JSON.parse(text) as { command: ConversationCommand };
    // A command that is sent again keeps its number and starts no second turn. The first command
    // makes `push` return 1, and when it is repeated, `known` is 0 and the sequence is again 1.
    const known = this.commands.findIndex(({ command_id }) => command_id === command.command_id);
    const sequence = known < 0 ? this.commands.push(command) : known + 1;
    const stored = {
      actor_sequence: sequence,
      user_message_id: `user-${sequence}`,
      assistant_message_id: `assistant-${sequence}`,
    };
    // This goes out over the link before the HTTP response is written, so the runtime may be told
    // to start a turn before it knows that its command was accepted.
    if (known < 0 && command.kind === 'send')
      this.send(this.createStartMessage(command.command_id));
    return [200, { duplicate: known >= 0, stored: { command, ...stored } }];
  }

  #place({ folder, refusals, worktree = folder }: TestConversation): object {
    const refusal = refusals?.shift();
    // A refusal is part of a response with status 200, unlike `failures`, which become HTTP status
    // codes.
    if (refusal) return { error: { code: 'INTERNAL', ...refusal } };
    return { result: { git: { resolved_project_path: worktree, repo_root: folder } } };
  }

  #receive(message: RuntimeToService, text: string): void {
    this.traffic += text;
    this.received.push(message);
    if (message.type === 'register') {
      // The current message is already in `received`, so the first registration gets generation 1
      // and one after a reconnection gets 2.
      const generation = this.received.filter(({ type }) => type === 'register').length;
      this.send({ type: 'registered', runtime_id: 'runtime-1', generation, user_id: 'user-1' });
    } else if (message.type === 'conversation.event') {
      this.events.push(message.event as RuntimeEvent);
    } else if (message.type === 'turn.report') {
      this.reports.push(message.report);
      const { conversation_id, command_id, revision } = message.report;
      // Acknowledges exactly the revision that was stored, after it has been added to `reports`.
      this.send({ type: 'turn.stored', conversation_id, command_id, revision });
    }
  }
}

type Client = LocalRuntimeServiceClient;
/** The types of a method's request and response, taken from its overload with all parameters. */
type Call<Name extends keyof Client> = Client[Name] extends (
  request: infer Request,
  metadata: Metadata,
  options: Partial<CallOptions>,
  callback: (error: ServiceError | null, answer: infer Answer) => void,
) => unknown
  ? { request: Request; answer: Answer }
  : never;

/** An agent runtime that runs as a separate program, as in the desktop application. */
export class StartedRuntime {
  readonly events: RuntimeEvent[] = [];
  log = '';
  readonly child: ChildProcess;
  readonly client: LocalRuntimeServiceClient;
  readonly #folder: string;

  private constructor(folder: string, environment: Record<string, string>) {
    this.#folder = folder;
    const socketPath = join(folder, 'runtime.sock');
    // The program is started directly rather than through Node.js, so the file must be executable.
    // The variables of a test take precedence over inherited ones.
    this.child = spawn(RUNTIME_PROGRAM, ['--socket-path', socketPath], {
      stdio: ['ignore', 'pipe', 'pipe'],
      env: { ...process.env, ...environment },
    });
    // Reading both streams also keeps their pipes from filling up, which would block the runtime
    // when it writes its log.
    for (const stream of [this.child.stdout, this.child.stderr]) {
      stream?.on('data', (chunk) => {
        this.log += chunk;
      });
    }
    // The client exists before the program has created its socket, so the first attempts to
    // connect may fail. The short delays make it try again soon instead of after gRPC's longer
    // default.
    this.client = new LocalRuntimeServiceClient(
      `unix:${socketPath}`,
      credentials.createInsecure(),
      {
        'grpc.initial_reconnect_backoff_ms': 50,
        'grpc.max_reconnect_backoff_ms': 100,
      },
    );
  }

  static async start(environment: Record<string, string> = {}): Promise<StartedRuntime> {
    // The temporary folder can be reached through a symbolic link, as on macOS, and `realpath`
    // gives the path that programs will report.
    const folder = await realpath(await mkdtemp(join(tmpdir(), 'agent-runtime-')));
    const runtime = new StartedRuntime(folder, environment);
    await promisify(runtime.client.waitForReady.bind(runtime.client))(Date.now() + WAIT.timeout);
    const stream = runtime.client.watchEvents({});
    stream.on('data', ({ event: waitForEvent }) => runtime.events.push(waitForEvent));
    // The stream breaks when the runtime ends, and an `error` event without a listener would be
    // thrown as an exception.
    stream.on('error', () => {});
    return runtime;
  }

  async call<Name extends keyof Client>(
    name: Name,
    request: Call<Name>['request'],
  ): Promise<Call<Name>['answer']> {
    const method = this.client[name] as (
      request: unknown,
      callback: (error: ServiceError | null, answer: Call<Name>['answer']) => void,
    ) => unknown;
    // Turns the callback of the gRPC client into a promise. It rejects with the original
    // `ServiceError`, so tests can examine its code and metadata.
    return await new Promise((resolve, reject) => {
      method.call(this.client, request, (error, answer) =>
        error ? reject(error) : resolve(answer),
      );
    });
  }

  /**
   * Asks the agent runtime to shut down. Ignores errors, because the process may end before it has sent the response.
   */
  async shutDown(): Promise<void> {
    await this.call('shutdown', {}).catch(() => {});
  }

  async configure(
    service: { address: string },
    options: Partial<ConfigureRuntimeRequest> & { paths?: string[] } = {},
  ): Promise<void> {
    // `paths` is not a field of the request and goes into a call of its own. The remaining options
    // replace the defaults below, for example `credentialVersion`.
    const { paths = [], ...request } = options;
    await this.call(
      'configureRuntime',
      ConfigureRuntimeRequest.fromPartial({
        apiBaseUrl: service.address,
        accessToken: ACCESS_TOKEN,
        originRuntimeId: 'origin-1',
        accountId: 'user-1',
        credentialVersion: 1,
        ...request,
      }),
    );
    await this.call('replaceProjectPaths', { projectPaths: paths, generation: 1 });
    // The connection to the service is set up in the background, so this polls the status until
    // the session is in the expected phase. It cannot succeed while the service is stopped.
    await eventually(async () => {
      const status = await this.call('getRuntimeStatus', {});
      expect(status.backendSessionPhase).toBe(5);
    });
  }

  /**
   * Sends a prompt. The client message ID serves as the command ID in the service, so tests pass
   * the same ID to `waitForTurnEnd`.
   */
  submit(conversationId: string, clientMessageId: string, message: string, more = {}) {
    return this.call(
      'submitPrompt',
      SubmitPromptRequest.fromPartial({ conversationId, clientMessageId, message, ...more }),
    );
  }

  async event(type: string): Promise<RuntimeEvent> {
    return await eventually(() => {
      // Finds the first event of this type since the start, so it returns at once if one has
      // arrived earlier and does not wait for a newer one.
      const event = this.events.find((candidate) => candidate.type === type);
      expect(event, `${type} among the events`).toBeDefined();
      return event as RuntimeEvent;
    });
  }

  async stop(): Promise<void> {
    this.client.close();
    // A process that was ended by a signal has no exit code, so both fields are checked. Waiting
    // for the exit of a process that is already gone would never end.
    if (this.child.exitCode === null && this.child.signalCode === null) {
      const exited = once(this.child, 'exit');
      this.child.kill();
      await exited;
    }
    await removeFolderWithRetries(this.#folder);
  }
}
