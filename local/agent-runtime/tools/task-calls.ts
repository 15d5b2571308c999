import type { LocalRuntimeServiceServer } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import type { UnaryCalls } from '../unary-calls';
import type { ShellCommands } from './shell-commands';

type TaskCalls = Pick<
  LocalRuntimeServiceServer,
  'subscribeTaskOutput' | 'unsubscribeTaskOutput' | 'listBackgroundTasks' | 'stopBackgroundTask'
>;

/** Creates the methods with which the desktop manages background tasks. */
export const createBackgroundTaskMethods = (
  unary: UnaryCalls,
  tasks: ShellCommands,
): TaskCalls => ({
  subscribeTaskOutput: unary('SubscribeTaskOutput', ({ taskId, conversationId }) => {
    const task = tasks.find(taskId, conversationId);
    if (task?.status === 'running') task.subscriptions++;
    return { subscribed: task !== undefined };
  }),
  unsubscribeTaskOutput: unary('UnsubscribeTaskOutput', ({ taskId, conversationId }) => {
    const task = tasks.find(taskId, conversationId);
    if (task && task.subscriptions > 0) task.subscriptions--;
    return { subscribed: task !== undefined };
  }),
  listBackgroundTasks: unary('ListBackgroundTasks', ({ conversationId }) => ({
    tasks: tasks.list(conversationId).map((task) => task.summary()),
  })),
  stopBackgroundTask: unary('StopBackgroundTask', async ({ taskId, conversationId }) => {
    const task = tasks.find(taskId, conversationId);
    await task?.stop();
    return { stopped: task !== undefined };
  }),
});
