import type { KeyStoreUnavailableError, ShellSecrets } from '../../shell';

/** Encrypts the long-lived secrets of the user's accounts, so that they can be stored in files. */
export interface SealedSecrets {
  /** Encrypts a secret. Rejects while the key store is locked. */
  seal(secret: string): Promise<string>;
  /**
   * Decrypts a secret. Returns null if it can never be decrypted again, and rejects if the key store is only locked at
   * the moment.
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
      if ((error as Partial<KeyStoreUnavailableError>).code === 'key_store_away') throw error;
      return null;
    }
  },
});
