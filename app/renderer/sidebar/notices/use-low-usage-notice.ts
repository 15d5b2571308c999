import { useState } from 'react';
import type { UsageLimitNotice } from '../../account/nudges/usage-limit';
import { readStored, windowStorage, writeStored } from '../../services/navigation/window-storage';

/** The warning, until the user puts it away; each reset of the allowance brings another one. */
export function useLowUsageNotice(userId: string, notice: UsageLimitNotice | null) {
  const storageKey = `vostrel.low-usage-dismissed.${userId}`;
  const [dismissedKey, setDismissedKey] = useState(() =>
    readStored(windowStorage('localStorage'), storageKey),
  );
  return {
    lowUsageNotice: notice?.dismissalKey === dismissedKey ? null : notice,
    dismissLowUsage() {
      if (!notice) return;
      writeStored(windowStorage('localStorage'), storageKey, notice.dismissalKey);
      setDismissedKey(notice.dismissalKey);
    },
  };
}
