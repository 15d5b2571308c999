import { useState } from 'react';
import type { UsageLimitNotice } from '../../account/nudges/usage-limit';
import {
  getWindowStorage,
  readStoredText,
  writeStoredText,
} from '../../services/navigation/window-storage';

/**
 * Returns the warning about low usage until the user dismisses it. After the next reset of the allowance, a new warning
 * can appear.
 */
export function useLowUsageNotice(userId: string, notice: UsageLimitNotice | null) {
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
