import { currentAccountUserId } from './session/offline-read-cache';

/** A short message at the edge of the window, with a button that takes back what it tells of. */

export const ACTION_SNACKBAR_EVENT = 'vostrel:action-snackbar';

type Action = () => void | Promise<void>;

export interface ActionSnackbarDetail {
  id: number;
  message: string;
  onUndo: Action;
  /** It closed without an answer. */
  onAutoClose?: () => void;
  duration: number;
}

declare global {
  interface WindowEventMap {
    [ACTION_SNACKBAR_EVENT]: CustomEvent<ActionSnackbarDetail>;
  }
}

const SHOWN_FOR_MS = 5000;
let shown = 0;

export function showActionSnackbar(
  message: string,
  onUndo: Action,
  duration: number = SHOWN_FOR_MS,
  onAutoClose?: () => void,
): void {
  if (typeof window === 'undefined') return;
  shown += 1;
  const detail = { id: shown, message, onUndo, onAutoClose, duration };
  window.dispatchEvent(new CustomEvent(ACTION_SNACKBAR_EVENT, { detail }));
}

/**
 * Runs the action once its message has closed, or at the last moment when the window goes, unless the
 * user took it back before. If the account goes first, it never runs. The returned function takes it
 * back as the button does.
 */
export function scheduleUndoableAction(
  message: string,
  action: Action,
  onUndo?: Action,
  duration?: number,
): Action {
  const account = currentAccountUserId();
  let isPending = true;
  const settle = () => {
    const wasPending = isPending;
    isPending = false;
    stopWaiting?.();
    return wasPending;
  };
  const undo = () => (settle() ? onUndo?.() : undefined);
  const complete = async () => {
    if (!settle() || currentAccountUserId() !== account) return;
    try {
      await action();
    } catch (error) {
      console.error('Failed to complete delayed action:', error);
    }
  };
  const stopWaiting = window.DesktopBridge?.onBeforeClose((isCertain) => isCertain && complete());
  showActionSnackbar(message, undo, duration, () => void complete());
  return undo;
}
