import { KeyedQueue } from '../../../../base/common/keyed-queue';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { getUnsentTexts } from '../../services/kept-texts/texts-of-account';
import { createSnapshotStore } from '../../services/snapshot-store';
import { type NewTask, taskDrafts } from './task-drafts';

type Send = (task: NewTask) => Promise<void>;

const sendQueue = new KeyedQueue();
const sendingIds = new Set<string>();
/** Why the last new task of each project couldn't be added, by project ID. */
const refusals = createSnapshotStore<ReadonlyMap<string, string>>(new Map());

const setRefusal = (projectId: string, reason: string | null) =>
  refusals.publish((currentRefusals) => {
    const newRefusals = new Map(currentRefusals);
    if (reason === null) newRefusals.delete(projectId);
    else newRefusals.set(projectId, reason);
    return newRefusals;
  });

/** Sends a new task to the cloud service. If that fails, shows the error and returns the title to the text field. */
async function sendTask(projectId: string, task: NewTask, send: Send): Promise<void> {
  if (sendingIds.has(task.id)) return;
  sendingIds.add(task.id);
  await sendQueue.run(projectId, async () => {
    // Stores the task's ID before sending it. After a crash, the task can then be sent again without being added twice.
    await getUnsentTexts().save();
    try {
      await send(task);
    } catch (failure) {
      const typedText = taskDrafts.getNewTitle(projectId);
      taskDrafts.saveNewTitle(projectId, typedText ? `${task.title}\n${typedText}` : task.title);
      setRefusal(projectId, getFailureMessage(failure, 'This task could not be added.'));
    }
  });
  sendingIds.delete(task.id);
  const otherTasks = taskDrafts.getUnsentTasks(projectId).filter(({ id }) => id !== task.id);
  taskDrafts.saveUnsentTasks(projectId, otherTasks);
}

/**
 * Adds new tasks to the board, one after the other. The title of a task that can't be added returns to the text field.
 */
export const newTaskQueue = {
  subscribe: refusals.subscribe,
  getRefusal: (projectId: string): string | null => refusals.getSnapshot().get(projectId) ?? null,

  type(projectId: string, title: string): void {
    taskDrafts.saveNewTitle(projectId, title);
    setRefusal(projectId, null);
  },

  add(projectId: string, send: Send): void {
    const title = taskDrafts.getNewTitle(projectId).trim();
    if (!title) return;
    const task = { id: crypto.randomUUID(), title };
    taskDrafts.saveUnsentTasks(projectId, [...taskDrafts.getUnsentTasks(projectId), task]);
    newTaskQueue.type(projectId, '');
    void sendTask(projectId, task, send);
  },

  /** Sends the tasks that were still waiting when the window closed or crashed. */
  resumeSending(projectId: string, send: Send): void {
    for (const task of taskDrafts.getUnsentTasks(projectId)) void sendTask(projectId, task, send);
  },
};
