import { useState } from 'react';
import type { UsageLimitNotice } from '../../account/nudges/usage-limit';
import {
  getWindowStorage,
  readStoredText,
  writeStoredText,
} from '../../services/navigation/window-storage';

/**
 * Returns the warning that little of the usage allowance is left, unless the user has dismissed it. After the allowance
 * has been reset, the warning can appear again.
 */
export function useUsageLimitNotice(userId: string, notice: UsageLimitNotice | null) {
  const storageKey = `vostrel.low-usage-dismissed.${userId}`;
  const [dismissedKey, setDismissedKey] = useState(() =>
    readStoredText(getWindowStorage('localStorage'), storageKey),
  );
  return {
    lowUsageNotice: notice?.dismissalKey === dismissedKey ? null : notice,
    dismissLowUsage() {
      if (!notice) return;
      writeStoredText(getWindowStorage('localStorage'), storageKey, notice.dismissalKey);
      setDismissedKey(notice.dismissalKey);
    },
  };
}
