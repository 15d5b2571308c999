/*
 * Renders the control with a catalog of 500 models and operates it with pointer and keyboard, as a
 * user would. One test goes from the button through the effort view and the provider to the last
 * model; the other checks that an unavailable Auto entry explains itself and can't be chosen. Both
 * use one helper, which renders the control and returns the function that opens the picker.
 */
import { cleanup, render, screen, within } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import type { AutoRouteOption } from './auto-route-option';
import { ComposerModelControl } from './composer-model-control';

afterEach(cleanup);

/**
 * Not part of MODELS, so the selected model is none of the listed ones.
 */
const OPUS = { provider: 'anthropic', model_id: 'opus' };
const MODELS = Array.from({ length: 500 }, (_, place) => ({
  model_selection: { provider: 'anthropic', model_id: `m${place}` },
  model_id: `m${place}`,
  label: `Model ${place}`,
  provider: 'anthropic',
}));

function open(autoRoute?: AutoRouteOption) {
  const onChange = vi.fn();
  render(
    <ComposerModelControl
      selection={OPUS}
      availability={{
        anthropic: true,
        openai: false,
        google: false,
        default_model_selection: OPUS,
        model_catalog: MODELS,
      }}
      onChange={onChange}
      autoRoute={autoRoute}
    />,
  );
  return {
    onChange,
    // The control renders a wide and a narrow picker, so the title can occur more than once. The
    // first match is the wide one.
    openPicker: () => userEvent.click(screen.getAllByTitle('Select model')[0] as HTMLElement),
  };
}

it('lets the keyboard reach the last of 500 models, while only few of them are rendered', async () => {
  const { onChange, openPicker } = open();
  await openPicker();
  // Without Auto the picker starts with the effort view, so the list has to be opened from there.
  await userEvent.click(await screen.findByRole('button', { name: /^Change model/ }));
  await userEvent.hover(screen.getByRole('button', { name: 'Claude' }));
  const list = await screen.findByRole('list', { name: 'Claude models' });
  expect(within(list).getAllByRole('button').length).toBeLessThan(40);
  screen.getByRole('button', { name: 'Claude' }).focus();
  await userEvent.keyboard('{ArrowLeft}{End}{Enter}');
  expect(onChange).toHaveBeenCalledWith(MODELS.at(-1)?.model_selection);
});

it('shows why the model choice “Auto” is unavailable, and prevents its selection', async () => {
  const onSelect = vi.fn();
  const { openPicker } = open({
    active: true,
    label: 'Auto',
    classifier: 'jev',
    classifierOptions: [
      { id: 'jev', available: false, detail: 'No credits left.' },
      { id: 'other', available: true },
    ],
    onSelect,
  });
  expect(screen.getAllByTitle('Select model')[0]?.textContent).toBe('Auto');
  await openPicker();
  // Searches inside the dialog, because the button that opened it shows “Auto” as well.
  await userEvent.click(within(await screen.findByRole('dialog')).getByText('Auto'));
  // The reason comes from the entry “jev”, which is the classifier in use. That “other” is
  // available makes no difference.
  expect(screen.getByRole('tooltip').textContent).toBe('No credits left.');
  expect(onSelect).not.toHaveBeenCalled();
});
