import { useEffect, useState } from 'react';
import { withDeadline } from '../../../base/common/deadline';
import { passGate } from '../conversation/sending/send-gate';
import { leavingDelay, type SendFacts } from '../conversation/sending/send-obstacles';
import { useArrival } from '../conversation/use-arrival';
import { RuntimeAdmissionError } from '../services/cloud/errors/runtime-admission-error';
import { createSnapshotStore } from '../services/snapshot-store';

const MODELS_PATIENCE_MS = 20_000;
const NO_MODELS = 'Your models could not be loaded. Check your connection and try again.';

/** Holds a page's prompts back until nothing is in their way. */
export function useSendGate(hasModel: boolean, areModelsKnown: boolean) {
  const [sendGate] = useState(() => createSnapshotStore<SendFacts>({}));
  // A page that was left knows nothing new: its prompts find out by themselves.
  useEffect(() => () => sendGate.publish({}), [sendGate]);
  const modelsArrival = useArrival(areModelsKnown);
  return {
    sendGate,
    isHeldBack: () => leavingDelay(sendGate.getSnapshot()) !== undefined,
    // A prompt that comes with the window waits for the model that it is meant for.
    async beforeSend() {
      await passGate(sendGate);
      if (hasModel) return;
      const arrival = withDeadline(() => modelsArrival, MODELS_PATIENCE_MS, NO_MODELS);
      await arrival.catch(() => {
        // They may still come.
        throw new RuntimeAdmissionError(NO_MODELS);
      });
    },
  };
}
