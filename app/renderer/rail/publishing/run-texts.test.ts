/*
 * Checks the status texts, the button that ends a deployment, the address of the app and the
 * reasons for refusing an action. The cases pass raw fields through `parseDeploymentRun`, so the
 * parser and the text functions are tested together.
 */
import { expect, it } from 'vitest';
import { parseDeploymentRun } from '../../services/cloud/deployments/read-deployments';
import {
  deploymentStatusText,
  getActionToEndDeployment,
  getDeployedAppUrl,
  getPublishDisabledReason,
  getUnpublishDisabledReason,
} from './run-texts';

/**
 * `fields` is spread last, so a case can replace the defaults as well as add to them.
 */
const runOf = (fields: object) => {
  const times = { created_at: '2026-05-01', updated_at: '2026-05-01' };
  return parseDeploymentRun({ id: 'r', project_id: 'p', ...times, ...fields });
};
const idle = { isBusy: false, isPublishUnderWay: false };
/**
 * Both `status` and `deployed` matter: a `live` run without `deployed` has the status text
 * “Unpublished”.
 */
const published = { status: 'live', deployed: true, live_url: 'http://shop.localhost:1' };
const LOCKED = 'This version is protected and cannot be unpublished.';

// A requested cancellation changes the status text while building, but `reconciling` keeps its own
// label. The refusal is the same for both. The failed run is locked and still has no refusal,
// because an available cleanup is checked before the lock.
it.each([
  [{ status: 'building' }, idle, 'Building', 'Cancel publish', undefined],
  [
    { status: 'building', cancel_requested: true },
    idle,
    'Cancelling…',
    'Cancel publish',
    'Cancellation has already been requested.',
  ],
  [
    { status: 'reconciling', cancel_requested: true },
    idle,
    'Reconciling',
    'Cancel publish',
    'Cancellation has already been requested.',
  ],
  [published, idle, 'Success', 'Unpublish', undefined],
  [
    published,
    { ...idle, isPublishUnderWay: true },
    'Success',
    'Unpublish',
    'Wait for the current publish to finish before unpublishing.',
  ],
  [
    published,
    { ...idle, isBusy: true },
    'Success',
    'Unpublish',
    'A publish action is already in progress.',
  ],
  [{ ...published, target_locked: true }, idle, 'Success', 'Unpublish', LOCKED],
  [
    { status: 'failed', target_locked: true, provider_cleanup_available: true },
    idle,
    'Failed',
    'Clean up failed publish',
    undefined,
  ],
  [
    { status: 'live' },
    idle,
    'Unpublished',
    'Unpublish',
    'This version has no active publish to unpublish.',
  ],
])(
  'for the deployment %j and the panel state %j, the status text is "%s" and the button is "%s"',
  (fields, context, status, label, refusal) => {
    const run = runOf(fields);
    expect(deploymentStatusText(run)).toBe(status);
    // An undefined `refusal` is compared too, so an unexpected reason fails the test.
    expect(getActionToEndDeployment(run, context)).toMatchObject({ label, refusal });
  },
);

it('a published app can’t be opened before it has an address', () => {
  expect(getDeployedAppUrl(runOf(published))).toBe('http://shop.localhost:1');
  // While an address is still expected, the `live_url` that is already filled in isn't returned,
  // and the status text is no longer “Success”.
  const expecting = { ...published, platform_url_expected: true };
  expect(getDeployedAppUrl(runOf(expecting))).toBeNull();
  expect(deploymentStatusText(runOf(expecting))).toBe('Provisioning URL');
  expect(getUnpublishDisabledReason(runOf({ ...published, target_locked: true }), idle)).toBe(
    LOCKED,
  );
});

it.each([
  [
    { status: 'preparing', input_state: 'required', input_names: ['KEY'] },
    'waiting for environment variables',
  ],
  [{ status: 'building' }, 'being prepared'],
  [{ status: 'failed' }, undefined],
])(
  'while the newest deployment has the state %j, the reason for not publishing again is: %s',
  (fields, reason) => {
    // In the last row `reason` is undefined, so `&&` passes undefined on and the function must
    // return exactly that. The other rows compare only a part of the sentence.
    expect(getPublishDisabledReason(runOf(fields))).toEqual(
      reason && expect.stringContaining(reason),
    );
  },
);
