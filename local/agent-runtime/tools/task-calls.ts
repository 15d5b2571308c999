/*
 * Connects the desktop's calls about background tasks to the shell commands that run them. Each
 * call about a single task looks it up by task ID and conversation ID, and an unknown task gives a
 * false result rather than an error.
 */
import type { LocalRuntimeServiceServer } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import type { UnaryMethodFactory } from '../unary-calls';
import type { ShellCommands } from './shell-commands';

type BackgroundTaskMethods = Pick<
  LocalRuntimeServiceServer,
  'subscribeTaskOutput' | 'unsubscribeTaskOutput' | 'listBackgroundTasks' | 'stopBackgroundTask'
>;

/** Creates the methods with which the desktop manages background tasks. */
export const createBackgroundTaskMethods = (
  createMethod: UnaryMethodFactory,
  shellCommands: ShellCommands,
): BackgroundTaskMethods => ({
  subscribeTaskOutput: createMethod('SubscribeTaskOutput', ({ taskId, conversationId }) => {
    const task = shellCommands.find(taskId, conversationId);
    // Only a running task gains a subscription, but a finished one that is still found is also
    // reported as subscribed.
    if (task?.status === 'running') task.subscriptions++;
    return { subscribed: task !== undefined };
  }),
  unsubscribeTaskOutput: createMethod('UnsubscribeTaskOutput', ({ taskId, conversationId }) => {
    const task = shellCommands.find(taskId, conversationId);
    // The check keeps the count from falling below zero, for example when a client unsubscribes
    // from a task that had already ended when it subscribed.
    if (task && task.subscriptions > 0) task.subscriptions--;
    return { subscribed: task !== undefined };
  }),
  listBackgroundTasks: createMethod('ListBackgroundTasks', ({ conversationId }) => ({
    tasks: shellCommands.list(conversationId).map((task) => task.summary()),
  })),
  stopBackgroundTask: createMethod('StopBackgroundTask', async ({ taskId, conversationId }) => {
    const task = shellCommands.find(taskId, conversationId);
    // Answers only once `stop` has settled. `stopped` means that the task was found, so it is also
    // true for one that had already ended.
    await task?.stop();
    return { stopped: task !== undefined };
  }),
});
