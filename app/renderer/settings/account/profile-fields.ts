import type { AuthUser } from '../../../shared/channels/auth';

/** What a user can change about their account, as its fields show it. */
export interface ProfileFields {
  name: string;
  profession: string;
  picture: string;
}

export const accountProfessions = [
  'Software engineer',
  'Product manager',
  'Designer',
  'Founder',
  'Data scientist',
  'Student',
  'Other',
] as const;

export function profileFieldsOf(user: AuthUser): ProfileFields {
  return {
    name: user.display_name?.trim() || user.primary_email?.split('@')[0] || 'Account',
    profession: user.profession ?? '',
    picture: user.avatar_url ?? '',
  };
}

/** Only what the user has changed: another computer may have changed the rest. */
export const profileChangesOf = (fields: ProfileFields, record: ProfileFields) => ({
  ...(fields.name !== record.name && { display_name: fields.name.trim() || null }),
  ...(fields.profession !== record.profession && { profession: fields.profession.trim() || null }),
  ...(fields.picture !== record.picture && { avatar_url: fields.picture || null }),
});

export const isSameProfile = (one: ProfileFields, other: ProfileFields): boolean =>
  one.name === other.name && one.profession === other.profession && one.picture === other.picture;

/**
 * The fields once the account has a new record. A field follows it while it holds something known:
 * the former record's value, or what a save has sent. What the user has written since stays.
 */
export function fieldsAfterChange(
  fields: ProfileFields,
  known: ProfileFields[],
  record: ProfileFields,
): ProfileFields {
  const follow = (field: keyof ProfileFields) =>
    known.some((profile) => profile[field] === fields[field]) ? record[field] : fields[field];
  return { name: follow('name'), profession: follow('profession'), picture: follow('picture') };
}
