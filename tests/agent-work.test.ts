import { mkdir, readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterEach, beforeEach, expect, it, onTestFailed, vi } from 'vitest';
import { REHEARSAL_MODEL_ID } from '../local/runtime-link';
import { TestApplication, TestCloud } from './application-fixture';
import { WAIT } from './eventually';
import { isAlive } from './is-alive';
import {
  bindProject,
  type CloudClient,
  callBridge,
  createCloudClient,
  signIn,
} from './signed-in-window';

let cloud: TestCloud;
let application: TestApplication;
let page: Page;
let ask: CloudClient;
let project: string;
let conversationId: string;

beforeEach(async () => {
  cloud = await TestCloud.start();
  application = await TestApplication.start(cloud.address);
  onTestFailed(() => console.log(application.output));
  page = await application.page();
  ask = await createCloudClient(cloud);
  project = join(application.home, 'shop');
  await mkdir(project);
  const bound = await bindProject(page, ask, project);
  await signIn(application, cloud);
  await connected();
  const conversation = await ask('POST', '/chat/conversations', {
    project_id: bound.id,
    checkout_binding_id: bound.checkout_binding_id,
    model_selection: { provider: 'openrouter', model_id: REHEARSAL_MODEL_ID },
    permission_mode: 'ask_first',
  });
  conversationId = String(conversation.id);
}, 120_000);
afterEach(async () => {
  await application.remove();
  await cloud.stop();
});

const status = () => callBridge<Record<string, unknown>>(page, 'getStatus');
const connected = () =>
  vi.waitFor(async () => expect(await status()).toMatchObject({ runtimeConnected: true }), WAIT);

const submit = (message: string, clientMessageId = message) =>
  callBridge(page, 'sidecar.submitPrompt', {
    conversationId,
    message,
    clientMessageId,
    modelSelection: { provider: 'openrouter', model_id: REHEARSAL_MODEL_ID },
  });

interface Prompt {
  requestId: string;
  conversationId: string;
  choices: { choiceId: string; label: string }[];
}
const question = (): Promise<Prompt> =>
  vi.waitFor(async () => {
    const { prompts } = await callBridge<{ prompts: Prompt[] }>(page, 'getPermissionSnapshot');
    expect(prompts).toHaveLength(1);
    return prompts[0] as Prompt;
  }, WAIT);

async function allowOnce(): Promise<void> {
  const { requestId, choices } = await question();
  const choice = choices.find(({ label }) => label === 'Allow once');
  const decision = { requestId, allowed: true, reason: 'Allow once', choiceId: choice?.choiceId };
  const answer = await callBridge(page, 'respondToPermission', requestId, conversationId, decision);
  expect(answer).toEqual({ success: true });
}

/** The processes whose command line, or whose environment, holds the text. */
async function processesWith(text: string, file: 'cmdline' | 'environ' = 'cmdline') {
  const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
  const found = await Promise.all(
    ids.map(async (id) => {
      const line = await readFile(`/proc/${id}/${file}`, 'utf8').catch(() => '');
      return line.includes(text) ? [Number(id)] : [];
    }),
  );
  return found.flat();
}

async function runtimeProcess(): Promise<number | undefined> {
  const own = await processesWith(
    `VOSTREL_DESKTOP_PROFILE_ID=${application.userDataFolder}`,
    'environ',
  );
  const runtimes = await processesWith('agent-runtime.js\0--socket-path');
  return own.find((id) => runtimes.includes(id));
}

it('a prompt reaches the agent, which asks, works, and stops when it is told to', async () => {
  expect(await submit('write notes.txt: Good day')).toMatchObject({ success: true });
  await allowOnce();
  const notes = join(project, 'notes.txt');
  await vi.waitFor(async () => expect(await readFile(notes, 'utf8')).toBe('Good day\n'), WAIT);

  await submit('run sleep 4321');
  await allowOnce();
  await vi.waitFor(async () => expect(await processesWith('sleep\x004321')).not.toEqual([]), WAIT);
  expect(await callBridge(page, 'sidecar.cancelConversation', conversationId, '')).toEqual({
    success: true,
  });
  await vi.waitFor(async () => expect(await processesWith('sleep\x004321')).toEqual([]), WAIT);

  await submit('run sleep 1234');
  const open = await question();
  expect(open.conversationId).toBe(conversationId);
  const runtime = await runtimeProcess();
  expect(runtime).toBeDefined();
  await application.stop();
  expect(isAlive(Number(runtime))).toBe(false);
  // Whoever reads the log learns nothing that opens a door.
  expect(application.output).not.toMatch(/eyJ[\w-]+\.[\w-]+\./);
  expect(application.output).not.toContain('Good day');
}, 120_000);

it('a killed runtime is back by itself, and a prompt runs once whatever happens', async () => {
  const first = await runtimeProcess();
  process.kill(Number(first), 'SIGKILL');
  await vi.waitFor(async () => {
    expect(await runtimeProcess()).not.toBe(first);
    expect(await status()).toMatchObject({ runtimeConnected: true });
  }, WAIT);

  const prompt = 'run echo once >> count.txt';
  const sent = submit(prompt);
  process.kill(Number(await runtimeProcess()), 'SIGKILL');
  let answer = await sent;
  await vi.waitFor(async () => {
    // The outcome of the first try may be unknown: the same ids never make a second prompt.
    if (answer.success !== true) answer = await submit(prompt);
    expect(answer).toMatchObject({ success: true });
  }, WAIT);
  await allowOnce();
  const count = join(project, 'count.txt');
  await vi.waitFor(async () => expect(await readFile(count, 'utf8')).toBe('once\n'), WAIT);
  const path = `/agents/conversation-actors/${conversationId}/projection?limit=5`;
  await vi.waitFor(async () => {
    expect((await ask('GET', path)).commands).toMatchObject([{ state: 'processed' }]);
  }, WAIT);
  expect(await readFile(count, 'utf8')).toBe('once\n');
}, 120_000);
