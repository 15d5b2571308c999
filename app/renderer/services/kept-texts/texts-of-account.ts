import { authSession } from '../session/auth-session';
import { takeFormerTexts } from './former-texts';
import { KeptTexts } from './kept-texts';
import { textKeeper } from './text-keeper';

const open = new Map<string, KeptTexts>();
const opening = new Map<string, Promise<void>>();

/** Settles when the account's texts are there; nothing that shows them is drawn before. */
export function openKeptTexts(accountId: string): Promise<void> {
  const read = async () => {
    const texts = await textKeeper()
      .read(accountId)
      // New ones are kept all the same, and the user is told when that fails, too.
      .catch(() => ({}));
    const kept = new KeptTexts(accountId, texts);
    open.set(accountId, kept);
    await takeFormerTexts(accountId, kept).catch((error: unknown) => {
      // They stay where they are, and keep nobody from the window.
      console.warn('[kept-texts] could not take over earlier texts', error);
    });
  };
  const underWay = opening.get(accountId) ?? read();
  opening.set(accountId, underWay);
  return underWay;
}

/** What the signed-in user wrote. */
export function keptTexts(accountId = authSession.getState().user?.id ?? ''): KeptTexts {
  const kept = open.get(accountId) ?? new KeptTexts(accountId);
  open.set(accountId, kept);
  return kept;
}
