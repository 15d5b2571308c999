/*
 * Holds the user's choices for new chats and writes them back by itself. A choice changes the
 * snapshot at once, while the write waits 350 ms and starts over with each further choice. Writes
 * form a queue, and the sequence number tells a finished write whether its result still counts.
 * follow brings in what is stored, reload gives up unsaved choices, and close starts a waiting
 * write early.
 */
import { createFence } from '../../../../base/common/fence';
import {
  findCatalogModel,
  type ProviderAvailability,
  resolveModelSelection,
} from '../../services/cloud/credentials/model-selection';
import { failureText } from '../../services/cloud/errors/failure-text';
import type { UserPreferences } from '../../services/session/user-preferences';
import { createSnapshotStore } from '../../services/snapshot-store';
import { type RunLater, SAVED_MARK_MS } from '../run-later';

/** A further choice within this time goes along. */
const SAVE_DELAY_MS = 350;

/** What new chats begin with. */
export type ChatDefaults = Pick<
  UserPreferences,
  'default_model_selection' | 'default_coding_agent'
>;

export interface StoredDefaults extends ChatDefaults {
  /** The account's own set is not known: nothing may be written over it. */
  isUsingFallback: boolean;
  providers: ProviderAvailability;
}

interface PreferenceDraft extends ChatDefaults {
  /** The user has chosen what is not saved yet. */
  isDirty: boolean;
  /**
   * Covers the delay as well as the request, so it is true from the moment a save is planned.
   */
  isSaving: boolean;
  isSaved: boolean;
  isReloading: boolean;
  /**
   * Set by a failed save or reload, and cleared by the next choice.
   */
  error: string | null;
}

const defaultsOf = ({
  default_model_selection,
  default_coding_agent,
  providers,
}: StoredDefaults): ChatDefaults => ({
  default_model_selection: resolveModelSelection(default_model_selection, providers),
  default_coding_agent,
});

/** The defaults as the user changes them, which save themselves. */
export function createPreferenceDraft(
  first: StoredDefaults,
  save: (defaults: ChatDefaults) => Promise<ChatDefaults>,
  /** Outlasts the window's end, until they are forgotten. */
  keepUnsaved: (defaults: ChatDefaults) => () => void,
  runLater: RunLater,
) {
  const { getSnapshot, subscribe, publish } = createSnapshotStore<PreferenceDraft>({
    ...defaultsOf(first),
    isDirty: false,
    isSaving: false,
    isSaved: false,
    isReloading: false,
    error: null,
  });
  const change = (changes: Partial<PreferenceDraft>) =>
    publish((held) => ({ ...held, ...changes }));
  // The latest defaults passed to follow. They decide whether saving is possible, and reload
  // returns to them.
  let stored = first;
  /** Moves on with all that makes an earlier save pointless. */
  let sequence = 0;
  // Set only during the delay. Once the save has joined the queue, this is null and the save can
  // no longer be dropped, only outdated.
  let waiting: { start(): void; drop(): void } | null = null;
  let lastSave = Promise.resolve();
  let forgetUnsaved = () => {};
  let dropSavedMark = () => {};

  // A choice that fails this check isn't lost. It stays in the draft, and follow checks again when
  // the stored defaults or the providers change.
  const canSave = () => {
    const { isDirty, default_model_selection } = getSnapshot();
    return (
      isDirty &&
      !stored.isUsingFallback &&
      findCatalogModel(default_model_selection, stored.providers) !== undefined
    );
  };

  function outdateSaves(): void {
    sequence++;
    waiting?.drop();
    waiting = null;
    forgetUnsaved();
  }

  // Reports a failed save through the snapshot instead of rejecting, so the saves queued after it
  // still run.
  async function send(defaults: ChatDefaults, isWanted: () => boolean): Promise<void> {
    if (!isWanted()) return;
    try {
      const saved = await save(defaults);
      // Suppose the user picks A, and then B while A is being sent. The answer for A must not put
      // A back on the screen or remove the stored copy of B.
      if (!isWanted()) return;
      forgetUnsaved();
      dropSavedMark();
      change({ ...saved, isDirty: false, isSaving: false, isSaved: true });
      dropSavedMark = runLater(SAVED_MARK_MS, () => change({ isSaved: false }));
    } catch (failure) {
      if (!isWanted()) return;
      forgetUnsaved();
      change({ isSaving: false, error: failureText(failure, 'Failed to save preferences') });
    }
  }

  function planSave(): void {
    outdateSaves();
    if (!canSave()) {
      change({ isSaving: false });
      return;
    }
    change({ isSaving: true, isSaved: false, error: null });
    // Both values are sent, even if only one was changed. A model chosen at 0 ms and an agent
    // chosen at 200 ms thus go out together at 550 ms.
    const { default_model_selection, default_coding_agent } = getSnapshot();
    const defaults = { default_model_selection, default_coding_agent };
    forgetUnsaved = keepUnsaved(defaults);
    // Created after outdateSaves has raised the sequence, so this save counts until the next call
    // of outdateSaves.
    const isWanted = createFence(() => sequence);
    const start = () => {
      waiting = null;
      lastSave = lastSave.then(() => send(defaults, isWanted));
    };
    waiting = { start, drop: runLater(SAVE_DELAY_MS, start) };
  }

  return {
    getSnapshot,
    subscribe,

    choose(choice: Partial<ChatDefaults>): void {
      change({ ...choice, isDirty: true, isSaved: false, error: null });
      planSave();
    },

    retry: planSave,

    /** Shows what is stored now, unless the user has chosen something else. */
    follow(next: StoredDefaults): void {
      const couldSave = canSave();
      stored = next;
      const { isDirty, error } = getSnapshot();
      if (!isDirty) change({ ...defaultsOf(next), error: next.isUsingFallback ? error : null });
      else if (canSave() !== couldSave) planSave();
    },

    async reload(refresh: () => Promise<unknown>): Promise<void> {
      outdateSaves();
      // With isDirty off, follow can show the defaults that the refresh brings in.
      const settled = { isDirty: false, isSaving: false, isSaved: false, error: null };
      change({ ...defaultsOf(stored), ...settled, isReloading: true });
      try {
        await refresh();
      } catch (failure) {
        change({ error: failureText(failure, 'Failed to reload preferences') });
      }
      // Reached after a failure too, because the error has been caught above.
      change({ isReloading: false });
    },

    /** What waits is saved at once. */
    close(): void {
      waiting?.drop();
      waiting?.start();
    },
  };
}
