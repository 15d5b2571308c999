import { useState } from 'react';
import type { UsageLimitNotice } from '../../account/nudges/usage-limit';
import { readStored, windowStorage, writeStored } from '../../services/navigation/window-storage';

/**
 * Returns the warning about low usage until the user dismisses it. After the next reset of the allowance, a new warning
 * can appear.
 */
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
