/*
 * Adapts model requests to the ChatGPT backend. `through` wraps a `fetch` function: it rewrites
 * the body once, sends it with the account's current token and, after a 401, sends it a second
 * time with another token. `ChatGptSignIns` is asked for the token before each attempt and does
 * the renewal.
 */
import { getAccountServiceUrl } from '../../../base/common/account-services';
import type { ChatGptSignIns } from './chatgpt-sign-in';
import { ProviderFailure } from './provider-failure';

interface InputMessage {
  role?: string;
  content?: unknown;
}

/** Moves the instructions out of the conversation, because ChatGPT expects them in a separate field. */
function separateInstructions(body: string): string {
  const { input = [], ...rest } = JSON.parse(body) as { input?: InputMessage[] };
  const [first, ...others] = input;
  // Only the first message is examined. A system or developer message further on stays in `input`.
  const isInstruction = first?.role === 'system' || first?.role === 'developer';
  return JSON.stringify(
    isInstruction ? { ...rest, instructions: first.content, input: others } : { ...rest, input },
  );
}

/** Gives access to OpenAI's models through the user's ChatGPT plan, which pays for the requests. */
export const createChatGptConnection = (signIns: ChatGptSignIns, accountId: string) => ({
  url: `${getAccountServiceUrl('chatGptUrl', process.env)}/backend-api/codex`,

  through(send: typeof fetch): typeof fetch {
    return async (input, init) => {
      // The body must be JSON text, because `String` can't read a stream. Both attempts send this
      // same string.
      const body = separateInstructions(String(init?.body ?? '{}'));
      const ask = async (refused?: string) => {
        const signIn = await signIns.current(accountId, refused);
        const headers = new Headers(init?.headers);
        headers.set('Authorization', `Bearer ${signIn.access}`);
        headers.set('ChatGPT-Account-ID', signIn.accountId);
        headers.set('originator', 'vostrel');
        return { access: signIn.access, response: await send(input, { ...init, headers, body }) };
      };
      const firstResponse = await ask();
      if (firstResponse.response.status !== 401) return firstResponse.response;
      // Discards the unread body so that the refused response doesn't keep its connection busy.
      await firstResponse.response.body?.cancel();
      // The refused token must be named, because its expiry time may still look good and `current`
      // would return it again. If another turn has already renewed it, `current` can return the
      // newer token without a further renewal.
      const { response } = await ask(firstResponse.access);
      if (response.status === 401) throw new ProviderFailure('signed-out');
      return response;
    };
  },
});

export type ChatGptConnection = ReturnType<typeof createChatGptConnection>;
