/*
 * Tests the owner of the background tasks against a stubbed main-process bridge: loading, output
 * subscriptions, stopping and reconnecting. Each test starts with the chat `chat` entered and the
 * task `server` listed, then changes the answers or emits events and waits for the resulting
 * state.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { READY_BACKEND } from '../../../bridge/fake-bridge';
import { backendChannels as channels } from '../../../shared/channels/backend';
import { stubMainProcessBridge } from '../../services/session/session-fixture';
import { createTaskSummary } from './background-task-fixture';
import { getTaskLog } from './background-tasks';
import { BackgroundTasksOwner } from './background-tasks-owner';

let bridge: ReturnType<typeof stubMainProcessBridge>;
let owner: BackgroundTasksOwner;
/**
 * The bridge's handler reads this variable on each request, so a test can change the next answer
 * by assigning a new list.
 */
let listed = [createTaskSummary('server')];

// The answers have to be registered before `enter`, which requests the list at once. Waiting for
// the task also ensures that the first read is complete, so a later reconnection takes the reload
// path.
beforeEach(async () => {
  bridge = stubMainProcessBridge();
  listed = [createTaskSummary('server')];
  bridge.answer(channels.listBackgroundTasks, () => ({ success: true as const, tasks: listed }));
  for (const channel of [channels.subscribeTaskOutput, channels.unsubscribeTaskOutput]) {
    bridge.answer(channel, () => ({ success: true as const }));
  }
  owner = new BackgroundTasksOwner();
  owner.follow();
  owner.enter('chat', '/project');
  await vi.waitFor(() => expect(owner.getTasks()).toHaveLength(1));
});
afterEach(() => vi.unstubAllGlobals());

/**
 * `observedOutputSize` is the total after this chunk, counted in bytes: “GET /é” with its line
 * break has 7 characters but 8 bytes, so it raises 6 to 14.
 */
const print = (text: string, observedOutputSize: number, conversationId = 'chat') =>
  bridge.emit(channels.onTaskEvent, {
    event: {
      $case: 'outputAppended',
      outputAppended: {
        taskId: 'server',
        conversationId,
        chunk: Buffer.from(text).toString('base64'),
        fromStderr: false,
        observedOutputSize,
      },
    },
  });
const log = () => owner.getTasks().map(getTaskLog).join();
const sentTo = ({ name }: { name: string }) =>
  bridge.sent.filter(({ channel }) => channel === name).map(({ args }) => args);

it('an opened background task shows its earlier output, followed by its new output', async () => {
  listed = [createTaskSummary('server', { output: 'ready\n', observedOutputSize: 6 })];
  owner.expand('server');
  print('ready\n', 6);
  await vi.waitFor(() => expect(log()).toBe('ready\n'));
  // The conversation is the same, so only the project path changes; the log and the subscription
  // survive.
  owner.enter('chat', '/worktree');
  print('GET /é\n', 14);
  await vi.waitFor(() => expect(log()).toBe('ready\nGET /é\n'));
});

it('opening another chat unsubscribes from the output of the previous chat’s background tasks', async () => {
  owner.expand('server');
  print('late\n', 5);
  owner.enter('other', '/project');
  expect(sentTo(channels.unsubscribeTaskOutput)).toEqual([['server', 'chat']]);
  await vi.waitFor(() => expect(owner.getTasks()).toHaveLength(1));
  print('later\n', 11);
  // Waits longer than the 100 ms between two log updates, so output that was wrongly queued would
  // have appeared by now. Both chats list the same task ID, so the ID alone couldn't keep it out.
  await new Promise((drawn) => setTimeout(drawn, 150));
  expect(log()).toBe('');
});

it('a second click on “Stop” sends no further request, unless the first one has failed', async () => {
  let fail = () => {};
  bridge.answer(
    channels.stopBackgroundTask,
    () => new Promise((_, reject) => (fail = () => reject(new Error('gone')))),
  );
  const stopped = owner.stop('server');
  // The first call marks the task as stopping before it awaits anything, so this one returns
  // early.
  void owner.stop('server');
  expect(owner.getTasks()[0]?.stopping).toBe(true);
  fail();
  await stopped;
  expect(owner.getTasks()[0]?.stopping).toBe(false);
  expect(sentTo(channels.stopBackgroundTask)).toHaveLength(1);
});

const setConnected = (runtimeConnected: boolean) =>
  bridge.emit(channels.onRuntimeAvailability, { ...READY_BACKEND, runtimeConnected });

// The rejected request leaves the list unread, so connecting triggers a plain first load instead
// of a comparison with earlier tasks.
it('background tasks are listed as soon as the agent runtime has connected for the first time', async () => {
  bridge.answer(channels.listBackgroundTasks, () => Promise.reject(new Error('Starting.')));
  owner.enter('other', '/project');
  await vi.waitFor(() => expect(owner.getTasks()).toEqual([]));
  bridge.answer(channels.listBackgroundTasks, () => ({ success: true as const, tasks: listed }));
  setConnected(true);
  await vi.waitFor(() => expect(owner.getTasks()).toHaveLength(1));
});

// `server` was running before the reconnection but is missing from the new list, so it becomes
// `killed` and gets the time of the reload as its end.
it('background tasks count as stopped if the agent runtime no longer knows them after a restart', async () => {
  listed = [];
  setConnected(false);
  setConnected(true);
  await vi.waitFor(() => expect(owner.getTasks()[0]?.summary.status).toBe('killed'));
  expect(owner.getRunningCount()).toBe(0);
  expect(owner.getTasks()[0]?.summary.endedAt).not.toBe('');
});
