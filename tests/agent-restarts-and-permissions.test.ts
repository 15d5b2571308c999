import { readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { eventually, WAIT } from './eventually';
import { isAlive } from './find-processes';
import { WorkingApplication } from './working-application';

let working: WorkingApplication;
let conversationId: string;

interface Command {
  command: { content: string };
}

beforeEach(async () => {
  working = await WorkingApplication.start();
  conversationId = await working.newChat('ask_first');
});
afterEach(() => working.stop());

const submit = (message: string) => working.submit(conversationId, message);

const allowOnce = () => working.allowOnce();

/** Reads a file from the folder in which the chat works. */
const readWork = async (name: string) =>
  readFile(join(await working.getChatFolder(conversationId), name), 'utf8');

const runtimeProcess = (killed?: number) => working.findRuntimeProcess(killed);

it('an agent asks for permission, works, and ends its command when the user stops it', async () => {
  expect(await submit('write notes.txt: Good day')).toMatchObject({ success: true });
  await allowOnce();
  await vi.waitFor(async () => expect(await readWork('notes.txt')).toBe('Good day\n'), WAIT);

  await submit('run sleep 4321');
  await allowOnce();
  const running = () => working.application.running('sleep 4321');
  await vi.waitFor(async () => expect(await running()).not.toEqual([]), WAIT);
  expect(await working.call('sidecar.cancelConversation', conversationId, '')).toEqual({
    success: true,
  });
  await vi.waitFor(async () => expect(await running()).toEqual([]), WAIT);

  await submit('run sleep 1234');
  const open = await working.question();
  expect(open.conversationId).toBe(conversationId);
  const runtime = await runtimeProcess();
  await working.application.stop();
  await eventually(() => expect(isAlive(runtime)).toBe(false));
  // The log must contain neither tokens nor the content of prompts.
  expect(working.application.output).not.toMatch(/eyJ[\w-]+\.[\w-]+\./);
  expect(working.application.output).not.toContain('Good day');
});

it('a killed agent runtime restarts by itself, and a prompt that was sent meanwhile runs only once', async () => {
  const first = await runtimeProcess();
  process.kill(first, 'SIGKILL');
  const running = await runtimeProcess(first);
  await working.isReady();

  // This command needs a permission, so the agent waits, and doesn't start the next prompt yet.
  await submit('run sleep 1234');
  await working.question();
  const prompt = 'run echo once >> count.txt';
  const sent = submit(prompt);
  // Waits until the prompt has arrived. Calls are sent in order, so the prompt arrives before the call of `getStatus`.
  await working.call('getStatus');
  process.kill(running, 'SIGKILL');
  // Waits until a new agent runtime has replaced the killed one, whose permission requests are lost.
  await runtimeProcess(running);
  let answer = await sent;
  await vi.waitFor(async () => {
    // If the result of the first attempt is unknown, sends the prompt again. With the same IDs, this never creates a
    // second prompt.
    if (answer.success !== true) answer = await submit(prompt);
    expect(answer).toMatchObject({ success: true });
  }, WAIT);
  await allowOnce();
  await vi.waitFor(async () => expect(await readWork('count.txt')).toBe('once\n'), WAIT);
  const path = `/agents/conversation-actors/${conversationId}/projection?limit=5`;
  await vi.waitFor(async () => {
    const { commands } = await working.ask('GET', path);
    const same = (commands as unknown as Command[]).filter(
      ({ command }) => command.content === prompt,
    );
    expect(same).toMatchObject([{ state: 'processed' }]);
  }, WAIT);
  expect(await readWork('count.txt')).toBe('once\n');

  await submit('run echo twice >> count.txt');
  const { requestId } = await working.question();
  process.kill(await runtimeProcess(), 'SIGKILL');
  // Waits until the killed process's permission request has ended. A request with another ID may exist, because the new
  // process may ask for the same permission.
  await vi.waitFor(async () => {
    const { prompts } = await working.call<{ prompts: object[] }>('getPermissionSnapshot');
    expect(prompts).not.toContainEqual(expect.objectContaining({ requestId }));
  }, WAIT);
});

it('a running agent asks for permission as soon as the user has restricted the chat on another computer', async () => {
  const allow = (permission_mode: string) =>
    working.ask('PATCH', `/chat/conversations/${conversationId}`, { permission_mode });
  await allow('full_access');
  await submit('run touch begun; until test -e go; do sleep 0.05; done\nwrite notes.txt: Good day');
  await eventually(() => readWork('begun'));
  await allow('ask_first');
  await writeFile(join(await working.getChatFolder(conversationId), 'go'), '');
  expect(await working.question()).toMatchObject({ toolName: 'write_file' });
});
