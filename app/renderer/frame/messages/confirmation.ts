import { createSnapshotStore } from '../../services/snapshot-store';

interface Question {
  /** The first line is the dialog's heading. */
  message: string;
  confirmLabel: string;
  intent?: 'danger' | 'primary';
  cancelLabel?: string;
  /** A third way out, which answers no. */
  secondaryActionLabel?: string;
  onSecondaryAction?: () => void;
}

export interface ConfirmRequest extends Question {
  answer(isConfirmed: boolean): void;
}

export type Confirmation = ReturnType<typeof createConfirmation>;

/** Asks the user one question at a time. */
export function createConfirmation() {
  const request = createSnapshotStore<ConfirmRequest | null>(null);
  const settle = () => request.getSnapshot()?.answer(false);
  return {
    request,
    /** Answers no to whoever still waits. */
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
