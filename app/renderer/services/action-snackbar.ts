import { currentAccountUserId } from './session/offline-read-cache';

/** The event that shows a toast with an undo button. */
export const ACTION_SNACKBAR_EVENT = 'vostrel:action-snackbar';

type Action = () => void | Promise<void>;

export interface ActionSnackbarDetail {
  id: number;
  message: string;
  onUndo: Action;
  /** Called when the message closes without a click on the undo button. */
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
 * Runs an action with a delay, during which a toast offers an undo button. The action runs when the toast or the window
 * closes, unless the user has clicked the undo button or another account has signed in by then. Returns a function that
 * does the same as the undo button.
 */
export function scheduleUndoableAction(
  message: string,
  action: Action,
  onUndo?: Action,
  duration?: number,
): Action {
  const account = currentAccountUserId();
  let isPending = true;
  const endPending = () => {
    isPending = false;
    stopListening?.();
  };
  const undo = () => {
    if (!isPending) return;
    endPending();
    return onUndo?.();
  };
  const complete = async () => {
    if (!isPending) return;
    endPending();
    if (currentAccountUserId() !== account) return;
    try {
      await action();
    } catch (error) {
      console.error('Failed to complete delayed action:', error);
    }
  };
  // Run the callback only if the window will really close. While `willClose` is false, the user can still cancel.
  const stopListening = window.DesktopBridge?.onBeforeClose((willClose) => willClose && complete());
  showActionSnackbar(message, undo, duration, () => void complete());
  return undo;
}
