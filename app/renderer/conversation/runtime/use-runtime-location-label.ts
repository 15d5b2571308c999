import { useEffect, useState } from 'react';
import {
  CHECKING_LOCATION,
  type RuntimeLocation,
  runtimeLocationLabel,
} from './runtime-location-label';

const GIVES_UP_MS = 60_000;

/** Where the conversation runs, in a few words. */
export function useRuntimeLocationLabel(location: RuntimeLocation) {
  const { conversation, locationPending } = location;
  const checkedId = (locationPending && conversation?.id) || null;
  const [longCheckedId, setLongCheckedId] = useState<string | null>(null);

  useEffect(() => {
    if (!checkedId) return;
    const timer = setTimeout(() => setLongCheckedId(checkedId), GIVES_UP_MS);
    return () => {
      clearTimeout(timer);
      setLongCheckedId(null);
    };
  }, [checkedId]);

  const label = runtimeLocationLabel(location, checkedId !== null && checkedId === longCheckedId);
  return { label, isChecking: label === CHECKING_LOCATION };
}
