import { useLayoutEffect } from 'react';
import { useEntitlements } from '../account/billing/use-managed-credits';
import { voiceOffer } from '../services/voice-offer';

/** Offers to take down what one says, once the service has told that it can. */
export function useVoiceDecision(): void {
  const { isSuccess, decision } = useEntitlements();
  const isOffered = isSuccess && decision('voice_input')?.enabled !== false;
  useLayoutEffect(() => voiceOffer.publish(isOffered), [isOffered]);
}
