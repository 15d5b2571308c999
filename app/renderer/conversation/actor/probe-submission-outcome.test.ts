/*
 * Checks how the probe for an interrupted submission turns service responses into `present`,
 * `absent` or `inconclusive`. The stub hands out prepared responses in order, separately for
 * revision and projection requests, so a test can fix the course of a probe and then see which
 * responses were left over. The last test replaces the timers to reach the deadline without
 * waiting for it.
 */
import { afterEach, expect, it, vi } from 'vitest';
import {
  createServiceResponse,
  type SentRequest,
  stubCloudService,
} from '../../services/cloud/service-fixture';
import { projection, record, snapshot } from './actor-records-fixture';
import { probeSubmissionOutcome } from './probe-submission-outcome';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/**
 * Stubs a service that returns the given responses in order: `revisions` for requests for the revision number, and
 * `projections` for requests for the full state.
 */
function stubResponses(revisions: unknown[], projections: unknown[]) {
  // Copies the arrays, because `shift` removes each response that is handed out. The caller gets
  // the copies back and can check what remains.
  const answers = { revision: [...revisions], projection: [...projections] };
  stubCloudService(({ path }: SentRequest) =>
    answers[path.includes('/revision') ? 'revision' : 'projection'].shift(),
  );
  return answers;
}
const revision = { revision: 7 };
const conflict = () => createServiceResponse({ detail: 'Moved on' }, 409);
const held = record('a', { snapshot: snapshot('a', 1) });

it.each<[string, unknown[], unknown[], string]>([
  ['present if the projection contains it', [revision], [projection(7, [held])], 'present'],
  ['absent if the projection lacks it', [revision], [projection(7, [])], 'absent'],
  [
    'present even if the revision keeps changing',
    [revision],
    [conflict(), projection(12, [held])],
    'present',
  ],
  ['inconclusive if the revision cannot be read', [conflict()], [], 'inconclusive'],
  [
    'inconclusive if the projection cannot be read',
    [revision],
    [createServiceResponse({}, 500)],
    'inconclusive',
  ],
])('reports a submitted prompt as %s', async (_name, revisions, projections, outcome) => {
  // The extra entry detects a needless second read of the revision, which would consume it. The
  // empty projection list proves that the expected requests were made, such as both in the 409
  // case.
  const left = stubResponses([...revisions, 'one too many'], projections);
  expect(await probeSubmissionOutcome('c1', 'a')).toMatchObject({ outcome });
  expect(left).toEqual({ revision: ['one too many'], projection: [] });
});

it('probeSubmissionOutcome returns the stored prompt and answer if the prompt has reached the cloud service', async () => {
  stubResponses([revision], [projection(7, [held])]);
  const outcome = await probeSubmissionOutcome('c1', 'a');
  const stored = { command: held.command, latest_snapshot: held.snapshot };
  expect(outcome).toMatchObject({ acceptance: { duplicate: true, stored } });
});

it('returns "inconclusive" if the service does not say within five seconds whether a prompt has arrived', async () => {
  vi.useFakeTimers();
  // This promise never settles, so nothing but the deadline can end the probe.
  stubResponses([new Promise(() => {})], []);
  const outcome = probeSubmissionOutcome('c1', 'a');
  await vi.advanceTimersByTimeAsync(4999);
  // `outcome` comes first in the race, so it would win over `waiting` if it had already settled.
  expect(await Promise.race([outcome, 'waiting'])).toBe('waiting');
  await vi.advanceTimersByTimeAsync(1);
  expect(await outcome).toEqual({ outcome: 'inconclusive' });
});
