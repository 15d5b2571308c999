/** `npm run bench:link`: what the road to the agent runtime costs, and how soon a lost one is back. */
import { mkdir, mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { credentials } from '@grpc/grpc-js';
import { expect, it, vi } from 'vitest';
import {
  LocalRuntimeServiceClient,
  SubmitPromptRequest,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { resolveSidecarSocketPath } from 'vostrel-sidecar-runtime/services/sidecar-launch';
import { REHEARSAL_MODEL_ID } from '../local/runtime-link';
import { LoopbackService } from './agent-runtime-fixture';
import { TestApplication, TestCloud } from './application-fixture';
import { bindProject, callBridge, createCloudClient, signIn } from './signed-in-window';
import { createLink } from './started-link';

const ROUNDS = 21;
const STARTS = 7;

const median = (values: number[]): number =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN;
const print = (name: string, value: number) =>
  process.stdout.write(`${name}\t${value.toFixed(2)}\tx\n`);

it('submits prompts', async () => {
  const cloud = await TestCloud.start();
  const application = await TestApplication.start(cloud.address);
  const page = await application.page();
  const ask = await createCloudClient(cloud);
  const project = join(application.home, 'project');
  await mkdir(project);
  const bound = await bindProject(page, ask, project);
  await signIn(application, cloud);
  await vi.waitFor(
    async () =>
      expect(await callBridge(page, 'getStatus')).toMatchObject({ runtimeConnected: true }),
    { timeout: 60_000, interval: 50 },
  );
  const modelSelection = { provider: 'openrouter', model_id: REHEARSAL_MODEL_ID };
  const { id: conversationId } = await ask('POST', '/chat/conversations', {
    project_id: bound.id,
    checkout_binding_id: bound.checkout_binding_id,
    model_selection: modelSelection,
    permission_mode: 'full_access',
  });
  const socketPath = resolveSidecarSocketPath({ userDataPath: application.userDataFolder });
  const client = new LocalRuntimeServiceClient(`unix:${socketPath}`, credentials.createInsecure());
  const submit = promisify(client.submitPrompt.bind(client)) as unknown as (
    request: SubmitPromptRequest,
  ) => Promise<unknown>;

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
  const throughWindow: number[] = [];
  const straight: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    const prompt = { conversationId, message: 'Good day', modelSelection };
    await callBridge(page, 'sidecar.prepareConversation', conversationId);
    const payload = JSON.stringify({ ...prompt, clientMessageId: `window-${round}` });
    throughWindow.push(
      await page.evaluate(`(async () => {
        const start = performance.now();
        const answer = await DesktopBridge.sidecar.submitPrompt(${payload});
        if (!answer.success) throw new Error(answer.error);
        return performance.now() - start;
      })()`),
    );
    await idle();
    const start = performance.now();
    await submit(
      SubmitPromptRequest.fromPartial({ ...prompt, clientMessageId: `straight-${round}` }),
    );
    straight.push(performance.now() - start);
    await idle();
  }
  print('submit-ratio', median(throughWindow) / median(straight));
  client.close();
  await application.remove();
  await cloud.stop();
});

it('starts again', async () => {
  for (const level of ['info', 'warn', 'error'] as const) {
    vi.spyOn(console, level).mockImplementation(() => {});
  }
  const service = new LoopbackService();
  await service.start();
  const starts: number[] = [];
  const recoveries: number[] = [];
  for (let round = 0; round < STARTS; round += 1) {
    const folder = await mkdtemp(join(tmpdir(), 'link-bench-'));
    const backend = createLink({ folder, service });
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
    const exited = new Promise((resolve) => backend.once('disconnect', () => resolve(null)));
    process.kill(Number(pid), 'SIGKILL');
    await exited;
    await connected();
    recoveries.push(performance.now() - begun);
    await backend.shutdown();
    await rm(folder, { recursive: true, force: true });
  }
  await service.stop();
  print('recovery-ratio', median(recoveries) / median(starts));
});
