import type { Context } from 'hono';
import type { ConversationStore } from '../conversations/conversation-store';
import { requireParticipant } from '../request-checks';
import {
  type CloudContext,
  type CloudEnvironment,
  CloudError,
  type CloudServiceModule,
} from '../service-module';
import type { AccountStore } from '../sign-in/accounts';

/** Matches an avatar as it is stored: the data URL that the settings page has created from a file. */
export const AVATAR_DATA_URL =
  /^data:(?<type>image\/[a-z0-9.+-]+);base64,(?<data>[A-Za-z0-9+/]+=*)$/;

/** Serves the avatars of users as images. Accounts store them as data URLs. */
export function createAvatarModule(
  accounts: AccountStore,
  conversations: ConversationStore,
  context: Pick<CloudContext, 'conversationRole'>,
): CloudServiceModule {
  function respondWithAvatar(c: Context<CloudEnvironment>, accountId: string) {
    const avatarUrl = accounts.byId(accountId)?.avatar_url ?? '';
    const { type, data } = AVATAR_DATA_URL.exec(avatarUrl)?.groups ?? {};
    if (!type || !data)
      throw new CloudError(404, 'no_avatar', 'This account has no profile picture.');
    return c.body(new Uint8Array(Buffer.from(data, 'base64')), 200, {
      'Content-Type': type,
      'X-Content-Type-Options': 'nosniff',
    });
  }

  return {
    name: 'avatars',
    routes(app) {
      app.get('/auth/me/avatar', (c) => respondWithAvatar(c, c.get('caller').userId));
      app.get('/chat/conversations/:id/host-avatar', (c) => {
        const { id } = requireParticipant(context, c);
        return respondWithAvatar(c, conversations.conversation(id)?.host_id ?? '');
      });
    },
  };
}
