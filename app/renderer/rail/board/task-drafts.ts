import { getUnsentTexts } from '../../services/kept-texts/texts-of-account';
import { composerDraftScopeKey } from '../../services/navigation/chat-session-key';
import { createSnapshotStore } from '../../services/snapshot-store';
import type { Task } from './task';
import type { TaskEdit } from './task-edit';

type Named = Pick<Task, 'id' | 'projectId'>;

/** A new task that hasn't been added to the board yet. */
export interface NewTask {
  id: string;
  title: string;
}

const NEW_TASK = 'new';
const LEAVING = 'leaving';

/**
 * Returns the suffix shared by all draft keys of a project. It is used to find the drafts when the project is deleted.
 */
const endOf = (projectId: string) => ` ${composerDraftScopeKey(projectId, null)}`;
const placeOf = ({ id, projectId }: Named) => id + endOf(projectId);

const writes = createSnapshotStore(0);

function write(task: Named, text: string | null): void {
  getUnsentTexts().write('task', placeOf(task), text);
  writes.publish((times) => times + 1);
}

/** Text that the user has typed on the board but not saved. It is kept when the board is closed, and after a crash. */
export const taskDrafts = {
  subscribe: writes.subscribe,

  getNewTitle: (projectId: string): string =>
    getUnsentTexts().read('task', placeOf({ id: NEW_TASK, projectId })) ?? '',

  saveNewTitle: (projectId: string, title: string): void =>
    write({ id: NEW_TASK, projectId }, title.trim() ? title : null),

  getUnsentTasks(projectId: string): NewTask[] {
    const text = getUnsentTexts().read('task', placeOf({ id: LEAVING, projectId }));
    return text ? JSON.parse(text) : [];
  },

  saveUnsentTasks: (projectId: string, tasks: NewTask[]): void =>
    write({ id: LEAVING, projectId }, tasks.length > 0 ? JSON.stringify(tasks) : null),

  edit(task: Named): TaskEdit | null {
    const text = getUnsentTexts().read('task', placeOf(task));
    return text ? JSON.parse(text) : null;
  },

  keepEdit: (task: Named, edit: TaskEdit | null): void => write(task, edit && JSON.stringify(edit)),

  /** Returns the task that the user was editing last, if its text hasn't been saved yet. */
  findLastEditedTaskId(projectId: string): string | null {
    const keySuffix = endOf(projectId);
    const places = getUnsentTexts()
      .list('task')
      .flatMap(([key]) => (key.endsWith(keySuffix) ? key.slice(0, -keySuffix.length) : []));
    return places.findLast((id) => id !== NEW_TASK && id !== LEAVING) ?? null;
  },
};
