import { createSnapshotStore } from '../../services/snapshot-store';

interface Question {
  /** The first line becomes the dialog's heading. */
  message: string;
  confirmLabel: string;
  intent?: 'danger' | 'primary';
  cancelLabel?: string;
  /** The label of a third button, which calls `onSecondaryAction` instead of confirming the action. */
  secondaryActionLabel?: string;
  onSecondaryAction?: () => void;
}

export interface ConfirmRequest extends Question {
  answer(isConfirmed: boolean): void;
}

export type ConfirmationService = ReturnType<typeof createConfirmationService>;

/** Creates the service that asks the user to confirm actions. Only one question can be open at a time. */
export function createConfirmationService() {
  const request = createSnapshotStore<ConfirmRequest | null>(null);
  const settle = () => request.getSnapshot()?.answer(false);
  return {
    request,
    settle,
    confirm(
      message: string,
      confirmLabel = 'Delete',
      intent?: Question['intent'],
      extra?: Omit<Question, 'message' | 'confirmLabel' | 'intent'>,
    ): Promise<boolean> {
      settle();
      return new Promise((resolve) =>
        request.publish({
          message,
          confirmLabel,
          intent,
          ...extra,
          answer(isConfirmed) {
            request.publish(null);
            resolve(isConfirmed);
          },
        }),
      );
    },
  };
}
