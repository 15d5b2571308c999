import { decodeJwtExpiryMs, isAccessTokenFresh } from '../../shared/access-token';

export interface HeldTokenOptions {
  getAccessToken: () => string | null;
  setAccessToken: (token: string | null) => void;
  nowMs?: () => number;
  onAccessTokenChanged?: (token: string, generation: number) => void | Promise<void>;
}

/** The access token in use, and how often it has been renewed. */
export function createHeldToken(options: HeldTokenOptions) {
  const { getAccessToken, setAccessToken, nowMs = Date.now, onAccessTokenChanged } = options;
  let generation = 0;

  return {
    current: getAccessToken,
    generation: () => generation,
    drop: () => setAccessToken(null),

    /** The token, if it expires later than this from now. */
    validFor(milliseconds: number): string | null {
      const token = getAccessToken();
      return isAccessTokenFresh(token, milliseconds, nowMs()) ? token : null;
    },

    /** Whole seconds until a token expires. */
    secondsLeft(token: string | null): number {
      const expiry = decodeJwtExpiryMs(token);
      return expiry === null ? 0 : Math.max(0, Math.floor((expiry - nowMs()) / 1000));
    },

    /** A forced renewal is told even when the service answers the same token. */
    async replace(token: string, force: boolean): Promise<void> {
      const isNew = token !== getAccessToken();
      setAccessToken(token);
      if (!isNew && !force) return;
      generation++;
      await onAccessTokenChanged?.(token, generation);
    },
  };
}
