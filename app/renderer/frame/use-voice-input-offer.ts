/*
 * Publishes whether voice input is offered, in a layout effect so that the value is set before the
 * browser paints.
 */
import { useLayoutEffect } from 'react';
import { useEntitlements } from '../account/billing/use-managed-credits';
import { voiceInputAvailability } from '../services/voice-input-availability';

export function useUpdateVoiceInputAvailability(): void {
  const { isSuccess, decision } = useEntitlements();
  // Nothing is offered until the entitlements have loaded; after that, a missing decision counts
  // as allowed.
  const isOffered = isSuccess && decision('voice_input')?.enabled !== false;
  useLayoutEffect(() => voiceInputAvailability.publish(isOffered), [isOffered]);
}
