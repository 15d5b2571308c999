import { useEffect, useSyncExternalStore } from 'react';
import { ConfirmDialog } from '../../kit';
import { useLastNonNullValue } from '../../kit/use-last-value';
import { useDelayDialogWhileTyping } from '../../kit/use-open-after-typing';
import type { ConfirmationService } from './confirmation';

/** Shows a dialog with the question that is waiting for the user's confirmation, if there is one. */
export function PendingConfirmationDialog({ confirmation }: { confirmation: ConfirmationService }) {
  const { request, settle } = confirmation;
  const open = useSyncExternalStore(request.subscribe, request.getSnapshot);
  const shown = useLastNonNullValue(open);
  const mayOpen = useDelayDialogWhileTyping(open !== null);
  // Closes an open confirmation dialog when the user signs out, so that the next user doesn't see it.
  useEffect(() => () => settle(), [settle]);
  if (!shown) return null;
  const { message, answer, onSecondaryAction, ...texts } = shown;
  return (
    <ConfirmDialog
      open={mayOpen}
      title={message}
      {...texts}
      onConfirm={() => answer(true)}
      onCancel={() => answer(false)}
      onSecondaryAction={() => {
        onSecondaryAction?.();
        answer(false);
      }}
    />
  );
}
