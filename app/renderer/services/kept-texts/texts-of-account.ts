import { authSession } from '../session/auth-session';
import { migrateUnsentTexts } from './migrate-former-texts';
import { getUnsentTextStorage } from './text-storage';
import { UnsentTexts } from './unsent-texts';

const openTexts = new Map<string, UnsentTexts>();
const pendingReads = new Map<string, Promise<void>>();

/** Reads an account's unsent texts from the disk, and moves texts that earlier versions have stored elsewhere. */
async function readUnsentTexts(accountId: string): Promise<void> {
  const texts = await getUnsentTextStorage()
    .read(accountId)
    // If the stored unsent texts can't be read, continues without them, so that the user can still write new ones.
    .catch(() => ({}));
  const unsentTexts = new UnsentTexts(accountId, texts);
  openTexts.set(accountId, unsentTexts);
  try {
    await migrateUnsentTexts(accountId, unsentTexts);
  } catch (error) {
    // Logging the error is enough, because the texts stay where they are, and are moved at the next start.
    console.warn('[kept-texts] Failed to move unsent texts from their old place', error);
  }
}

/** Loads the texts that the user of this account hasn't sent yet. Must finish before any component reads them. */
export function loadUnsentTexts(accountId: string): Promise<void> {
  const pendingRead = pendingReads.get(accountId) ?? readUnsentTexts(accountId);
  pendingReads.set(accountId, pendingRead);
  return pendingRead;
}

export function getUnsentTexts(accountId = authSession.getState().user?.id ?? ''): UnsentTexts {
  const unsentTexts = openTexts.get(accountId) ?? new UnsentTexts(accountId);
  openTexts.set(accountId, unsentTexts);
  return unsentTexts;
}
