import type { AuthUser } from '../../../shared/channels/auth';

/** The editable fields of a user's profile, as they are shown. */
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

export function getProfileFields(user: AuthUser): ProfileFields {
  return {
    name: user.display_name?.trim() || user.primary_email?.split('@')[0] || 'Account',
    profession: user.profession ?? '',
    picture: user.avatar_url ?? '',
  };
}

/** Returns only the fields that the user has changed, because another computer may have changed the rest. */
export const getProfileChanges = (fields: ProfileFields, savedFields: ProfileFields) => ({
  ...(fields.name !== savedFields.name && { display_name: fields.name.trim() || null }),
  ...(fields.profession !== savedFields.profession && {
    profession: fields.profession.trim() || null,
  }),
  ...(fields.picture !== savedFields.picture && { avatar_url: fields.picture || null }),
});

export const isSameProfile = (a: ProfileFields, b: ProfileFields): boolean =>
  a.name === b.name && a.profession === b.profession && a.picture === b.picture;

/**
 * Returns the fields to show after the account's profile has changed. Fields that the user has edited keep their text.
 */
export function updateUneditedProfileFields(
  shownFields: ProfileFields,
  previousProfiles: ProfileFields[],
  newProfile: ProfileFields,
): ProfileFields {
  const updateField = (field: keyof ProfileFields) =>
    previousProfiles.some((profile) => profile[field] === shownFields[field])
      ? newProfile[field]
      : shownFields[field];
  return {
    name: updateField('name'),
    profession: updateField('profession'),
    picture: updateField('picture'),
  };
}
