import { useEffect, useState } from 'react';
import { withDeadline } from '../../../base/common/deadline';
import { waitUntilSendable } from '../conversation/sending/send-gate';
import { getSendDelayReason, type SendConditions } from '../conversation/sending/send-obstacles';
import { usePromiseResolvedWhenTrue } from '../conversation/use-condition-promise';
import { RuntimeAdmissionError } from '../services/cloud/errors/runtime-admission-error';
import { createSnapshotStore } from '../services/snapshot-store';

const MODELS_TIMEOUT_MS = 20_000;
const NO_MODELS = 'The list of models could not be loaded. Check your connection and try again.';

/** Delays the prompts of a chat page until they can be sent. */
export function useHoldPromptsUntilReady(hasSelectedModel: boolean, areModelsLoaded: boolean) {
  const [store] = useState(() => createSnapshotStore<SendConditions>({}));
  // On unmount, publish an empty state, which resolves all pending `waitUntilSendable` calls.
  useEffect(() => () => store.publish({}), [store]);
  const modelsArrival = usePromiseResolvedWhenTrue(areModelsLoaded);
  return {
    sendConditions: store,
    isHeldBack: () => getSendDelayReason(store.getSnapshot()) !== undefined,
    // Waits until the prompt can be sent and its model is known.
    async beforeSend() {
      await waitUntilSendable(store);
      if (hasSelectedModel) return;
      const arrival = withDeadline(() => modelsArrival, MODELS_TIMEOUT_MS, NO_MODELS);
      await arrival.catch(() => {
        // Throws an error that lets the user retry the prompt, because the models may still be loaded later.
        throw new RuntimeAdmissionError(NO_MODELS);
      });
    },
  };
}
