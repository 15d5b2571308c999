import {
  getWindowStorage,
  readStoredText,
  writeStoredText,
} from '../../services/navigation/window-storage';

/** Who chooses the model for an account's prompts: the service ("auto") or the user ("manual"). */
export type ModelSelectionMode = 'auto' | 'manual';

const keyOf = (accountId: string) => `vostrel.model-routing-intent.${accountId}`;

export const readRoutingIntent = (accountId: string): ModelSelectionMode =>
  readStoredText(getWindowStorage('localStorage'), keyOf(accountId)) === 'manual'
    ? 'manual'
    : 'auto';

type ModelSelectionModeListener = (intent: ModelSelectionMode) => void;
const listeners = new Map<ModelSelectionModeListener, string>();

/**
 * Calls the listener whenever the account switches between automatic and manual choice of models in this window.
 * Returns a function that removes the listener.
 */
export function subscribeToModelSelectionMode(
  accountId: string,
  listener: ModelSelectionModeListener,
): () => void {
  listeners.set(listener, accountId);
  return () => void listeners.delete(listener);
}

export function storeRoutingIntent(accountId: string, intent: ModelSelectionMode): void {
  writeStoredText(getWindowStorage('localStorage'), keyOf(accountId), intent);
  for (const [listener, listenedAccount] of listeners)
    if (listenedAccount === accountId) listener(intent);
}

const shownKeyOf = (accountId: string) => `vostrel.model-routing-shown.${accountId}`;

/** Returns whether “Auto” was active when the composer was last open, or null if this is unknown. */
export function wasAutoModelSelectionActive(accountId: string): boolean | null {
  const shown = readStoredText(getWindowStorage('localStorage'), shownKeyOf(accountId));
  return shown === null ? null : shown === 'auto';
}

export const saveAutoModelState = (accountId: string, isActive: boolean): void =>
  writeStoredText(
    getWindowStorage('localStorage'),
    shownKeyOf(accountId),
    isActive ? 'auto' : 'model',
  );
