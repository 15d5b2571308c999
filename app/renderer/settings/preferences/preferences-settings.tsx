/*
 * Shows the preferences section, where the defaults for new chats are chosen and saved
 * automatically. Stored preferences flow from useUserPreferences into a draft, the pickers show
 * the draft, and each choice goes back through the draft to savePreferences. The hook creates one
 * draft for as long as the component is mounted and starts a waiting save when it unmounts. While
 * only fallback defaults are known, the pickers are disabled and the user is asked to reload.
 */
import { Check, RefreshCw } from 'lucide-react';
import { useEffect, useMemo, useState, useSyncExternalStore } from 'react';
import { createFence } from '../../../../base/common/fence';
import { SERVICE_UNREACHABLE } from '../../../shared/user-messages';
import { storePreferencesLocally } from '../../account/preferences/unsaved-defaults';
import { useUserPreferences } from '../../account/preferences/user-preferences';
import { ModelPicker } from '../../composer/models/model-picker';
import { storeRoutingIntent } from '../../composer/models/routing-intent';
import { Button, ErrorBanner, Icon } from '../../kit';
import {
  excludeSimulatedAiModels,
  type ProviderAvailability,
} from '../../services/cloud/credentials/model-selection';
import { authSession } from '../../services/session/auth-session';
import { isServiceOnThisComputer } from '../../services/session/window-settings';
import { FieldRow } from '../field-row';
import { runLater } from '../run-later';
import { SectionHeader } from '../section-layout';
import type { SettingsSectionProps } from '../settings-section';
import { type ChatDefaults, createAutoSavedChatDefaults } from './chat-defaults-draft';
import { CodingAgentPicker } from './coding-agent-picker';
import './preferences-settings.css';

const RELOAD_FIRST = 'Reload saved preferences before making changes';

/** Manages the defaults that the user chooses for new chats. Their initial values are the stored preferences. */
function usePreferenceDraft(providers: ProviderAvailability) {
  const { preferences, isUsingFallback, savePreferences } = useUserPreferences();
  const { default_model_selection, default_coding_agent } = preferences;
  // The object stays the same until one of its values changes, so the effect below calls follow
  // only for real changes and not after every render.
  const stored = useMemo(
    () => ({ default_model_selection, default_coding_agent, isUsingFallback, providers }),
    [default_model_selection, default_coding_agent, isUsingFallback, providers],
  );
  // The initializer runs once per mounted component. A new draft on each render would lose unsaved
  // choices and waiting saves.
  const [draft] = useState(() => {
    // Remembers the user who is signed in when the draft is created. The check is made later, when
    // a save is sent, because the account can change during the delay or while an earlier save is
    // running.
    const isSameAccount = createFence(() => authSession.getState().user?.id);
    const save = async (defaults: ChatDefaults) => {
      // Doesn't save the changes if another user has signed in, because the changes would be saved for that user.
      if (!isSameAccount()) {
        throw new Error('Your changes were not saved, because another user has signed in.');
      }
      // The draft takes over the returned preferences, so it shows what the service has stored
      // rather than what was sent.
      const saved = await savePreferences(defaults);
      return saved.preferences;
    };
    return createAutoSavedChatDefaults(stored, save, storePreferencesLocally, runLater);
  });
  // Also runs after the first render, when it passes the draft the same defaults it was created
  // with.
  useEffect(() => draft.follow(stored), [draft, stored]);
  // Returns close as the cleanup function, without calling it here. When the component unmounts, a
  // choice made less than 350 ms ago is therefore still sent.
  useEffect(() => draft.close, [draft]);
  // Subscribing to the draft renders the section again whenever the draft publishes a change, such
  // as the end of a save.
  return { draft, ...useSyncExternalStore(draft.subscribe, draft.getSnapshot) };
}

/** Says whether the defaults for new chats have been saved. */
function SaveState({
  isSaving,
  isSaved,
  isUsingFallback,
}: {
  isSaving: boolean;
  isSaved: boolean;
  isUsingFallback: boolean;
}) {
  // The order matters: a running save comes before the mark of an earlier one, and the advice to
  // reload appears only when neither applies.
  if (isSaving) return 'Saving automatically…';
  if (isSaved) {
    return (
      <>
        <Icon icon={Check} size={14} />
        Saved automatically
      </>
    );
  }
  return isUsingFallback ? RELOAD_FIRST : 'Changes save automatically';
}

/** Lets the user choose the defaults for new chats. */
export function PreferencesSettings({
  active,
  availableProviders,
  openSection,
}: SettingsSectionProps) {
  // The result is part of the stored defaults. A new object on each render would make the draft
  // follow them again after every render.
  const providers = useMemo(
    () => excludeSimulatedAiModels(availableProviders),
    [availableProviders],
  );
  const {
    error: loadError,
    isSavedCopy,
    isUsingFallback,
    refreshPreferences,
  } = useUserPreferences();
  // The rest of the draft, including the chosen model and agent, ends up in defaults. The pickers
  // read from it, so they show a choice before it has been saved.
  const { draft, error, isSaving, isSaved, isReloading, ...defaults } =
    usePreferenceDraft(providers);
  // Loads the preferences again when the section opens. Changing the default model also saves the default agent, and
  // vice versa, so an outdated value could overwrite a change from another computer.
  useEffect(() => {
    // The refresh runs each time the section becomes active. A rejected promise is ignored here,
    // and the banner below relies on the error from useUserPreferences instead.
    if (active) refreshPreferences({ background: true }).catch(() => {});
  }, [active, refreshPreferences]);
  // Only one message is shown. A problem with the user's own changes comes first, then a loading
  // error, and last the notice that only a saved copy is in use.
  const failure = error ?? loadError ?? (isSavedCopy ? SERVICE_UNREACHABLE : null);
  return (
    <>
      <SectionHeader
        title="Preferences"
        description="Choose the defaults Vostrel should use for new chats."
      />
      <div className="preferences">
        {isUsingFallback && (
          <ErrorBanner
            tone="warning"
            title="Saved preferences could not be loaded. Vostrel is using session-only fallback defaults until preferences reload successfully."
          />
        )}
        {failure && <ErrorBanner title={failure} />}
        <div>
          <FieldRow label="Default Reasoning Model">
            {/* biome-ignore lint/a11y/useSemanticElements: a fieldset is only meant for forms */}
            <div role="group">
              <ModelPicker
                variant="field"
                value={defaults.default_model_selection}
                availableProviders={providers}
                disabled={isUsingFallback}
                disabledReason={RELOAD_FIRST}
                onChange={(selection) => {
                  // The draft saves the model after its delay, while the routing intent below is
                  // stored right away. The intent is stored per user, so it is skipped if nobody
                  // is signed in.
                  draft.choose({ default_model_selection: selection });
                  const { user } = authSession.getState();
                  // Turns off “Auto”, which would otherwise replace the chosen model in each new chat.
                  if (user) storeRoutingIntent(user.id, 'manual');
                }}
                onConnectProvider={() => openSection('api-keys')}
              />
            </div>
          </FieldRow>
          <FieldRow label="Default Coding Agent">
            <CodingAgentPicker
              value={defaults.default_coding_agent}
              disabled={isUsingFallback}
              isSaving={isSaving}
              onChange={(agent) => draft.choose({ default_coding_agent: agent })}
            />
          </FieldRow>
          {isServiceOnThisComputer && (
            <p>
              The default coding agent setting has no effect on this computer. All chats here use
              Vostrel’s own agent.
            </p>
          )}
        </div>
        <div className="preferences__state">
          <Button
            variant="outline"
            size="sm"
            disabled={isSaving || isReloading}
            disabledReason={
              isSaving ? 'Preferences are being saved' : 'Preferences are being loaded'
            }
            onClick={() => void draft.reload(refreshPreferences)}
          >
            <Icon icon={RefreshCw} size={14} className={isReloading ? 'is-spinning' : undefined} />
            Reload
          </Button>
          <p role="status">
            <SaveState {...{ isSaving, isSaved, isUsingFallback }} />
          </p>
          {error && (
            <Button
              variant="outline"
              size="sm"
              disabled={isSaving || isUsingFallback}
              disabledReason={isUsingFallback ? RELOAD_FIRST : undefined}
              onClick={draft.retry}
            >
              Retry save
            </Button>
          )}
        </div>
      </div>
    </>
  );
}
