import { createFence } from '../../../../base/common/fence';

export interface AccountOptions {
  /** Returns the token for the next request. Throws if the sign-in can't be renewed. */
  getAccessToken: () => Promise<string | null>;
  getManagedAccountId: () => string | null;
}

/** The account that started a handoff. No other account may continue it. */
export interface HandoffAccount {
  id: string | null;
  /** Throws if another account has signed in since the handoff began. */
  assertSame: () => void;
  /**
   * Returns the token for the next request. If nobody is signed in, throws an error with the message `signInMessage`,
   * which defaults to that of `getSignedInAccountOrThrow`.
   */
  token: (signInMessage?: string) => Promise<string>;
  /** Like `token`, but returns the last known token after a sign-out, so that the handoff can still be ended. */
  lastToken: () => Promise<string>;
}

/**
 * Returns the account that is signed in now, with functions that check that it hasn't changed. Throws an error with
 * `messageIfSignedOut` if no user is signed in.
 */
export async function getSignedInAccountOrThrow(
  { getAccessToken, getManagedAccountId }: AccountOptions,
  messageIfSignedOut: string,
): Promise<HandoffAccount> {
  const initialToken = await getAccessToken();
  if (!initialToken) throw new Error(messageIfSignedOut);
  let latestToken = initialToken;
  const isSame = createFence(getManagedAccountId);
  const assertSame = () => {
    if (!isSame()) throw new Error('The signed-in account changed. Retry the handoff.');
  };
  const token: HandoffAccount['token'] = async (message = messageIfSignedOut) => {
    const newToken = await getAccessToken();
    if (!newToken) throw new Error(message);
    assertSame();
    latestToken = newToken;
    return newToken;
  };
  return {
    id: getManagedAccountId(),
    assertSame,
    token,
    // Falls back to the latest known token, because a handoff must be ended even if the user has signed out in the
    // meantime.
    lastToken: () => token().catch(() => latestToken),
  };
}
