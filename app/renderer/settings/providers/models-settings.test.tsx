/*
 * Renders the models section inside a preferences context whose values each test can replace.
 * `show` builds that context and returns the switches, and `states` reduces them to words, so that
 * locked and checked switches can be compared in one list.
 */
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { defaultUserPreferences } from '../../account/preferences/preferences-store';
import { UserPreferencesContext } from '../../account/preferences/user-preferences';
import type {
  CatalogModel,
  ProviderAvailability,
} from '../../services/cloud/credentials/model-selection';
import type { UserPreferencesState } from '../../services/session/user-preferences';
import { ModelsSettings } from './models-settings';

afterEach(cleanup);

const model = (model_id: string, facts: Partial<CatalogModel> = {}): CatalogModel => ({
  model_selection: { provider: 'openai', model_id },
  model_id,
  label: model_id,
  provider: 'openai',
  ...facts,
});

/**
 * The third model can't be selected by the user and must not get a switch, so the tests expect two
 * switches.
 */
const availableProviders = {
  model_catalog: [model('gpt'), model('mini'), model('hidden', { user_selectable: false })],
} as ProviderAvailability;

const onCredentialStateChanged = vi.fn();

function show(
  enabled_model_ids: string[] | undefined,
  changes: Partial<UserPreferencesState>,
  haveProvidersFailed = false,
) {
  // The rendered preferences have `x: true`, while a refresh returns `x: false`. This difference
  // shows whether a save is based on the refreshed preferences or on the rendered ones.
  const preferences = {
    ...defaultUserPreferences,
    enabled_model_ids,
    model_overrides: { x: true },
  };
  const refreshPreferences = async () => ({
    preferences: { ...preferences, model_overrides: { x: false } },
    is_persisted: true,
  });
  const known = { hasResolved: true, isUsingFallback: false, error: null };
  // The changes come last, so a test can replace any of the defaults, including
  // `refreshPreferences`.
  const state = { preferences, refreshPreferences, ...known, ...changes };
  render(
    <UserPreferencesContext value={state as UserPreferencesState}>
      <ModelsSettings
        availableProviders={availableProviders}
        haveProvidersFailed={haveProvidersFailed}
        onCredentialStateChanged={onCredentialStateChanged}
      />
    </UserPreferencesContext>,
  );
  return screen.getAllByRole<HTMLButtonElement>('switch');
}

/**
 * A disabled switch counts as locked whether or not it is checked. During a save, the switches
 * only have `aria-disabled`, so they still report their checked state.
 */
const states = (switches: HTMLButtonElement[]) =>
  switches.map(({ dataset, disabled }) => (disabled ? 'locked' : dataset.state));

it('shows the saved choice of models again if a new choice can’t be saved', async () => {
  // Keeps the promise's `reject` function, so that the test can look at the switches while the
  // save is running and make it fail afterwards.
  let refuse = (_error: Error) => {};
  const savePreferences = vi.fn(
    () =>
      new Promise<never>((_resolve, reject) => {
        refuse = reject;
      }),
  );
  const switches = show(['gpt', 'mini'], { savePreferences });
  await userEvent.click(screen.getByRole('switch', { name: 'mini' }));
  // The pending choice already counts "mini" as disabled. That leaves "gpt" as the only enabled
  // model, which locks it.
  expect(states(switches)).toEqual(['locked', 'unchecked']);
  // The request must also contain model “x”, which was disabled on another computer in the meantime.
  expect(savePreferences).toHaveBeenCalledWith({ model_overrides: { x: false, mini: false } });
  refuse(new Error('No.'));
  await screen.findByText('Could not save models. Try again.');
  expect(states(switches)).toEqual(['checked', 'checked']);
});

it('a change to the list of enabled models is not saved if the user’s latest preferences can’t be loaded', async () => {
  const savePreferences = vi.fn();
  // This refresh resolves instead of failing, so `isSavedCopy` is the only sign that the
  // preferences may be out of date.
  const refreshPreferences = async () => ({
    preferences: defaultUserPreferences,
    is_persisted: true,
    isSavedCopy: true,
  });
  show(['gpt', 'mini'], { savePreferences, refreshPreferences });
  await userEvent.click(screen.getByRole('switch', { name: 'mini' }));
  await screen.findByText('Could not save models. Try again.');
  expect(savePreferences).not.toHaveBeenCalled();
});

it.each([
  ['the service doesn’t support choosing models', undefined, {}, 'Model choices need an updated'],
  [
    'the preferences could not be loaded',
    ['gpt'],
    { isUsingFallback: true, error: 'Away' },
    'Could not load',
  ],
])('the switches for all models are disabled if %s', (_case, enabled, changes, words) => {
  // In the second case, "gpt" would be locked anyway as the only enabled model. The lock on "mini"
  // shows that the whole list is disabled.
  expect(states(show(enabled, changes))).toEqual(['locked', 'locked']);
  expect(screen.getByText(words, { exact: false })).toBeTruthy();
});

it('“Retry” loads the models again if they could not be loaded', async () => {
  // Only the providers have failed here. The preferences have no error, yet the banner must still
  // offer the button.
  show(['gpt'], {}, true);
  await userEvent.click(screen.getByRole('button', { name: 'Retry' }));
  expect(onCredentialStateChanged).toHaveBeenCalledOnce();
});
