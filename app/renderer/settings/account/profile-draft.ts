/*
 * Keeps an editable copy of the profile next to the stored one and sends only the differences when
 * saving. Edits and errors pass through `change`, which clears earlier messages, while `follow`
 * merges in profiles arriving from the account without touching text being edited. `save` hands
 * its response to `follow` too, so both sources are merged by the same rule.
 */
import { createFence } from '../../../../base/common/fence';
import type { AuthUser } from '../../../shared/channels/auth';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import { authApi } from '../../services/session/auth-api';
import { createSnapshotStore } from '../../services/snapshot-store';
import { runLater, SAVED_MARK_MS } from '../run-later';
import {
  getProfileChanges,
  getProfileFields,
  type ProfileFields,
  updateUneditedProfileFields,
} from './profile-fields';

/**
 * In bytes of the file. The data URL made from it is about a third longer.
 */
const LARGEST_PICTURE = 350_000;

interface ProfileDraft {
  /** The profile as stored in the account. */
  record: ProfileFields;
  fields: ProfileFields;
  isSaving: boolean;
  isSaved: boolean;
  error: string | null;
  /**
   * Tells a failed save apart from a picture that couldn't be used, since both set `error`.
   */
  isSaveRefused: boolean;
}

const readDataUrl = (file: File) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });

/** Manages the user's changes to their profile until they are saved. */
export function createProfileDraft(user: AuthUser) {
  const record = getProfileFields(user);
  const { getSnapshot, subscribe, publish } = createSnapshotStore<ProfileDraft>({
    record,
    fields: record,
    isSaving: false,
    isSaved: false,
    error: null,
    isSaveRefused: false,
  });
  // The fields sent by the running save, otherwise null. They let `follow` recognize text that
  // hasn't been touched since it was sent.
  let sentProfile: ProfileFields | null = null;
  let pictures = 0;
  let cancelSavedMarkTimer = () => {};

  // The given changes come last, so a caller that passes an error keeps it, while any other change
  // removes the old message and the “Saved” mark.
  const change = (changes: Partial<ProfileDraft>) =>
    publish((current) => ({
      ...current,
      error: null,
      isSaveRefused: false,
      isSaved: false,
      ...changes,
    }));

  const edit = (fields: Partial<ProfileFields>) =>
    change({ fields: { ...getSnapshot().fields, ...fields } });

  // Publishes directly instead of using `change`, because a profile may arrive at any time and
  // must not clear an error. A field is replaced if it equals the old record or the text being
  // saved.
  function follow(account: AuthUser): void {
    const newProfile = getProfileFields(account);
    publish((current) => ({
      ...current,
      record: newProfile,
      fields: updateUneditedProfileFields(
        current.fields,
        sentProfile ? [current.record, sentProfile] : [current.record],
        newProfile,
      ),
    }));
  }

  return {
    getSnapshot,
    subscribe,
    edit,
    follow,

    async choosePicture(file: File): Promise<void> {
      // Counted before the size check, so that an earlier picture that is still being read can't
      // replace the message about a later one that is too large.
      pictures++;
      if (file.size > LARGEST_PICTURE) {
        change({ error: 'Choose an image under 350 KB.' });
        return;
      }
      const isNewest = createFence(() => pictures);
      try {
        const picture = await readDataUrl(file);
        if (isNewest()) edit({ picture });
      } catch {
        if (isNewest()) change({ error: 'Could not read that image.' });
      }
    },

    async save(): Promise<void> {
      const { fields, record } = getSnapshot();
      sentProfile = fields;
      // The timer of an earlier save would otherwise cut short the mark of this one.
      cancelSavedMarkTimer();
      change({ isSaving: true });
      try {
        const { user: saved } = await authApi.updateMe(getProfileChanges(fields, record));
        // Must run while `sentProfile` is set. Otherwise, a name sent as “ Ada ” and stored as
        // “Ada” would look like a new edit and keep its spaces.
        follow(saved);
        publish((current) => ({ ...current, isSaving: false, isSaved: true }));
        cancelSavedMarkTimer = runLater(SAVED_MARK_MS, () =>
          publish((current) => ({ ...current, isSaved: false })),
        );
      } catch (failure) {
        const error = getFailureMessage(failure, 'Failed to save account settings');
        change({ isSaving: false, error, isSaveRefused: true });
      }
      sentProfile = null;
    },
  };
}
