/*
 * Hands the task store to the components below its provider, and renders them again when its state
 * changes.
 */
import { createContext, useContext, useSyncExternalStore } from 'react';
import { useFreezeValueWhilePageCloses } from '../../kit/left-page';
import type { TaskBoardState, TaskStore } from './task-store';

const StoreContext = createContext<TaskStore | null>(null);
export const TaskStoreProvider = StoreContext.Provider;

export function useTaskStore(): TaskStore {
  const store = useContext(StoreContext);
  if (!store) throw new Error('useTaskStore must be used within the side panel');
  return store;
}

/**
 * Destructuring works because the store defines both as arrow functions, which keep their `this`.
 */
export const useTaskBoard = ({ subscribe, getState }: TaskStore): TaskBoardState =>
  useFreezeValueWhilePageCloses(useSyncExternalStore(subscribe, getState));
