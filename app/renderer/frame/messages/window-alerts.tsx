/*
 * Shows the first entry of the shared `waitingAlerts` queue in a modal dialog. Closing the dialog
 * publishes the queue without that entry, so the component renders again with the next alert,
 * until none is left.
 */
import { useEffect, useId, useSyncExternalStore } from 'react';
import { AppModal, Button, splitAtFirstLineBreak } from '../../kit';
import { useLastNonNullValue } from '../../kit/use-last-value';
import { useDelayDialogWhileTyping } from '../../kit/use-open-after-typing';
import { waitingAlerts } from '../../services/show-alert';

/**
 * Publishes a new array instead of changing the old one. On an empty queue, `slice(1)` just gives
 * an empty array again.
 */
const closeFirst = () => waitingAlerts.publish((waiting) => waiting.slice(1));

/** Shows the messages of `showAlert`, one after another. */
export function WindowAlerts() {
  const headingId = useId();
  const textId = useId();
  const [first] = useSyncExternalStore(waitingAlerts.subscribe, waitingAlerts.getSnapshot);
  // After the last alert is closed, `first` is undefined while the dialog may still be visible, so
  // the text comes from the last alert that existed.
  const { heading, rest } = splitAtFirstLineBreak(useLastNonNullValue(first) ?? '');

  // Removes the remaining alerts when the user signs out, so that the next user doesn't see them.
  useEffect(() => () => waitingAlerts.publish([]), []);

  return (
    <AppModal
      open={useDelayDialogWhileTyping(first !== undefined)}
      size="sm"
      className="app-modal--confirm"
      labelledBy={headingId}
      describedBy={rest ? textId : undefined}
      onClose={closeFirst}
    >
      <div className="confirm-dialog__body">
        <h2 id={headingId} className="confirm-dialog__heading">
          {heading}
        </h2>
        {rest && (
          <p id={textId} className="confirm-dialog__description">
            {rest}
          </p>
        )}
      </div>
      <div className="confirm-dialog__footer">
        <div className="confirm-dialog__answers">
          <Button onClick={closeFirst}>OK</Button>
        </div>
      </div>
    </AppModal>
  );
}
