import { afterEach, expect, it, vi } from 'vitest';
import { reply, type SentRequest, stubService } from '../../services/cloud/service-fixture';
import { projection, record, snapshot } from './actor-records-fixture';
import { probeSubmissionOutcome } from './probe-submission-outcome';

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** A service that answers the readings of the revision, and those of the projection, in turn. */
function service(revisions: unknown[], projections: unknown[]) {
  const answers = { revision: [...revisions], projection: [...projections] };
  stubService(({ path }: SentRequest) =>
    answers[path.includes('/revision') ? 'revision' : 'projection'].shift(),
  );
  return answers;
}
const revision = { revision: 7 };
const moved = () => reply({ detail: 'Moved on' }, 409);
const held = record('a', { snapshot: snapshot('a', 1) });

it.each<[string, unknown[], unknown[], string]>([
  ['there', [revision], [projection(7, [held])], 'present'],
  ['not there', [revision], [projection(7, [])], 'absent'],
  [
    'there while the conversation moves on all the time',
    [revision],
    [moved(), projection(12, [held])],
    'present',
  ],
  ['not to be told without a revision', [moved()], [], 'inconclusive'],
  ['not to be told after a failure', [revision], [reply({}, 500)], 'inconclusive'],
])('finds a prompt %s', async (_name, revisions, projections, outcome) => {
  const left = service([...revisions, 'one too many'], projections);
  expect(await probeSubmissionOutcome('c1', 'a')).toMatchObject({ outcome });
  expect(left).toEqual({ revision: ['one too many'], projection: [] });
});

it('gives the answer so far with the receipt', async () => {
  service([revision], [projection(7, [held])]);
  const outcome = await probeSubmissionOutcome('c1', 'a');
  const stored = { command: held.command, latest_snapshot: held.snapshot };
  expect(outcome).toMatchObject({ acceptance: { duplicate: true, stored } });
});

it('gives up after five seconds', async () => {
  vi.useFakeTimers();
  service([new Promise(() => {})], []);
  const outcome = probeSubmissionOutcome('c1', 'a');
  await vi.advanceTimersByTimeAsync(4999);
  expect(await Promise.race([outcome, 'waiting'])).toBe('waiting');
  await vi.advanceTimersByTimeAsync(1);
  expect(await outcome).toEqual({ outcome: 'inconclusive' });
});
