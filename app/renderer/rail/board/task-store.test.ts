/*
 * Runs the real `TaskStore` against the faked service to check what it loads, when it loads again
 * and which errors it keeps. Tests edit `board` to act as another user, then emit on the realtime
 * channel to make the store notice. Request counts come from the service's log, so most steps
 * first wait until the store has caught up.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { PROJECT_SOURCE_IPC } from '../../../features/project-source/contract';
import { userRealtimeChannel } from '../../services/realtime/user-realtime-channel';
import type { Task } from './task';
import { createServiceTask, stubTasksService } from './task-fixture';
import { TaskStore } from './task-store';

let unfollow = () => {};
// The realtime channel is shared by all tests. A store that still followed it would answer the
// events of the next test with requests of its own.
afterEach(() => {
  unfollow();
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Waits for `isRead` rather than `loaded`, because `loaded` also becomes true if the first load
 * fails.
 */
async function openBoard(...tasks: ReturnType<typeof createServiceTask>[]) {
  const service = stubTasksService(...tasks);
  const store = new TaskStore();
  unfollow = store.follow();
  store.enter('shop', null);
  await vi.waitFor(() => expect(store.getState().isRead).toBe(true));
  const find = (id: string) => store.getState().tasks.find((task) => task.id === id) as Task;
  return { ...service, store, find };
}

/**
 * The store only compares `projectId`. The other fields just complete the event.
 */
const emitTaskChange = (projectId: string) =>
  userRealtimeChannel.emit('tasksChanged', {
    projectId,
    taskId: 'any',
    taskVersion: 2,
    status: null,
    activityType: 'moved',
  });

/**
 * Gives unwanted requests or updates time to show up. Waiting for a condition wouldn't help where
 * the condition already holds and must stay true.
 */
const settled = () => new Promise((done) => setTimeout(done, 20));

it('the reason why a task couldn’t be moved stays on the board until the user’s next change', async () => {
  const { store, board, find } = await openBoard(createServiceTask(1), createServiceTask(2));
  // The service is now at version 2 while the store still has version 1, so the move below is
  // refused.
  Object.assign(board.tasks[0] ?? {}, { status: 'review', version: 2 });
  await store.moveTask(find('task-1'), 'done');
  await vi.waitFor(() => expect(find('task-1').status).toBe('review'));
  // This causes another load, which may replace the tasks but must not clear `changeError`.
  emitTaskChange('shop');
  await settled();
  expect(store.getState().changeError).toBe('This task has changed. Check it, then try again.');

  // The reload has brought version 2 into the store, so the same move is now accepted.
  await store.moveTask(find('task-1'), 'done');
  expect(store.getState()).toMatchObject({ changeError: null, busyTaskIds: new Set() });
  expect(store.getState().byStatus.done.map(({ id }) => id)).toEqual(['task-1']);
});

it('a list of tasks that arrives after the user has opened another project is ignored', async () => {
  const service = stubTasksService(
    createServiceTask(1),
    createServiceTask(2, { project_id: 'blog' }),
  );
  const store = new TaskStore();
  unfollow = store.follow();
  let list = () => {};
  // Both lists wait for this one promise, so `list()` below releases them together, after the
  // switch to the other project.
  service.board.listing = new Promise((resolve) => {
    list = resolve;
  });
  store.enter('shop', null);
  await vi.waitFor(() => expect(service.lines()).toHaveLength(1));
  store.enter('blog', null);
  await vi.waitFor(() => expect(service.lines()).toHaveLength(2));
  list();
  await vi.waitFor(() => expect(store.getState().isRead).toBe(true));
  await settled();
  expect(store.getState().tasks.map(({ id }) => id)).toEqual(['task-2']);
});

it('the list of tasks is loaded again if a task changes during a request, and after a lost connection', async () => {
  const { store, board, lines } = await openBoard(createServiceTask(1));
  const loads = () => lines().length;
  const before = loads();
  void store.refresh();
  emitTaskChange('shop');
  emitTaskChange('shop');
  emitTaskChange('blog');
  await settled();
  // One load is the refresh. The two events for this project share a single follow-up load, and
  // the event for `blog` is ignored.
  expect(loads() - before).toBe(2);
  emitTaskChange('shop');
  emitTaskChange('shop');
  // With no request running, the first event starts a load and the second forces one more after
  // it, which makes 2 + 2 = 4.
  await vi.waitFor(() => expect(loads() - before).toBe(4));

  board.tasks.push(createServiceTask(2));
  userRealtimeChannel.emit('reconcileRequired');
  await vi.waitFor(() => expect(store.getState().tasks).toHaveLength(2));
});

it('the board keeps its tasks if the chat moves into a worktree, or if the service is unreachable', async () => {
  const { store, board } = await openBoard(createServiceTask(1));
  // Only the folder differs, so the store keeps its visit and tasks, and just replaces the pull
  // request watch.
  store.enter('shop', '/worktree');
  expect(store.getState().tasks).toHaveLength(1);
  board.isAway = true;
  await store.refresh();
  expect(store.getState()).toMatchObject({ tasks: [{ id: 'task-1' }], loaded: true });
  expect(store.getState().loadError).toBeTruthy();
  board.isAway = false;
  await store.refresh();
  expect(store.getState().loadError).toBeNull();
});

it('several simultaneous requests to check pull requests lead to a single check', async () => {
  const reference = { repository_full_name: 'ann/notes', number: 7 };
  const { store, bridge, lines } = await openBoard(
    createServiceTask(1, { implementation_refs: [reference] }),
  );
  // Each check replaces `answer`, so calling it always completes the latest check.
  let answer = () => {};
  bridge.answer(
    PROJECT_SOURCE_IPC.observeTaskPullRequests,
    () =>
      new Promise((resolve) => {
        answer = () => resolve({ success: true as const, observations: [] });
      }),
  );
  const checkCount = () =>
    bridge.sent.filter(({ channel }) => channel === PROJECT_SOURCE_IPC.observeTaskPullRequests.name)
      .length;
  const reportCount = () => lines().filter((line) => line.endsWith('/reconcile-pr-state')).length;
  vi.useFakeTimers();
  store.enter('shop', '/shop');
  for (let n = 0; n < 3; n += 1) window.dispatchEvent(new Event('focus'));
  await vi.advanceTimersByTimeAsync(600);
  expect(checkCount()).toBe(1);

  for (let n = 0; n < 2; n += 1) {
    window.dispatchEvent(new Event('vostrel:task-pr-reconcile-needed'));
    await vi.advanceTimersByTimeAsync(600);
  }
  // The first check is still unanswered, so both new requests have to wait for it.
  expect(checkCount()).toBe(1);
  answer();
  await vi.advanceTimersByTimeAsync(100);
  // The answer leads to one report to the service, and the two waiting requests to one further
  // check.
  expect([checkCount(), reportCount()]).toEqual([2, 1]);
  answer();
  await vi.advanceTimersByTimeAsync(100);

  // Loading the tasks again must not cause another check if they haven't changed.
  await store.refresh();
  await vi.advanceTimersByTimeAsync(600);
  expect(checkCount()).toBe(2);
});
