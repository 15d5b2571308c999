import { useEffect, useState } from 'react';
import {
  CHECKING_LOCATION,
  getRuntimeLocationLabel,
  type RuntimeLocation,
} from './runtime-location-label';

const SHOW_CHECK_AFTER_MS = 1000;
const GIVE_UP_AFTER_MS = 60_000;

/** Returns a short label that tells where the conversation runs. */
export function useRuntimeLocationLabel(location: RuntimeLocation) {
  const { conversation, locationPending } = location;
  const pendingId = (locationPending && conversation?.id) || null;
  const [slowCheck, setSlowCheck] = useState<{ id: string; hasGivenUp: boolean } | null>(null);
  // Keep showing the previous location while a short check is running. If the check times out, show the location as
  // unavailable.
  useEffect(() => {
    if (!pendingId) return;
    const timers = [
      setTimeout(() => setSlowCheck({ id: pendingId, hasGivenUp: false }), SHOW_CHECK_AFTER_MS),
      setTimeout(() => setSlowCheck({ id: pendingId, hasGivenUp: true }), GIVE_UP_AFTER_MS),
    ];
    return () => {
      timers.forEach(clearTimeout);
      setSlowCheck(null);
    };
  }, [pendingId]);

  const shownCheck = slowCheck?.id === pendingId ? slowCheck : null;
  const label = getRuntimeLocationLabel(
    { ...location, locationPending: shownCheck !== null },
    shownCheck?.hasGivenUp ?? false,
  );
  return { label, isChecking: label === CHECKING_LOCATION };
}
