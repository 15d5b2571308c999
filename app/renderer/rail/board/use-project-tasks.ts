import { useLayoutEffect, useState } from 'react';
import { useOnAuthRecovered } from '../../services/session/on-auth-recovered';
import { TaskStore } from './task-store';

/**
 * Returns the store for the tasks of the chat's project. The store is kept up to date, even while the side panel shows
 * another tool.
 */
export function useProjectTasks(projectId: string | null, projectPath: string | null): TaskStore {
  const [store] = useState(() => new TaskStore());
  useLayoutEffect(() => store.follow(), [store]);
  // Runs before the browser draws the page, so that the tasks of the previous project don't appear in the new one.
  useLayoutEffect(() => store.enter(projectId, projectPath), [store, projectId, projectPath]);
  useOnAuthRecovered(store.retry);
  return store;
}
