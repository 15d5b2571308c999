import { useEffect, useState } from 'react';
import {
  CHECKING_LOCATION,
  getRuntimeLocationLabel,
  type RuntimeLocation,
} from './runtime-location-label';

/**
 * The delay before the label says that the location is being checked. Until then, it shows the last known location,
 * which is usually still right.
 */
const SHOW_CHECK_AFTER_MS = 1000;
const GIVE_UP_AFTER_MS = 60_000;

/** Returns a short label that tells where the conversation runs. */
export function useRuntimeLocationLabel(location: RuntimeLocation) {
  const { conversation, locationPending } = location;
  const checkedId = (locationPending && conversation?.id) || null;
  const [check, setCheck] = useState<{ id: string; isLong: boolean } | null>(null);

  useEffect(() => {
    if (!checkedId) return;
    const showCheck = (isLong: boolean) => () => setCheck({ id: checkedId, isLong });
    const timers = [
      setTimeout(showCheck(false), SHOW_CHECK_AFTER_MS),
      setTimeout(showCheck(true), GIVE_UP_AFTER_MS),
    ];
    return () => {
      timers.forEach(clearTimeout);
      setCheck(null);
    };
  }, [checkedId]);

  const current = check?.id === checkedId ? check : null;
  const label = getRuntimeLocationLabel(
    { ...location, locationPending: current !== null },
    current?.isLong ?? false,
  );
  return { label, isChecking: label === CHECKING_LOCATION };
}
