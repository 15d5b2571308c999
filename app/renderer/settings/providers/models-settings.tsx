/*
 * Combines the model catalog with the user's preferences into a list of switches, and saves each
 * change. A toggle shows its choice at once through `pending`, loads the latest preferences,
 * merges the choice into them and saves the result. Clearing `pending` at the end makes the
 * switches follow the preferences again, so a failed choice reverts by itself.
 */
import { useEffect, useState } from 'react';
import { useUserPreferences } from '../../account/preferences/user-preferences';
import { isModelEnabled } from '../../services/cloud/credentials/model-selection';
import type { SettingsSectionProps } from '../settings-section';
import { groupModelsByProvider } from './model-visibility';
import { ModelVisibilityList } from './model-visibility-list';

/** Lets the user choose which models are offered. */
export function ModelsSettings({
  availableProviders: { model_catalog },
  haveProvidersFailed,
  onCredentialStateChanged,
}: Pick<
  SettingsSectionProps,
  'availableProviders' | 'haveProvidersFailed' | 'onCredentialStateChanged'
>) {
  const { preferences, savePreferences, refreshPreferences, hasResolved, error, isUsingFallback } =
    useUserPreferences();
  const { enabled_model_ids } = preferences;
  const [pending, setPending] = useState<Record<string, boolean> | null>(null);
  const [hasFailed, setHasFailed] = useState(false);
  const isKnown = hasResolved && !isUsingFallback;
  // A missing list only means that the service lacks support once the preferences are known. Until
  // then, support is assumed, and the switches are locked by `isKnown` instead.
  const isSupported = !isKnown || enabled_model_ids !== undefined;

  useEffect(() => {
    refreshPreferences({ background: true }).catch(() => {});
  }, [refreshPreferences]);

  const toggle = async (modelId: string, isEnabled: boolean) => {
    const choice = { [modelId]: isEnabled };
    setPending(choice);
    setHasFailed(false);
    try {
      // Saving replaces the settings of all models. Loads them first, so that changes from another computer aren't
      // lost.
      const { preferences: saved, isSavedCopy } = await refreshPreferences({ background: true });
      if (isSavedCopy) throw new Error('Your current model settings could not be loaded.');
      // The new choice comes last so that it wins over the saved value: `{ x: false }` and `{
      // mini: false }` are saved together.
      await savePreferences({ model_overrides: { ...saved.model_overrides, ...choice } });
    } catch {
      setHasFailed(true);
    }
    setPending(null);
  };

  // The pending value is applied with `??`, because a pending `false` must override a model that
  // is still enabled in the preferences.
  const groups = groupModelsByProvider(
    model_catalog.filter(({ user_selectable }) => user_selectable !== false),
    (model) => pending?.[model.model_id] ?? isModelEnabled(model, { enabled_model_ids }),
  );
  // A failed save hides this message and its "Retry" button, which only loads data and would not
  // repeat the save.
  const loadError = error || haveProvidersFailed ? 'Could not load models. Try again.' : null;
  const retryLoading = () => {
    refreshPreferences().catch(() => {});
    void onCredentialStateChanged();
  };
  return (
    <ModelVisibilityList
      groups={groups}
      isSupported={isSupported}
      isLocked={!isSupported || !isKnown}
      isSaving={pending !== null}
      error={hasFailed ? 'Could not save models. Try again.' : loadError}
      retry={loadError && !hasFailed ? { label: 'Retry', onClick: retryLoading } : undefined}
      onToggle={(modelId, isEnabled) => void toggle(modelId, isEnabled)}
    />
  );
}
