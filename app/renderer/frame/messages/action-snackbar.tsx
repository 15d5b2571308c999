import { useEffect } from 'react';
import { toast } from '../../kit';
import { ACTION_SNACKBAR_EVENT, type ActionSnackbarDetail } from '../../services/action-snackbar';

async function undo({ onUndo }: ActionSnackbarDetail): Promise<void> {
  try {
    await onUndo();
  } catch (error) {
    console.error('Failed to undo action:', error);
  }
}

/** Shows the toasts of `scheduleUndoableAction`, each with an undo button. */
export function ActionSnackbar() {
  useEffect(() => {
    let isUnmounted = false;
    const show = ({ detail }: CustomEvent<ActionSnackbarDetail>) => {
      const close = () => {
        if (!isUnmounted) detail.onAutoClose?.();
      };
      toast(detail.message, {
        id: `action-${detail.id}`,
        duration: detail.duration,
        action: { label: 'Undo', onClick: () => void undo(detail) },
        onAutoClose: close,
        onDismiss: close,
      });
    };
    window.addEventListener(ACTION_SNACKBAR_EVENT, show);
    return () => {
      isUnmounted = true;
      window.removeEventListener(ACTION_SNACKBAR_EVENT, show);
      // Closes all messages when the user signs out, so that the next user doesn't see them.
      toast.dismiss();
    };
  }, []);
  return null;
}
