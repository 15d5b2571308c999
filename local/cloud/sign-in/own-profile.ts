/*
 * Lets signed-in users read and edit their own account and see which login methods are linked. The
 * account ID comes from the authenticated caller, not from the request's body or path, so a
 * request can't name another account. A change is validated, stored and then read again for the
 * answer.
 */
import type { Hono } from 'hono';
import { z } from 'zod';
import { AVATAR_DATA_URL } from '../account/avatars';
import { readBody } from '../request-body';
import { type CloudEnvironment, CloudError } from '../service-module';
import type { AccountStore } from './accounts';

/**
 * The maximum length of an avatar's data URL. The settings page accepts files of up to 350,000 bytes, which become a
 * third longer.
 */
const LARGEST_AVATAR = 500_000;

/**
 * Spaces at the ends are removed before the length is checked, so they don't count towards the 200
 * characters.
 */
const shortText = z.string().trim().max(200).nullable();
const profileSchema = z.object({
  display_name: shortText.optional(),
  profession: shortText.optional(),
  avatar_url: z.string().nullable().optional(),
});

/**
 * The length is checked first, so the pattern never runs on a string above the limit.
 */
function requireValidAvatar(avatar: string) {
  if (avatar.length <= LARGEST_AVATAR && AVATAR_DATA_URL.test(avatar)) return;
  throw new CloudError(
    422,
    'invalid_picture',
    'This file can’t be your profile picture. Choose an image under 350 KB.',
  );
}

export function readOwnProfile(accounts: AccountStore, accountId: string) {
  const account = accounts.byId(accountId);
  if (!account) throw new CloudError(401, 'not_signed_in', 'Sign in to continue.');
  const { id, primary_email, display_name, avatar_url, profession } = account;
  return { id, primary_email, display_name, avatar_url, profession };
}

/** Registers the endpoints with which users read and change their own profile. */
export function registerOwnProfileRoutes(
  app: Hono<CloudEnvironment>,
  accounts: AccountStore,
): void {
  app.get('/auth/me', (c) => c.json({ user: readOwnProfile(accounts, c.get('caller').userId) }));

  app.patch('/auth/me', (c) => {
    const { userId } = c.get('caller');
    const changes = readBody(c, profileSchema);
    // Null skips the check, which lets users remove their avatar.
    if (changes.avatar_url) requireValidAvatar(changes.avatar_url);
    accounts.update(userId, changes);
    // An update of an unknown account changes nothing, and this read then answers with 401.
    return c.json({ user: readOwnProfile(accounts, userId) });
  });

  app.get('/auth/me/login-methods', (c) => {
    const linked = accounts.loginMethods(c.get('caller').userId);
    return c.json({ github: linked.includes('github'), google: linked.includes('google') });
  });
}
