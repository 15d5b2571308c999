import { useEffect, useSyncExternalStore } from 'react';
import { ConfirmDialog } from '../../kit';
import { useLastShown } from '../../kit/use-last-shown';
import { useTypingRest } from '../../kit/use-typing-rest';
import type { Confirmation } from './confirmation';

export function ConfirmRequestDialog({ confirmation }: { confirmation: Confirmation }) {
  const { request, settle } = confirmation;
  const open = useSyncExternalStore(request.subscribe, request.getSnapshot);
  const shown = useLastShown(open);
  const isDue = useTypingRest(open !== null);
  // Whoever signs in next is not asked.
  useEffect(() => () => settle(), [settle]);
  if (!shown) return null;
  const { message, answer, onSecondaryAction, ...texts } = shown;
  return (
    <ConfirmDialog
      open={isDue}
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
