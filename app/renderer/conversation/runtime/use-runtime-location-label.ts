import { useEffect, useState } from 'react';
import {
  CHECKING_LOCATION,
  type RuntimeLocation,
  runtimeLocationLabel,
} from './runtime-location-label';

/** Until then the place that was last known stands: most chats are still there. */
const WORTH_SAYING_MS = 1000;
const GIVES_UP_MS = 60_000;

/** Where the conversation runs, in a few words. */
export function useRuntimeLocationLabel(location: RuntimeLocation) {
  const { conversation, locationPending } = location;
  const checkedId = (locationPending && conversation?.id) || null;
  const [check, setCheck] = useState<{ id: string; isLong: boolean } | null>(null);

  useEffect(() => {
    if (!checkedId) return;
    const say = (isLong: boolean) => () => setCheck({ id: checkedId, isLong });
    const timers = [setTimeout(say(false), WORTH_SAYING_MS), setTimeout(say(true), GIVES_UP_MS)];
    return () => {
      timers.forEach(clearTimeout);
      setCheck(null);
    };
  }, [checkedId]);

  const current = check?.id === checkedId ? check : null;
  const label = runtimeLocationLabel(
    { ...location, locationPending: current !== null },
    current?.isLong ?? false,
  );
  return { label, isChecking: label === CHECKING_LOCATION };
}
