import { createFence } from '../../../../base/common/fence';

export interface AccountOptions {
  /** The token for the next request; fails while the sign-in can't be renewed. */
  getAccessToken: () => Promise<string | null>;
  getManagedAccountId: () => string | null;
}

/** The account that began a move: nobody else may go on with it. */
export interface MoveAccount {
  id: string | null;
  /** Fails once somebody else is signed in. */
  assertSame: () => void;
  /** For the next request; fails with the sentence, or that of the beginning, where nobody is signed in. */
  token: (signInFirst?: string) => Promise<string>;
  /** To end what was begun, also after its account has gone. */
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
  const token: MoveAccount['token'] = async (sentence = signInFirst) => {
    const fresh = await getAccessToken();
    if (!fresh) throw new Error(sentence);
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
