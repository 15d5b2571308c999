/*
 * Carries the diagnostics choice from the login page across the sign-in in the browser, and then
 * turns it into consent. The choice is recorded when the sign-in starts and can be updated while
 * it runs. `applyPendingDiagnosticsOptIn` then takes it from the session storage. There is one
 * key, so a new sign-in replaces the record of an earlier one.
 */
import {
  getWindowStorage,
  parseStoredRecord,
  readStoredText,
  writeStoredText,
} from '../services/navigation/window-storage';
import { diagnostics } from '../services/platform/main-process';
import { loginPageConsentCount } from '../services/session/consent-decisions';

/**
 * The user's choice on the login page whether to share diagnostics. Stored until the sign-in in the browser is
 * complete.
 */
export interface DiagnosticsChoice {
  share: boolean;
  /** False if the user has left the default setting unchanged. */
  explicit: boolean;
}

type PendingDiagnosticsOptIn = DiagnosticsChoice & { startedAt: number };

const KEY = 'vostrel.pendingDiagnosticsOptIn';
/**
 * Ten minutes, counted from the start of the sign-in. Updates keep `startedAt` and therefore don't
 * extend this time.
 */
const VALID_FOR_MS = 600_000;

const store = (pending: PendingDiagnosticsOptIn | null) =>
  writeStoredText(getWindowStorage('sessionStorage'), KEY, pending && JSON.stringify(pending));

function read(): PendingDiagnosticsOptIn | null {
  const { share, explicit, startedAt } =
    parseStoredRecord(readStoredText(getWindowStorage('sessionStorage'), KEY)) ?? {};
  // If one field is missing or has the wrong type, the whole record counts as absent.
  const isWhole =
    typeof share === 'boolean' && typeof explicit === 'boolean' && typeof startedAt === 'number';
  return isWhole ? { share, explicit, startedAt } : null;
}

export const recordPendingDiagnosticsOptIn = (share: boolean, explicit: boolean) =>
  store({ share, explicit, startedAt: Date.now() });

export function updatePendingDiagnosticsOptIn(changes: Partial<DiagnosticsChoice>): void {
  const pending = read();
  if (pending) store({ ...pending, ...changes });
}

export const clearPendingDiagnosticsOptIn = () => store(null);

export function takePendingDiagnosticsOptIn(): DiagnosticsChoice | null {
  const pending = read();
  // Removed before its age is checked, so that a record is used at most once, even if it has
  // expired.
  store(null);
  if (!pending || Date.now() - pending.startedAt > VALID_FOR_MS) return null;
  return { share: pending.share, explicit: pending.explicit };
}

/** Returns whether to enable diagnostics. If the user has refused earlier, this requires their explicit consent. */
export function shouldGrantDiagnosticsConsent(state: unknown, explicit: boolean): boolean {
  if (state === 'allowed') return false;
  return state === 'denied' || state === 'denied_pending_sync' ? explicit : true;
}

export async function applyPendingDiagnosticsOptIn(): Promise<void> {
  const consent = diagnostics();
  // Checked before the choice is taken, because taking it removes it.
  if (!consent) return;
  const choice = takePendingDiagnosticsOptIn();
  // A choice not to share ends here and leaves the existing consent unchanged.
  if (!choice?.share) return;
  const { state } = await consent.getConsent();
  if (!shouldGrantDiagnosticsConsent(state, choice.explicit)) return;
  await consent.setConsent(true);
  loginPageConsentCount.publish((made) => made + 1);
}
