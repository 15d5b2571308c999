import { useLayoutEffect, useState } from 'react';
import { useOnAuthRecovered } from '../../services/session/on-auth-recovered';
import { TaskStore } from './task-store';

/** The tasks of the chat's project, whichever tool of the panel is open. */
export function useProjectTasks(projectId: string | null, projectPath: string | null): TaskStore {
  const [store] = useState(() => new TaskStore());
  useLayoutEffect(() => store.follow(), [store]);
  // Before the window is drawn: nobody sees the tasks of the project before.
  useLayoutEffect(() => store.enter(projectId, projectPath), [store, projectId, projectPath]);
  useOnAuthRecovered(store.retry);
  return store;
}
