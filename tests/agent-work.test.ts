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

/** A file where the chat works. */
const readWork = async (name: string) =>
  readFile(join(await working.folderOf(conversationId), name), 'utf8');

const runtimeProcess = (killed?: number) => working.runtimeProcess(killed);

it('a prompt reaches the agent, which asks, works, and stops when it is told to', async () => {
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
  // Whoever reads the log learns nothing that opens a door.
  expect(working.application.output).not.toMatch(/eyJ[\w-]+\.[\w-]+\./);
  expect(working.application.output).not.toContain('Good day');
});

it('a killed runtime is back by itself, and a prompt runs once whatever happens', async () => {
  const first = await runtimeProcess();
  process.kill(first, 'SIGKILL');
  const running = await runtimeProcess(first);
  await working.isReady();

  // While it waits for the user, the agent begins with no other prompt.
  await submit('run sleep 1234');
  await working.question();
  const prompt = 'run echo once >> count.txt';
  const sent = submit(prompt);
  // With this answer the prompt is on its way.
  await working.call('getStatus');
  process.kill(running, 'SIGKILL');
  // What the killed one may have asked already is gone by then.
  await runtimeProcess(running);
  let answer = await sent;
  await vi.waitFor(async () => {
    // The outcome of the first try may be unknown: the same ids never make a second prompt.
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
  // The next one may ask anew at once.
  await vi.waitFor(async () => {
    const { prompts } = await working.call<{ prompts: object[] }>('getPermissionSnapshot');
    expect(prompts).not.toContainEqual(expect.objectContaining({ requestId }));
  }, WAIT);
});

it('an agent at work asks as soon as its user allows less on another computer', async () => {
  const allow = (permission_mode: string) =>
    working.ask('PATCH', `/chat/conversations/${conversationId}`, { permission_mode });
  await allow('full_access');
  await submit('run touch begun; until test -e go; do sleep 0.05; done\nwrite notes.txt: Good day');
  await eventually(() => readWork('begun'));
  await allow('ask_first');
  await writeFile(join(await working.folderOf(conversationId), 'go'), '');
  expect(await working.question()).toMatchObject({ toolName: 'write_file' });
});
