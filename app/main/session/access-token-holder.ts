import { decodeJwtExpiryMs, isAccessTokenFresh } from '../../shared/access-token';

export interface AccessTokenHolderOptions {
  getAccessToken: () => string | null;
  setAccessToken: (token: string | null) => void;
  nowMs?: () => number;
  onAccessTokenChanged?: (token: string, generation: number) => void | Promise<void>;
}

/** Creates an object that reads and replaces the current access token, and counts how often the token was renewed. */
export function createAccessTokenHolder(options: AccessTokenHolderOptions) {
  const { getAccessToken, setAccessToken, nowMs = Date.now, onAccessTokenChanged } = options;
  let generation = 0;

  return {
    current: getAccessToken,
    generation: () => generation,
    drop: () => setAccessToken(null),

    /** Returns the token if it doesn't expire within the given time, and null otherwise. */
    validFor(milliseconds: number): string | null {
      const token = getAccessToken();
      return isAccessTokenFresh(token, milliseconds, nowMs()) ? token : null;
    },

    /** Returns the number of whole seconds until a token expires. */
    secondsLeft(token: string | null): number {
      const expiry = decodeJwtExpiryMs(token);
      return expiry === null ? 0 : Math.max(0, Math.floor((expiry - nowMs()) / 1000));
    },

    /** Replaces the token. After a forced renewal, `onAccessTokenChanged` is called even if the token is the same. */
    async replace(token: string, force: boolean): Promise<void> {
      const isNew = token !== getAccessToken();
      setAccessToken(token);
      if (!isNew && !force) return;
      generation++;
      await onAccessTokenChanged?.(token, generation);
    },
  };
}
