import { useLayoutEffect } from 'react';
import { useEntitlements } from '../account/billing/use-managed-credits';
import { voiceOffer } from '../services/voice-offer';

/** Offers dictation once the cloud service has confirmed that it is available. */
export function useVoiceDecision(): void {
  const { isSuccess, decision } = useEntitlements();
  const isOffered = isSuccess && decision('voice_input')?.enabled !== false;
  useLayoutEffect(() => voiceOffer.publish(isOffered), [isOffered]);
}
