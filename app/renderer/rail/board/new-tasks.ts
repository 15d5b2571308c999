/*
 * Moves a title from the text field to the board. `add` puts it on the project's list of leaving
 * tasks and empties the field, then `bring` waits its turn, saves, sends, and takes the task off
 * the list. `goOn` sends what is still on that list along the same path. Both share `underWay`, so
 * a task that is already being sent isn't started twice.
 */
import { KeyedQueue } from '../../../../base/common/keyed-queue';
import { failureText } from '../../services/cloud/errors/failure-text';
import { keptTexts } from '../../services/kept-texts/texts-of-account';
import { createSnapshotStore } from '../../services/snapshot-store';
import { type NewTask, taskDrafts } from './task-drafts';

type Send = (task: NewTask) => Promise<void>;

const turns = new KeyedQueue();
const underWay = new Set<string>();
/** Why the last title of a project came back. */
const refusals = createSnapshotStore<ReadonlyMap<string, string>>(new Map());

const refuse = (projectId: string, reason: string | null) =>
  refusals.publish((known) => {
    const next = new Map(known);
    if (reason === null) next.delete(projectId);
    else next.set(projectId, reason);
    return next;
  });

async function bring(projectId: string, task: NewTask, send: Send): Promise<void> {
  if (underWay.has(task.id)) return;
  underWay.add(task.id);
  await turns.run(projectId, async () => {
    // A task that a crash leaves behind is known by its id.
    await keptTexts().save();
    try {
      await send(task);
    } catch (failure) {
      const typed = taskDrafts.newTitle(projectId);
      // Puts the refused title above what was typed meanwhile: “Buy milk” refused while “Call Ann”
      // stands in the field gives two lines.
      taskDrafts.keepNewTitle(projectId, typed ? `${task.title}\n${typed}` : task.title);
      refuse(projectId, failureText(failure, 'This task could not be added.'));
    }
  });
  underWay.delete(task.id);
  // Reads the list again, because tasks may have been added during the wait. A refused task leaves
  // it too, since its title is back in the field.
  const others = taskDrafts.leaving(projectId).filter(({ id }) => id !== task.id);
  taskDrafts.keepLeaving(projectId, others);
}

/** Brings titles to the board, one after the other and each once. A refused one is typed text again. */
export const newTasks = {
  subscribe: refusals.subscribe,
  refusalOf: (projectId: string): string | null => refusals.getSnapshot().get(projectId) ?? null,

  type(projectId: string, title: string): void {
    taskDrafts.keepNewTitle(projectId, title);
    refuse(projectId, null);
  },

  add(projectId: string, send: Send): void {
    const title = taskDrafts.newTitle(projectId).trim();
    if (!title) return;
    const task = { id: crypto.randomUUID(), title };
    // Listed before the field is emptied, so the title is in at least one of the two places
    // throughout.
    taskDrafts.keepLeaving(projectId, [...taskDrafts.leaving(projectId), task]);
    newTasks.type(projectId, '');
    void bring(projectId, task, send);
  },

  /** After a crash. */
  goOn(projectId: string, send: Send): void {
    for (const task of taskDrafts.leaving(projectId)) void bring(projectId, task, send);
  },
};
