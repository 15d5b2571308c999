/*
 * Lets the signed-in user edit a profile and, below it, manage login methods. Edits go into a
 * draft object outside of React state, and its snapshot flows back into the form as `fields`, next
 * to the `record` they are compared with. That comparison decides whether there is anything to
 * save. The email comes straight from the user and can't be edited here.
 */
import { Check, Pencil } from 'lucide-react';
import { type ChangeEvent, useEffect, useRef, useState, useSyncExternalStore } from 'react';
import type { AuthUser } from '../../../shared/channels/auth';
import { useAccountAvatar } from '../../identity/account-avatar';
import { PersonAvatar } from '../../identity/person-avatar';
import { Button, ErrorBanner, Icon, Input } from '../../kit';
import { useAuth } from '../../services/session/auth-provider';
import { FieldRow } from '../field-row';
import { SectionHeader } from '../section-layout';
import { SelectField } from '../select-field';
import type { SettingsSectionProps } from '../settings-section';
import './account-settings-section.css';
import { LoginMethodsSection } from './login-methods-section';
import { createProfileDraft } from './profile-draft';
import { accountProfessions, isSameProfile } from './profile-fields';

/**
 * A profession's label is also its value, so rewording an entry changes what the draft receives.
 * The first option stands for no choice.
 */
const professionOptions = [
  { value: '', label: 'Select type of work' },
  ...accountProfessions.map((profession) => ({ value: profession, label: profession })),
];

/**
 * Keeps one draft for the life of the component. A new `user` object is handed to that draft
 * through `follow` instead of creating another one. The snapshot is spread into the result, so
 * callers get its fields beside `draft` itself.
 */
function useProfileDraft(user: AuthUser) {
  const [draft] = useState(() => createProfileDraft(user));
  useEffect(() => draft.follow(user), [draft, user]);
  return { draft, ...useSyncExternalStore(draft.subscribe, draft.getSnapshot) };
}

/** Shows the new profile picture, and lets the user choose another one. */
function PictureButton({
  name,
  email,
  picture,
  onChoose,
}: {
  name: string;
  email: string;
  picture: string;
  onChoose(file: File): void;
}) {
  // The file field is hidden, so the visible button opens it by clicking it through this ref.
  const chooser = useRef<HTMLInputElement>(null);
  const choose = ({ currentTarget }: ChangeEvent<HTMLInputElement>) => {
    // Has to be read before the field is cleared, because clearing also empties its file list.
    // Without a selected file, `onChoose` isn't called.
    const file = currentTarget.files?.[0];
    // Clears the field, because choosing the same file again would otherwise cause no event.
    currentTarget.value = '';
    if (file) onChoose(file);
  };
  return (
    <>
      <button
        type="button"
        className="account-picture"
        aria-label="Upload profile picture"
        title="Upload profile picture"
        onClick={() => chooser.current?.click()}
      >
        <PersonAvatar name={name} seed={email} src={useAccountAvatar(picture)} />
        <span className="account-picture__edit">
          <Icon icon={Pencil} size={12} />
        </span>
      </button>
      <input ref={chooser} type="file" accept="image/*" hidden onChange={choose} />
    </>
  );
}

/**
 * Shows the save button while there are changes, during a save and after a successful one. It can
 * be pressed only if `fields` differ from `record` and no save is running.
 */
function Profile({ user }: { user: AuthUser }) {
  const { draft, record, fields, error, ...state } = useProfileDraft(user);
  const { isSaving, isSaved, isSaveRefused } = state;
  const saveLabel = isSaving ? 'Saving...' : 'Save changes';
  const isChanged = !isSameProfile(fields, record);
  const email = user.primary_email ?? '';
  // Takes the first character of the name in `record`, so typing in the name field doesn't alter
  // the avatar's letter. 'Zoe' gives 'Z', and an empty name gives 'A'.
  const [initial = 'A'] = record.name;
  // Shared by the form and the Retry button. The promise is dropped, so this component shows a
  // failure only through `error` in the snapshot.
  const save = () => void draft.save();
  return (
    <form
      className="account-profile"
      onSubmit={(event) => {
        // Keeps the browser from submitting the form itself, which would reload the page. The
        // check below repeats the button's condition, so that a submit event alone can't start a
        // second save.
        event.preventDefault();
        if (isChanged && !isSaving) save();
      }}
    >
      <PictureButton
        name={initial}
        email={email}
        picture={fields.picture}
        onChoose={(file) => void draft.choosePicture(file)}
      />
      {error && (
        <ErrorBanner
          title={error}
          action={isSaveRefused ? { label: 'Retry', onClick: save } : undefined}
        />
      )}
      <div>
        <FieldRow label="Preferred name">
          <Input
            placeholder="Preferred name"
            autoComplete="name"
            value={fields.name}
            onChange={({ target }) => draft.edit({ name: target.value })}
          />
        </FieldRow>
        <FieldRow label="Email">
          <Input type="email" placeholder="No email available" value={email} readOnly />
        </FieldRow>
        <FieldRow label="Profession">
          <SelectField
            menuLabel="Profession"
            value={fields.profession}
            options={professionOptions}
            onChange={(profession) => draft.edit({ profession })}
          />
        </FieldRow>
      </div>
      <div className="account-profile__save">
        {(isChanged || isSaving || isSaved) && (
          <Button
            type="submit"
            disabled={isSaving || !isChanged}
            disabledReason={isSaving ? 'Your profile is being saved' : 'Your profile is saved'}
          >
            {isSaved && <Icon icon={Check} />}
            {isSaved ? 'Saved' : saveLabel}
          </Button>
        )}
      </div>
    </form>
  );
}

export function AccountSettingsSection({ active }: SettingsSectionProps) {
  // Without a user, only the header is shown, so the parts below can rely on having one.
  const { user } = useAuth();
  return (
    <>
      <SectionHeader title="Account" description="Manage your profile details." />
      {user && (
        <>
          <Profile user={user} />
          <LoginMethodsSection active={active} email={user.primary_email ?? ''} />
        </>
      )}
    </>
  );
}
