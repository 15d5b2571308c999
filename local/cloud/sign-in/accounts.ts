/*
 * Creates the store through which accounts are read and changed, on top of a database handed in by
 * the caller. Creating a store also tries to insert the fixed profiles, so lookups by profile can
 * rely on their rows. All statements are prepared once and shared by the returned methods. A
 * change reads the account first, merges the new fields into it and writes all three editable
 * columns together.
 */
import { randomBytes } from 'node:crypto';
import type Database from 'libsql';
import { createPreparedStatementFactory } from '../statements';

export type Profile = 'host' | 'collaborator';
export type LoginProvider = 'github' | 'google';

/** The users who can sign in to the service on this computer. */
const PROFILES: Record<Profile, { name: string; email: string }> = {
  host: { name: 'Host', email: 'host@vostrel.localhost' },
  collaborator: { name: 'Collaborator', email: 'collaborator@vostrel.localhost' },
};

export const PROFILE_NAMES = Object.keys(PROFILES) as Profile[];

export interface Account {
  id: string;
  profile: Profile;
  primary_email: string;
  display_name: string | null;
  avatar_url: string | null;
  profession: string | null;
}

/**
 * The part of an account that other users can see. The avatar isn't included, because profiles are read often, and an
 * avatar can be large.
 */
export interface PublicProfile {
  id: string;
  name: string;
  email: string;
  /** The version of the avatar, which changes with each new picture. Null if there is no avatar. */
  avatar_version: number | null;
}

export function createAccountStore(database: Database.Database, now: () => number) {
  const { one, all, run } = createPreparedStatementFactory(database);
  // A row that conflicts with an existing one is skipped, so creating a store again on the same
  // database keeps the stored ID and any edited name.
  const insert = run(
    'INSERT INTO accounts (id, profile, primary_email, display_name) VALUES (?, ?, ?, ?) ON CONFLICT DO NOTHING',
  );
  for (const profile of PROFILE_NAMES) {
    const { name, email } = PROFILES[profile];
    insert(`user_${randomBytes(12).toString('hex')}`, profile, email, name);
  }
  const columns = 'id, profile, primary_email, display_name, avatar_url, profession';
  const byId = one<Account>(`SELECT ${columns} FROM accounts WHERE id = ?`);
  const byProfile = one<Account>(`SELECT ${columns} FROM accounts WHERE profile = ?`);
  // Only the argument is trimmed and put in lower case. Stored addresses must therefore already
  // have that form, as those in `PROFILES` do.
  const byEmail = one<Account>(
    `SELECT ${columns} FROM accounts WHERE primary_email = lower(trim(?))`,
  );
  const publicProfile = one<PublicProfile>(
    `SELECT id, coalesce(display_name, primary_email) AS name, primary_email AS email,
       iif(avatar_url IS NULL, NULL, avatar_version) AS avatar_version FROM accounts WHERE id = ?`,
  );
  // `IS NOT` also compares nulls and yields 0 or 1. The right-hand side sees the old avatar: null
  // to a picture adds 1, while null to null or an unchanged picture adds 0.
  const update = run(
    `UPDATE accounts SET display_name = ?1, avatar_url = ?2, profession = ?3,
       avatar_version = avatar_version + (avatar_url IS NOT ?2) WHERE id = ?4`,
  );
  const addMethod = run(
    'INSERT INTO login_methods (account_id, provider, linked_at) VALUES (?, ?, ?) ON CONFLICT DO NOTHING',
  );
  const methods = all<{ provider: LoginProvider }>(
    'SELECT provider FROM login_methods WHERE account_id = ?',
  );

  return {
    byId: (id: string) => byId(id),
    publicProfile: (id: string) => publicProfile(id),
    byProfile: (profile: Profile) => byProfile(profile) as Account,
    byEmail: (email: string) => byEmail(email),
    update(
      id: string,
      changes: Partial<Pick<Account, 'display_name' | 'avatar_url' | 'profession'>>,
    ): Account | null {
      const account = byId(id);
      if (!account) return null;
      // Fields missing from `changes` keep their stored values, while an explicit null clears a
      // field.
      const next = { ...account, ...changes };
      update(next.display_name, next.avatar_url, next.profession, id);
      return next;
    },
    linkMethod(id: string, provider: LoginProvider) {
      addMethod(id, provider, new Date(now()).toISOString());
    },
    loginMethods: (id: string) => methods(id).map((row) => row.provider),
  };
}

export type AccountStore = ReturnType<typeof createAccountStore>;
