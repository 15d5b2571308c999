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

export const profileChangesOf = ({ name, profession, picture }: ProfileFields) => ({
  display_name: name.trim() || null,
  profession: profession.trim() || null,
  avatar_url: picture || null,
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
