import { useSyncExternalStore } from 'react';
import { scheduleUndoableAction } from './action-snackbar';
import { createSnapshotStore } from './snapshot-store';

/** Chats and projects on their way out of the lists. With the lists, all of it is forgotten. */
const leaving = createSnapshotStore<ReadonlySet<string>>(
  new Set(),
  () => () => leaving.publish(new Set()),
);

export const useIsLeaving = (id: string): boolean =>
  useSyncExternalStore(leaving.subscribe, () => leaving.getSnapshot().has(id));

/** An undoable action that takes these away. Their rows tell of it until it has ended, or is taken back. */
export function scheduleRemoval(
  ids: readonly string[],
  message: string,
  remove: () => Promise<void>,
  onUndo?: () => void,
): void {
  const mark = (isLeaving: boolean) =>
    leaving.publish((held) => {
      const others = [...held].filter((id) => !ids.includes(id));
      return new Set(isLeaving ? [...others, ...ids] : others);
    });
  mark(true);
  scheduleUndoableAction(
    message,
    () => remove().finally(() => mark(false)),
    () => {
      mark(false);
      onUndo?.();
    },
  );
}
