import { createFence } from '../../../../base/common/fence';

export interface AccountOptions {
  /** Returns the token for the next request. Throws if the sign-in can't be renewed. */
  getAccessToken: () => Promise<string | null>;
  getManagedAccountId: () => string | null;
}

/** The account that started a move. No other account may continue it. */
export interface MoveAccount {
  id: string | null;
  /** Throws if another account has signed in since then. */
  assertSame: () => void;
  /**
   * Returns the token for the next request. Throws if nobody is signed in, with this message or that of
   * `openMoveAccount`.
   */
  token: (signInFirst?: string) => Promise<string>;
  /**
   * Returns the last known token if there is no new one, so that a move can be ended after its account has signed out.
   */
  lastToken: () => Promise<string>;
}

export async function openMoveAccount(
  { getAccessToken, getManagedAccountId }: AccountOptions,
  signInFirst: string,
): Promise<MoveAccount> {
  const first = await getAccessToken();
  if (!first) throw new Error(signInFirst);
  let last = first;
  const isSame = createFence(getManagedAccountId);
  const assertSame = () => {
    if (!isSame()) throw new Error('The signed-in account changed. Retry the handoff.');
  };
  const token: MoveAccount['token'] = async (message = signInFirst) => {
    const fresh = await getAccessToken();
    if (!fresh) throw new Error(message);
    assertSame();
    last = fresh;
    return fresh;
  };
  return {
    id: getManagedAccountId(),
    assertSame,
    token,
    lastToken: () => token().catch(() => last),
  };
}
