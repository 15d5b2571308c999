/** `npm run bench:agent`: measures the built agent runtime with the built cloud service and a simulated model. */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { setTimeout as sleep } from 'node:timers/promises';
import { credentials } from '@grpc/grpc-js';
import { Centrifuge, type Subscription } from 'centrifuge';
import { connect, credsAuthenticator, type NatsConnection } from 'nats';
import {
  HostActionRequest,
  HostActionResponse,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import {
  ConfigureRuntimeRequest,
  LocalRuntimeServiceClient,
  type RuntimeStatusResponse,
  SubmitPromptRequest,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import WebSocket from 'ws';
import { measureRepositoryCalls } from './repository-call-bench';
import { type ModelStep, SimulatedProviders } from './simulated-providers';

const ANSWERS_AFTER_MS = 300;
const ROUNDS = 15;
const CALLS = 10;
const CALL_MS = 1_000;
const STEPS = 150;
const LONGEST_TASK_MS = 180_000;

const programs = join('dist', 'release', 'local');
const median = (values: number[]): number =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;

/** Returns the simulated model's answer to a request. Each measurement sets its own function. */
let play: (body: string) => ModelStep = () => ({ text: 'Good day.' });
const providers = new SimulatedProviders(({ body }) => play(body));
const addresses = await providers.start();
const folder = await realpath(await mkdtemp(join(tmpdir(), 'vostrel-bench-')));
const project = join(folder, 'project');
await mkdir(project);

const cloud = spawn(
  process.execPath,
  [join(programs, 'cloud.js'), '--data', join(folder, 'data'), '--mode', 'test'],
  { stdio: ['ignore', 'pipe', 'inherit'] },
);
const [line] = await once(createInterface({ input: cloud.stdout }), 'line');
const { address } = JSON.parse(line) as { address: string };

let token = '';
async function request<Answer>(method: string, path: string, body?: unknown): Promise<Answer> {
  const response = await fetch(address + path, {
    method,
    headers: { 'Content-Type': 'application/json', Authorization: `Bearer ${token}` },
    ...(body === undefined ? {} : { body: JSON.stringify(body) }),
  });
  if (!response.ok) throw new Error(`${path}: ${response.status} ${await response.text()}`);
  return (await response.json()) as Answer;
}

const socketPath = join(folder, 'runtime.sock');
const runtime = spawn(join(programs, 'agent-runtime.js'), ['--socket-path', socketPath], {
  stdio: ['ignore', 'ignore', 'inherit'],
  env: { ...process.env, ...addresses, VOSTREL_USER_DATA_PATH: folder },
});
const client = new LocalRuntimeServiceClient(`unix:${socketPath}`, credentials.createInsecure(), {
  'grpc.max_reconnect_backoff_ms': 100,
});

function call<Request, Answer>(
  method: (request: Request, callback: (error: Error | null, answer: Answer) => void) => unknown,
  message: Request,
): Promise<Answer> {
  return new Promise((resolve, reject) => {
    method.call(client, message, (error, answer) => (error ? reject(error) : resolve(answer)));
  });
}

const status = () => call<object, RuntimeStatusResponse>(client.getRuntimeStatus, {});

async function configure(): Promise<void> {
  const session = await request<{ access_token: string; user: { id: string } }>(
    'POST',
    '/auth/dev-login',
    { profile: 'host' },
  );
  token = session.access_token;
  await new Promise<void>((resolve, reject) => {
    client.waitForReady(Date.now() + 20_000, (error) => (error ? reject(error) : resolve()));
  });
  await call(
    client.configureRuntime,
    ConfigureRuntimeRequest.fromPartial({
      apiBaseUrl: address,
      accessToken: token,
      accountId: session.user.id,
      originRuntimeId: 'bench',
      credentialVersion: 1,
      providerSecrets: { anthropic: 'sk-bench-key' },
    }),
  );
  await call(client.replaceProjectPaths, { projectPaths: [project], generation: 1 });
  while ((await status()).backendSessionPhase !== 5) await sleep(20);
}

/**
 * Simulates the desktop, which answers requests of the agent runtime. It allows every chat to change files in the
 * project folder.
 */
async function answerForDesktop(): Promise<NatsConnection> {
  const { runtimeId, runtimeGeneration } = await status();
  const access = await request<{ servers: string[]; credentials: string; subject: string }>(
    'POST',
    '/chat/host-actions/nats-credentials',
    { runtime_id: runtimeId, generation: runtimeGeneration },
  );
  const desktop = await connect({
    servers: access.servers,
    authenticator: credsAuthenticator(new TextEncoder().encode(access.credentials)),
  });
  const result = { git: { resolved_project_path: project, repo_root: project } };
  desktop.subscribe(access.subject, {
    callback(_, message) {
      const { actionId, expectedRuntime } = HostActionRequest.decode(message.data);
      const answer = { actionId, expectedRuntime, completedAt: new Date() };
      message.respond(
        HostActionResponse.encode({ ...answer, outcome: { $case: 'result', result } }).finish(),
      );
    },
  });
  await desktop.flush();
  return desktop;
}

async function newConversation(): Promise<string> {
  const { runtimeGeneration } = await status();
  await request('PUT', '/projects/devices/bench', {
    suggested_name: 'Bench',
    platform: 'linux',
    origin_runtime_id: 'bench',
    runtime_generation: runtimeGeneration,
  });
  const opened = await request<{ id: string; checkout_binding_id: string }>('POST', '/projects', {
    name: 'Project',
    checkout: {
      device_id: 'bench',
      local_path: project,
      realpath_key: `path:${project}`,
      git_remote_fingerprint: 'none',
      git_root_fingerprint: 'none',
      checkout_kind: 'primary',
      origin_runtime_id: 'bench',
    },
    repository: null,
  });
  const { id } = await request<{ id: string }>('POST', '/chat/conversations', {
    project_id: opened.id,
    checkout_binding_id: opened.checkout_binding_id,
    model_selection: { provider: 'anthropic', model_id: 'anthropic_claude_haiku_5_5' },
    permission_mode: 'full_access',
  });
  return id;
}

type LiveEvent = { type: string } & Record<string, unknown>;

/** Subscribes to the events of a chat, like a window does. */
async function watch(conversationId: string): Promise<Subscription> {
  const centrifuge = new Centrifuge(`${address.replace('http', 'ws')}/connection/websocket`, {
    websocket: WebSocket,
    getToken: async () =>
      (await request<{ token: string }>('POST', '/auth/centrifugo-token')).token,
  });
  centrifuge.connect();
  const channel = centrifuge.newSubscription(`chat:conversation:${conversationId}`);
  channel.subscribe();
  await channel.ready(5_000);
  return channel;
}

const event = (channel: Subscription, matches: (event: LiveEvent) => boolean) =>
  new Promise<void>((resolve) => {
    const check = ({ data }: { data: LiveEvent }) => {
      if (!matches(data)) return;
      channel.off('publication', check);
      resolve();
    };
    channel.on('publication', check);
  });

const isIdle = ({ projection }: LiveEvent) =>
  (projection as { control: { phase: string } } | undefined)?.control.phase === 'idle';

const submit = (conversationId: string, message: string) =>
  call(
    client.submitPrompt,
    SubmitPromptRequest.fromPartial({
      conversationId,
      clientMessageId: crypto.randomUUID(),
      message,
    }),
  );

async function bareRequest(): Promise<number> {
  const start = performance.now();
  const response = await fetch(`${addresses.VOSTREL_ANTHROPIC_URL}/messages`, {
    method: 'POST',
    body: JSON.stringify({ messages: [{ role: 'user', content: 'Hello' }] }),
  });
  const reader = response.body?.pipeThrough(new TextDecoderStream()).getReader();
  for (let text = ''; !text.includes('text_delta'); ) text += (await reader?.read())?.value ?? '';
  const time = performance.now() - start;
  await reader?.cancel();
  return time;
}

/**
 * Returns the time until the agent begins to answer a prompt, as a multiple of the time that a direct request to the
 * provider takes.
 */
async function firstTokenRatio(): Promise<number> {
  providers.answersAfterMs = ANSWERS_AFTER_MS;
  const conversationId = await newConversation();
  const channel = await watch(conversationId);
  const bare: number[] = [];
  const whole: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    bare.push(await bareRequest());
    const ended = event(channel, isIdle);
    const answered = event(channel, ({ type }) => type === 'answer.delta');
    const start = performance.now();
    await submit(conversationId, 'Hello');
    await answered;
    whole.push(performance.now() - start);
    await ended;
  }
  providers.answersAfterMs = 0;
  return median(whole) / median(bare);
}

async function measureWaitingCalls(conversationId: string, count: number): Promise<number> {
  const channel = await watch(conversationId);
  const ended = event(channel, isIdle);
  const asked: number[] = [];
  play = (body) => {
    asked.push(performance.now());
    if (asked.length === 1) {
      const input = { command: 'sleep 60', run_in_background: true };
      return { calls: [{ name: 'project_shell', arguments: input }] };
    }
    if (asked.length > 2) return { text: 'Done.' };
    const task_id = [...body.matchAll(/background task ([\w-]+)\./g)].at(-1)?.[1];
    if (!task_id) throw new Error(`No task has begun: ${body.slice(-500)}`);
    const input = { task_id, block: true, timeout_ms: CALL_MS };
    const waits = { name: 'project_task_output', arguments: input };
    return { calls: Array.from({ length: count }, () => waits) };
  };
  await submit(conversationId, 'Wait.');
  await ended;
  return (asked[2] ?? Number.NaN) - (asked[1] ?? Number.NaN);
}

/**
 * Returns the proportion of a long task's tokens for which the user pays the full price, because the provider didn't
 * read them from its cache.
 */
async function measureUncachedTokenShare(): Promise<number> {
  const conversationId = await newConversation();
  await writeFile(join(project, 'notes.txt'), 'some words of a file\n'.repeat(130));
  const begin = providers.usage.length;
  let step = 0;
  // Uses different arguments in each call, because an agent that keeps repeating the same call is stopped.
  const read = () => ({
    name: 'read_file',
    arguments: { file_path: 'notes.txt', limit: 200 + step },
  });
  play = () => (++step <= STEPS ? { text: `Step ${step}.`, calls: [read()] } : { text: 'Done.' });
  await submit(conversationId, 'Read it again and again.');
  const until = Date.now() + LONGEST_TASK_MS;
  while (step <= STEPS) {
    if (Date.now() > until) throw new Error(`The task came to its end in step ${step}.`);
    await sleep(100);
  }
  const usage = providers.usage.slice(begin);
  const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0);
  const cached = sum(usage.map((request) => request.cached));
  return 1 - cached / sum(usage.map((request) => request.tokens));
}

let desktop: NatsConnection | null = null;
try {
  await configure();
  desktop = await answerForDesktop();
  const print = (name: string, value: number) => console.log(`${name}\t${value.toFixed(2)}`);
  print('first-token-ratio', await firstTokenRatio());
  const conversationId = await newConversation();
  const one = await measureWaitingCalls(conversationId, 1);
  print('read-side-by-side', (await measureWaitingCalls(conversationId, CALLS)) / one);
  print('paid-share', await measureUncachedTokenShare());
  const { bare, whole } = await measureRepositoryCalls(ROUNDS);
  print('repository-call-ratio', median(whole) / median(bare));
} finally {
  await desktop?.close();
  const ended = Promise.all([once(cloud, 'exit'), once(runtime, 'exit')]);
  runtime.kill();
  cloud.kill();
  await ended;
  await rm(folder, { recursive: true, force: true });
}
process.exit();
