import type { KeyStoreAway, ShellSecrets } from '../../shell';

/** The long-lived secrets of the user's accounts, in the form in which they lie in files. */
export interface SealedSecrets {
  /** Fails while the key store is locked. */
  seal(secret: string): Promise<string>;
  /**
   * Null when nothing will ever open it. While the key store is locked this fails: a secret that is
   * not to be had for now must never pass for one that is gone.
   */
  open(sealed: string): Promise<string | null>;
}

export const createSealedSecrets = (
  secrets: Pick<ShellSecrets, 'whenReady' | 'seal' | 'unseal'>,
): SealedSecrets => ({
  async seal(secret) {
    await secrets.whenReady();
    return Buffer.from(secrets.seal(secret)).toString('base64');
  },
  async open(sealed) {
    await secrets.whenReady();
    try {
      return secrets.unseal(Buffer.from(sealed, 'base64'));
    } catch (error) {
      if ((error as Partial<KeyStoreAway>).code === 'key_store_away') throw error;
      return null;
    }
  },
});
