/*
 * Keeps an editable copy of the defaults for new chats and saves it after a short delay. Each
 * choice goes into a snapshot store and replaces the save that was waiting. Saves run one after
 * another, and a sequence number makes the results of outdated ones be ignored. Stored defaults
 * come in through follow, which replaces the shown values only while nothing is unsaved. The owner
 * must call close at the end, so that a waiting save starts without the rest of its delay.
 */
import { createFence } from '../../../../base/common/fence';
import {
  findCatalogModel,
  type ProviderAvailability,
  resolveModelSelection,
} from '../../services/cloud/credentials/model-selection';
import { getFailureMessage } from '../../services/cloud/errors/failure-text';
import type { UserPreferences } from '../../services/session/user-preferences';
import { createSnapshotStore } from '../../services/snapshot-store';
import { type RunLater, SAVED_MARK_MS } from '../run-later';

/** The delay before a choice is saved, so that several quick choices are saved together. */
const SAVE_DELAY_MS = 350;

/** The defaults for new chats. */
export type ChatDefaults = Pick<
  UserPreferences,
  'default_model_selection' | 'default_coding_agent'
>;

export interface StoredDefaults extends ChatDefaults {
  /**
   * Whether these defaults are only placeholders, because the account's preferences couldn't be loaded. Placeholders
   * must not be saved.
   */
  isUsingFallback: boolean;
  providers: ProviderAvailability;
}

interface ChatDefaultsDraft extends ChatDefaults {
  /** Whether there are choices that haven't been saved yet. */
  isDirty: boolean;
  /**
   * Also true during the delay before the request is sent.
   */
  isSaving: boolean;
  isSaved: boolean;
  isReloading: boolean;
  error: string | null;
}

/**
 * The stored model may not fit the available providers, so the selection is resolved against them
 * before it is shown.
 */
const getUsableDefaults = ({
  default_model_selection,
  default_coding_agent,
  providers,
}: StoredDefaults): ChatDefaults => ({
  default_model_selection: resolveModelSelection(default_model_selection, providers),
  default_coding_agent,
});

/** Manages the defaults for new chats, and saves changes automatically. */
export function createAutoSavedChatDefaults(
  storedDefaults: StoredDefaults,
  saveDefaults: (defaults: ChatDefaults) => Promise<ChatDefaults>,
  /**
   * Stores unsaved defaults in case the window closes before they are saved. Returns a function that removes them
   * again.
   */
  storeUnsavedDefaults: (defaults: ChatDefaults) => () => void,
  runLater: RunLater,
) {
  const { getSnapshot, subscribe, publish } = createSnapshotStore<ChatDefaultsDraft>({
    ...getUsableDefaults(storedDefaults),
    isDirty: false,
    isSaving: false,
    isSaved: false,
    isReloading: false,
    error: null,
  });
  const change = (changes: Partial<ChatDefaultsDraft>) =>
    publish((current) => ({ ...current, ...changes }));
  let stored = storedDefaults;
  // Increases whenever earlier saves become outdated. Each save remembers the number it started
  // with.
  let sequence = 0;
  let waiting: { start(): void; drop(): void } | null = null;
  // The end of the queue of saves. A new save is attached here, so two requests never overlap and
  // an older one can't overwrite a newer one.
  let lastSave = Promise.resolve();
  let forgetUnsaved = () => {};
  let cancelSavedMarkTimer = () => {};

  const canSave = () => {
    const { isDirty, default_model_selection } = getSnapshot();
    return (
      isDirty &&
      !stored.isUsingFallback &&
      findCatalogModel(default_model_selection, stored.providers) !== undefined
    );
  };

  // A request that has already been sent can't be recalled. It finishes, but send ignores its
  // result because the sequence has moved on.
  function discardSaves(): void {
    sequence++;
    waiting?.drop();
    waiting = null;
    forgetUnsaved();
  }

  async function send(defaults: ChatDefaults, isWanted: () => boolean): Promise<void> {
    // The save may have become outdated while it waited for the one before it.
    if (!isWanted()) return;
    try {
      const saved = await saveDefaults(defaults);
      // By now, forgetUnsaved may belong to a newer choice, so an outdated save must not call it
      // or change the draft.
      if (!isWanted()) return;
      forgetUnsaved();
      // Otherwise the timer of the previous save could remove the new mark too early.
      cancelSavedMarkTimer();
      change({ ...saved, isDirty: false, isSaving: false, isSaved: true });
      cancelSavedMarkTimer = runLater(SAVED_MARK_MS, () => change({ isSaved: false }));
    } catch (failure) {
      if (!isWanted()) return;
      forgetUnsaved();
      // isDirty stays true, so the choice remains in the draft and can be sent again with retry.
      change({ isSaving: false, error: getFailureMessage(failure, 'Failed to save preferences') });
    }
  }

  function scheduleSave(): void {
    discardSaves();
    if (!canSave()) {
      // A save that was just discarded may have left isSaving on. The choice itself stays unsaved
      // in the draft.
      change({ isSaving: false });
      return;
    }
    change({ isSaving: true, isSaved: false, error: null });
    const { default_model_selection, default_coding_agent } = getSnapshot();
    const defaults = { default_model_selection, default_coding_agent };
    forgetUnsaved = storeUnsavedDefaults(defaults);
    const isWanted = createFence(() => sequence);
    // Clearing waiting first ensures that a later close can't start the same save twice.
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
      scheduleSave();
    },

    retry: scheduleSave,

    /** Shows the new defaults, unless the user has unsaved changes. */
    follow(newDefaults: StoredDefaults): void {
      // Must be read before stored is replaced, because canSave depends on it. If the provider of
      // the chosen model becomes available, for example, the result goes from false to true and
      // the save is scheduled.
      const couldSave = canSave();
      stored = newDefaults;
      const { isDirty, error } = getSnapshot();
      if (!isDirty)
        change({
          ...getUsableDefaults(newDefaults),
          error: newDefaults.isUsingFallback ? error : null,
        });
      else if (canSave() !== couldSave) scheduleSave();
    },

    async reload(refresh: () => Promise<unknown>): Promise<void> {
      // Without this, a waiting save could still write the choices that the reload is meant to
      // undo.
      discardSaves();
      const settled = { isDirty: false, isSaving: false, isSaved: false, error: null };
      change({ ...getUsableDefaults(stored), ...settled, isReloading: true });
      try {
        await refresh();
      } catch (failure) {
        change({ error: getFailureMessage(failure, 'Failed to reload preferences') });
      }
      change({ isReloading: false });
    },

    close(): void {
      // The timer is cancelled before the save starts, or it would start the save again later.
      waiting?.drop();
      waiting?.start();
    },
  };
}
