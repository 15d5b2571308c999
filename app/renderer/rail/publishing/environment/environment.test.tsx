/*
 * Drives the environment tab and the required-values form through user events, with the cloud
 * service replaced by a handler that gets each request's method, path and body. The handlers
 * answer a PUT as a save and other requests as a read of the variables. A test changes a local
 * variable between steps to alter the next answer, then checks the visible texts and the sent
 * bodies. The last cases call the name check directly, without rendering.
 */
import { cleanup, render, screen } from '@testing-library/react';
import userEvent from '@testing-library/user-event';
import { afterEach, expect, it, vi } from 'vitest';
import { createServiceResponse, stubCloudService } from '../../../services/cloud/service-fixture';
import { PublishEnvironmentTab } from './publish-environment-tab';
import { RequiredEnvironmentInputForm } from './required-environment-input-form';
import { getVariableNameError } from './variable-name';

// Unmounts the rendered trees and puts back globals stubbed through `vi`, so that neither the DOM
// nor a handler leaks into the next test.
afterEach(() => {
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * The source decides whether the replace dialog offers a field: it keeps variables with the source
 * 'user', which is the default here.
 */
const variable = (name: string, configured: boolean, source = 'user') => ({
  name,
  configured,
  source,
  required: true,
});
/**
 * A save that returns a deployment counts as queued, while `deployment: null` means the values are
 * kept for later.
 */
const run = {
  id: 'r1',
  project_id: 'p1',
  status: 'queued',
  created_at: '2026-05-01T10:00:00Z',
  updated_at: '2026-05-01T10:00:00Z',
};

it('the form for environment values keeps them if saving fails, and is cleared once they are saved', async () => {
  const user = userEvent.setup();
  // The handler reads this for each PUT, so setting it to false lets the second attempt succeed
  // without a new stub.
  let isRefused = true;
  const sent: unknown[] = [];
  stubCloudService(({ method, body }) => {
    if (method !== 'PUT') {
      const variables = [
        variable('A', true),
        variable('B', false),
        variable('C', true, 'generated'),
      ];
      return { project_id: 'p1', verified_version: 3, modules: [{ service: 'app', variables }] };
    }
    // Recorded before the outcome is chosen, so the refused attempt counts as well.
    sent.push(body);
    return isRefused
      ? createServiceResponse({ detail: 'The disk is full.' }, 507)
      : { deployment: run };
  });
  const onUpdateQueued = vi.fn();
  render(
    <PublishEnvironmentTab
      canChange
      isOnline
      projectId="p1"
      revision=""
      isShown
      onUpdateQueued={onUpdateQueued}
    />,
  );
  await user.click(await screen.findByRole('button', { name: 'Replace B' }));
  // C has the source 'generated', so the dialog must not let the user overwrite it.
  expect(screen.queryByLabelText('New value for C')).toBeNull();
  // Looks the field up on each call, because the field is gone while the dialog is closed and a
  // stored element would be stale.
  const field = () => screen.getByLabelText<HTMLInputElement>('New value for B');
  // The clicked name reaches the form as `initialName`, which gives focus to B although A comes
  // first.
  expect(document.activeElement).toBe(field());
  const save = () => user.click(screen.getByRole('button', { name: 'Save and publish' }));
  await user.type(field(), 'key');
  await save();
  await screen.findByText('The disk is full.');
  // A failed save returns false, so the dialog stays open and the typed value survives for a
  // retry.
  expect(field().value).toBe('key');
  isRefused = false;
  await save();
  await screen.findByText(/^Environment update queued\. Version 3 remains/);
  // Both attempts send the same body. A was left blank, so it is missing from `values`, and
  // `base_version` is the verified version 3 that was loaded.
  expect(sent).toEqual(Array(2).fill({ project_id: 'p1', base_version: 3, values: { B: 'key' } }));
  // The callback runs after the refused save too, since the service may have started a deployment
  // despite the error.
  expect(onUpdateQueued).toHaveBeenCalledTimes(2);

  await user.click(screen.getByRole('button', { name: 'Replace B' }));
  expect(field().value).toBe('');
});

it('the dialog for new environment values warns if it is unknown whether the next version will lack saved files', async () => {
  stubCloudService(({ path }) => {
    // Only the check for saved files fails. The variables still load, so the dialog can open and
    // show the warning.
    if (path.includes('saved-files')) return createServiceResponse({}, 500);
    const modules = [{ service: 'app', variables: [variable('A', true)] }];
    return { project_id: 'p1', verified_version: 3, modules };
  });
  const props = { projectId: 'p1', revision: '', onUpdateQueued() {} };
  render(<PublishEnvironmentTab canChange isShown isOnline {...props} />);
  await userEvent.click(await screen.findByRole('button', { name: 'Replace A' }));
  await screen.findByText(/Vostrel could not check whether the published app created files/);
});

it('new environment values of an offline app are stored for its next publish', async () => {
  const user = userEvent.setup();
  // The PUT raises this to 4, so a later read can be told apart from the first one.
  let verified_version = 3;
  stubCloudService(({ method }) => {
    if (method === 'PUT') {
      verified_version = 4;
      // Without a deployment, the hook marks the values as kept and loads the environment again.
      return { configured_names: ['A'], deployment: null };
    }
    const modules = [{ service: 'app', variables: [variable('A', true)] }];
    return { project_id: 'p1', verified_version, modules };
  });
  const props = { projectId: 'p1', revision: '', onUpdateQueued() {} };
  render(<PublishEnvironmentTab canChange isShown isOnline={false} {...props} />);
  await user.click(await screen.findByRole('button', { name: 'Replace A' }));
  await user.type(screen.getByLabelText('New value for A'), 'key');
  await user.click(screen.getByRole('button', { name: 'Save' }));
  await screen.findByText(/^Saved for the next publish/);
  // Version 4 can appear only if the tab has read the environment again after saving.
  await screen.findByText(/^Version 4/);
});

it('environment values aren’t saved if the app’s current values are unknown', async () => {
  const user = userEvent.setup();
  const sent = vi.fn();
  stubCloudService(({ method }) => {
    if (method === 'PUT') sent();
    // Leaves out `verified_version`, so there is no base version to send with a change.
    return { project_id: 'p1', modules: [{ service: 'app', variables: [variable('A', true)] }] };
  });
  render(
    <PublishEnvironmentTab
      canChange
      isOnline
      projectId="p1"
      revision=""
      isShown
      onUpdateQueued={() => {}}
    />,
  );
  await user.click(await screen.findByRole('button', { name: 'Replace A' }));
  await user.type(screen.getByLabelText('New value for A'), 'key');
  await user.click(screen.getByRole('button', { name: 'Save and publish' }));
  await screen.findByText(/^The environment variables were not saved/);
  // The save has to stop before the request, not merely report an error after it.
  expect(sent).not.toHaveBeenCalled();
});

it('publishing continues only after the user has entered a value without line breaks for each required environment variable', async () => {
  const user = userEvent.setup();
  const submit = vi.fn(async () => {});
  const scrolled = vi.fn();
  // The form calls this when it mounts, and DOM emulations such as jsdom don't implement it.
  Element.prototype.scrollIntoView = scrolled;
  render(<RequiredEnvironmentInputForm names={['A', 'B']} onChange={() => {}} submit={submit} />);
  expect(scrolled).toHaveBeenCalledOnce();
  const button = screen.getByRole<HTMLButtonElement>('button', { name: 'Continue publishing' });
  await user.type(screen.getByLabelText('Value for A'), '1');
  // B has no value yet, and one missing name is enough to block submitting.
  expect(button.disabled).toBe(true);
  // Pastes a key that has several lines, which the password field would join without a warning.
  await user.click(screen.getByLabelText('Value for B'));
  await user.paste('-----BEGIN\nKEY-----');
  expect(screen.getByRole('alert').textContent).toContain('base64');
  // A trailing line break is accepted, because the check trims the text first. The value arrives
  // as '2'.
  await user.paste('2\n');
  await user.click(button);
  expect(submit).toHaveBeenCalledWith({ A: '1', B: '2' });
});

it.each([
  ['_1', null],
  ['1A', 'Use letters'],
  ['A-B', 'Use letters'],
  ['A'.repeat(257), 'Use letters'],
  ['KNOWN', 'That variable is already declared.'],
])('checks the variable name %s, with the result %s', (name, error) => {
  // For a null error, `&&` passes null on, so the result must be null. Otherwise the message must
  // contain the given part. The name of 257 letters is one over the limit.
  expect(getVariableNameError(name, ['KNOWN'])).toEqual(error && expect.stringContaining(error));
});
