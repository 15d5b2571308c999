import { useSyncExternalStore } from 'react';
import { scheduleUndoableAction } from './action-snackbar';
import { createSnapshotStore } from './snapshot-store';

/** The IDs of the chats and projects that are being removed. Cleared when no component uses them anymore. */
const removedIds = createSnapshotStore<ReadonlySet<string>>(
  new Set(),
  () => () => removedIds.publish(new Set()),
);

export const useIsChatOrProjectBeingRemoved = (chatOrProjectId: string): boolean =>
  useSyncExternalStore(removedIds.subscribe, () => removedIds.getSnapshot().has(chatOrProjectId));

/**
 * Removes chats or projects after a few seconds, during which the user can click “Undo”. During this time,
 * `useIsChatOrProjectBeingRemoved` returns true for them.
 */
export function scheduleRemoval(
  ids: readonly string[],
  message: string,
  remove: () => Promise<void>,
  onUndo?: () => void,
): void {
  const mark = (isBeingRemoved: boolean) =>
    removedIds.publish((current) => {
      const others = [...current].filter((id) => !ids.includes(id));
      return new Set(isBeingRemoved ? [...others, ...ids] : others);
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
