/**
 * `npm run bench:link`: measures the overhead of the application between the window and the agent runtime, and how long
 * it takes to restore a lost connection.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { credentials } from '@grpc/grpc-js';
import { expect, it, onTestFinished, vi } from 'vitest';
import {
  LocalRuntimeServiceClient,
  SubmitPromptRequest,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { withCallSecret } from 'vostrel-sidecar-runtime/services/call-secret';
import { resolveSidecarSocketPath } from 'vostrel-sidecar-runtime/services/sidecar-launch';
import { REHEARSAL_MODEL_ID } from '../local/runtime-link';
import { SimulatedCloudService } from './agent-runtime-fixture';
import {
  copyToWorktree,
  makeChanges,
  makeProject,
  measureTime,
  median,
  runPlainGit,
} from './large-project';
import { createRuntimeConnection } from './runtime-connection';
import { callBridge } from './signed-in-window';
import { recordPromptArrivals } from './watch-prompts';
import { WorkingApplication } from './working-application';

/**
 * An odd number, so the median is a real sample: of 21 sorted times, `median` takes index 10, with
 * ten on either side.
 */
const ROUNDS = 21;
/**
 * The number of rounds for requests that only take a few milliseconds. The first requests after creating a chat are
 * slower, but have no effect on the median of so many rounds.
 */
const SMALL_ROUNDS = 200;
/**
 * Rounds for the benchmarks that create worktrees or start a runtime, where each round is slow.
 * The median is the fourth of the seven sorted times.
 */
const STARTS = 7;

/**
 * Writes straight to standard output, so the console methods that the last benchmark silences
 * don't affect it. A ratio of 1.5 is printed as `1.50`, between its name and the unit, separated
 * by tabs.
 */
const print = (name: string, value: number) =>
  process.stdout.write(`${name}\t${value.toFixed(2)}\tx\n`);

// Submits the same prompt in two ways, from the page and by a client that calls the socket of the
// runtime directly. Both ways alternate within a round, so a machine that gets slower or faster
// affects both medians alike.
it('measures how long submitting a prompt takes', async () => {
  const { environment, arrivals } = await recordPromptArrivals();
  const working = await WorkingApplication.start(undefined, environment);
  onTestFinished(() => working.stop());
  const { application, ask, page } = working;
  const modelSelection = { provider: 'openrouter', model_id: REHEARSAL_MODEL_ID };
  const conversationId = await working.newChat();
  // Polls until every command that the projection returns is processed. It is called between
  // submissions and outside the timed parts, so no prompt is measured while the turn of the
  // previous one is still running.
  const idle = () =>
    vi.waitFor(
      async () => {
        const path = `/agents/conversation-actors/${conversationId}/projection?limit=1`;
        const { commands } = (await ask('GET', path)) as unknown as {
          commands: { state: string }[];
        };
        expect(commands.every(({ state }) => state === 'processed')).toBe(true);
      },
      { timeout: 60_000, interval: 20 },
    );
  const prompt = { conversationId, message: 'Good day', modelSelection };
  // Prepares the conversation before the clock starts, and reads the clock inside the page, so
  // that the time Playwright needs to reach the page isn't counted. An unsuccessful answer throws,
  // because a quick refusal would otherwise pass as a fast submission.
  async function submitInWindow(clientMessageId: string): Promise<number> {
    await callBridge(page, 'sidecar.prepareConversation', conversationId);
    const payload = JSON.stringify({ ...prompt, clientMessageId });
    return page.evaluate(`(async () => {
      const start = performance.now();
      const answer = await DesktopBridge.sidecar.submitPrompt(${payload});
      if (!answer.success) throw new Error(answer.error);
      return performance.now() - start;
    })()`);
  }
  // This prompt isn't measured. It has to come first because its arrival carries the secret that
  // the direct client sends with its calls.
  await submitInWindow('first');
  await idle();

  const [arrival] = await arrivals();
  const socketPath = resolveSidecarSocketPath({ userDataPath: application.userDataFolder });
  const client = new LocalRuntimeServiceClient(`unix:${socketPath}`, credentials.createInsecure(), {
    interceptors: [withCallSecret(String(arrival?.secret))],
  });
  onTestFinished(() => client.close());
  // `bind` keeps the client as `this`, which `promisify` would lose.
  const submit = promisify(client.submitPrompt.bind(client)) as unknown as (
    request: SubmitPromptRequest,
  ) => Promise<unknown>;
  const throughWindow: number[] = [];
  const straight: number[] = [];
  // Each submission has a message ID of its own, such as `window-3` or `straight-3`, so no two
  // prompts of the chat share one.
  for (let round = 0; round < ROUNDS; round += 1) {
    throughWindow.push(await submitInWindow(`window-${round}`));
    await idle();
    const start = performance.now();
    await submit(
      SubmitPromptRequest.fromPartial({ ...prompt, clientMessageId: `straight-${round}` }),
    );
    straight.push(performance.now() - start);
    await idle();
  }
  // With medians of 12 ms through the window and 8 ms straight, this prints 1.50.
  print('submit-ratio', median(throughWindow) / median(straight));
});

it('measures how long it takes to prepare a chat for its first change', async () => {
  let changed: string[] = [];
  // The callback fills `changed` while the application starts, so the list may only be read after
  // this call has ended.
  const working = await WorkingApplication.start(async (project) => {
    await makeProject(project);
    changed = await makeChanges(project);
  });
  onTestFinished(() => working.stop());
  const { ask, project } = working;
  // Times one host operation under a new action ID. The expectation makes an operation without a
  // result fail the benchmark instead of counting as a quick one.
  const run = (chat: string, operation_name: string, payload = {}) =>
    measureTime(async () => {
      const path = `/chat/conversations/${chat}/host-operations/execute`;
      const action_id = crypto.randomUUID();
      const { response } = (await ask('POST', path, { action_id, operation_name, payload })) as {
        response?: { result?: unknown };
      };
      expect(response?.result).toBeDefined();
    });
  const [plain, first, next, tenCommands]: number[][] = [[], [], [], []];
  for (let round = 0; round < STARTS; round += 1) {
    // `copyToWorktree` names the branch after the last part of this path. The round number keeps
    // the names apart, because git refuses to create a branch that exists.
    const worktree = join(`${project}-plain`, `plain-${round}`);
    plain?.push(await measureTime(() => copyToWorktree(project, worktree, changed)));
    // A chat has only one first change, so each round needs a new chat. The second call for the
    // same chat then measures the repeated case.
    const chat = await working.newChat();
    first?.push(await run(chat, 'project.ensure_coding_worktree'));
    next?.push(await run(chat, 'project.ensure_coding_worktree'));
    tenCommands?.push(
      await measureTime(async () => {
        // The git processes run one after another. They are the yardstick for a repeated call: a
        // ratio of 0.5 means that it takes as long as five of them.
        for (let count = 0; count < 10; count += 1) await runPlainGit(project, 'rev-parse', 'HEAD');
      }),
    );
  }
  const chat = await working.newChat();
  const [own, relayed]: number[][] = [[], []];
  for (let round = 0; round < SMALL_ROUNDS; round += 1) {
    own?.push(await measureTime(() => ask('GET', `/chat/conversations/${chat}`)));
    // The first changed path is `area-0/part-0/0.ts`, which `makeProject` has created.
    relayed?.push(await run(chat, 'project.file.stat', { filePath: changed[0] }));
  }
  print('host-operation-ratio', median(relayed ?? []) / median(own ?? []));
  print('first-change-ratio', median(first ?? []) / median(plain ?? []));
  print('next-change-ratio', median(next ?? []) / median(tenCommands ?? []));
});

it('measures how long starting and restarting the agent runtime takes', async () => {
  for (const level of ['info', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
  const service = new SimulatedCloudService();
  await service.start();
  onTestFinished(() => service.stop());
  const starts: number[] = [];
  const recoveries: number[] = [];
  for (let round = 0; round < STARTS; round += 1) {
    // A new folder in each round keeps a start from finding what an earlier round has left behind.
    // Only the simulated service is shared.
    const folder = await mkdtemp(join(tmpdir(), 'link-bench-'));
    const backend = createRuntimeConnection({ folder, service });
    // Resolves at the next event that reports a connection, and doesn't look at the current state.
    // It therefore has to be called before the event can occur, which is why `first` is created
    // before `initialize`.
    const connected = () =>
      new Promise<void>((resolve) => {
        backend.on('sidecarReadiness', ({ connected: isConnected }) => isConnected && resolve());
      });
    let begun = performance.now();
    const first = connected();
    await backend.initialize();
    await first;
    starts.push(performance.now() - begun);
    const { pid } = backend.getSidecarClient()?.getStatusSnapshot() ?? {};
    begun = performance.now();
    // Listens before the process is killed, so that the disconnect can't be missed. Without a
    // process ID, `Number` would give NaN and `process.kill` would throw.
    const exited = new Promise((resolve) => backend.once('disconnect', () => resolve(null)));
    process.kill(Number(pid), 'SIGKILL');
    await exited;
    // Starts listening only after the disconnect, so a connection reported earlier can't count as
    // the recovery. The measured time includes noticing that the process has ended.
    await connected();
    recoveries.push(performance.now() - begun);
    await backend.shutdown();
    await rm(folder, { recursive: true, force: true });
  }
  print('recovery-ratio', median(recoveries) / median(starts));
});
