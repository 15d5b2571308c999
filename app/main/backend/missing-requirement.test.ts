/*
 * Checks with two tables which requirement is reported as missing and how a process error is
 * worded for the user. The first table starts from a state in which everything is available and
 * replaces parts of it; the second passes raw error messages to describeRuntimeProcessFailure.
 */
import { expect, it } from 'vitest';
import { SIDECAR_EXITED_PREFIX } from 'vostrel-sidecar-runtime/services/sidecar-failure-messages';
import { ALREADY_EXPIRED } from './host-actions/host-action-credential';
import {
  describeRuntimeProcessFailure,
  findMissingRequirement,
  type RequirementStates,
} from './missing-requirement';

/**
 * Rows replace whole top-level fields, because the spread below is shallow. A row that changes
 * `report` must therefore give all its fields.
 */
const WHOLE: RequirementStates = {
  process: { status: 'ready', lastError: null },
  preparation: null,
  report: { phase: 'ready', attempt: 0, reasonCode: null },
  hostActions: { available: true, lastError: null },
};
const preparation = { name: 'folders', hasFailed: true, reason: 'Not now.' } as const;

// Each row has the changes and the expected name, hasFailed and reason. The rows with two changes
// fix the order: the process is checked before the preparation, and the preparation before the
// report. Attempt 1 still counts as connecting, while attempt 2 counts as a failure.
it.each<
  [Partial<RequirementStates>, [name: string, hasFailed: boolean, reason: string | null] | null]
>([
  [{}, null],
  [{ hostActions: null }, null],
  [{ process: { status: 'starting', lastError: null }, preparation }, ['runtime', false, null]],
  [{ preparation, report: null }, ['folders', true, 'Not now.']],
  [{ report: null }, ['cloud-service', false, null]],
  [
    { report: { phase: 'connecting', attempt: 1, reasonCode: null } },
    ['cloud-service', false, null],
  ],
  [
    { report: { phase: 'connecting', attempt: 2, reasonCode: null } },
    ['cloud-service', true, null],
  ],
  [{ hostActions: { available: false, lastError: 'No.' } }, ['host-operations', true, 'No.']],
  [
    { hostActions: { available: false, lastError: ALREADY_EXPIRED } },
    ['host-operations', true, 'This computer’s clock is ahead. Set it to the correct time.'],
  ],
])('finds the first requirement that is missing, given %j', (change, expected) => {
  const missing = findMissingRequirement({ ...WHOLE, ...change });
  // Null passes through `&&`, so it can be compared with the rows in which nothing is missing.
  expect(missing && [missing.name, missing.hasFailed, missing.reason]).toEqual(expected);
});

// Output is reduced to its last line after trimming, so “Traceback”, an empty line and “No module”
// give “No module”. The exit code is mentioned only if there is no output.
it.each([
  ['spawn /usr/bin/runtime ENOENT', 'A program file is missing. Reinstall Vostrel.'],
  ['spawn ELOOP', 'The operating system reported the error ELOOP.'],
  [`${SIDECAR_EXITED_PREFIX} 1: Traceback\n\nNo module\n`, 'No module'],
  [`${SIDECAR_EXITED_PREFIX} 1: No room`, 'No room'],
  [`${SIDECAR_EXITED_PREFIX} 3`, 'The program exited with code 3.'],
  [`${SIDECAR_EXITED_PREFIX} null`, 'The program was stopped by the system or by another program.'],
  ["exited: ENOSPC: no space left on device, open '/x'", 'The disk is full.'],
])('the process error “%s” is explained to the user as: %s', (lastError, expected) =>
  expect(describeRuntimeProcessFailure(lastError)).toContain(expected),
);
