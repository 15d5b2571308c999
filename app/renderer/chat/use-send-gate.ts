import { useEffect, useState } from 'react';
import { withDeadline } from '../../../base/common/deadline';
import { passGate } from '../conversation/sending/send-gate';
import { leavingDelay, type SendFacts } from '../conversation/sending/send-obstacles';
import { useArrival } from '../conversation/use-arrival';
import { RuntimeAdmissionError } from '../services/cloud/errors/runtime-admission-error';
import { createSnapshotStore } from '../services/snapshot-store';

const MODELS_TIMEOUT_MS = 20_000;
const NO_MODELS = 'Your models could not be loaded. Check your connection and try again.';

/** Holds back the prompts of a page until nothing prevents them from being sent. */
export function useSendGate(hasModel: boolean, areModelsKnown: boolean) {
  const [sendGate] = useState(() => createSnapshotStore<SendFacts>({}));
  // A closed page receives no more updates, so its prompts are sent without waiting any longer.
  useEffect(() => () => sendGate.publish({}), [sendGate]);
  const modelsArrival = useArrival(areModelsKnown);
  return {
    sendGate,
    isHeldBack: () => leavingDelay(sendGate.getSnapshot()) !== undefined,
    // A prompt that is sent while the window is still loading waits until its model is known.
    async beforeSend() {
      await passGate(sendGate);
      if (hasModel) return;
      const arrival = withDeadline(() => modelsArrival, MODELS_TIMEOUT_MS, NO_MODELS);
      await arrival.catch(() => {
        // The models may still arrive later.
        throw new RuntimeAdmissionError(NO_MODELS);
      });
    },
  };
}
