/*
 * Checks the path from raw deployment fields to the list of steps: each case goes through
 * `parseDeploymentRun` and then `buildDeploymentSteps`. The result is compared as one string, so a
 * missing, extra or misplaced step fails just like a wrong state. The `reconciling` case names no
 * failed stage, which is why the step for the check takes the place of `deploying`.
 */
import { expect, it } from 'vitest';
import { parseDeploymentRun } from '../../services/cloud/deployments/read-deployments';
import { buildDeploymentSteps } from './deployment-steps';

const stepsOf = (fields: object) => {
  const times = { created_at: '2026-05-01', updated_at: '2026-05-01' };
  const run = parseDeploymentRun({ id: 'r', project_id: 'p', ...times, ...fields });
  return buildDeploymentSteps(run)
    .map(({ key, state }) => `${key}: ${state}`)
    .join(', ');
};
/**
 * Expects an address but has none yet, so `live` stays pending. Adding `production_url` completes
 * both of the last steps.
 */
const provisioned = { status: 'live', deployed: true, platform_url_expected: true };

it.each([
  [
    { status: 'building' },
    'queued: complete, preparing: complete, building: active, deploying: pending, verifying: pending, live: pending',
  ],
  [
    { status: 'live' },
    'queued: complete, preparing: complete, building: complete, deploying: complete, verifying: complete, live: complete',
  ],
  [
    { status: 'failed', failure_stage: 'building' },
    'queued: complete, preparing: complete, building: failed, deploying: pending, verifying: pending, live: pending, failed: failed',
  ],
  [
    { status: 'reconciling' },
    'queued: pending, preparing: pending, building: pending, reconciling: active, verifying: pending, live: pending',
  ],
  [
    provisioned,
    'queued: complete, preparing: complete, building: complete, deploying: complete, verifying: complete, provisioning_url: active, live: pending',
  ],
  [
    { ...provisioned, production_url: 'https://shop.example.com' },
    'queued: complete, preparing: complete, building: complete, deploying: complete, verifying: complete, provisioning_url: complete, live: complete',
  ],
])('a deployment with the state %j has the steps "%s"', (fields, steps) => {
  expect(stepsOf(fields)).toBe(steps);
});
