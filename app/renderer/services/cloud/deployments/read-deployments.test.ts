/*
 * Feeds records through the parsers and checks what survives: an unusable optional value becomes
 * undefined or is left out, whereas a missing required field makes the whole parse throw. The
 * `run` helper supplies a complete record, so each test states just the fields that matter to it.
 */
import { describe, expect, it } from 'vitest';
import {
  parseDeploymentEvidenceLinks,
  parseDeploymentRun,
  parseDeploymentRunList,
  parseVersionNumber,
} from './read-deployments';

const run = (fields: object = {}) => ({
  id: 'r1',
  project_id: 'p1',
  status: 'live',
  created_at: '2026-05-01T10:00:00Z',
  updated_at: '2026-05-01T10:05:00Z',
  ...fields,
});

it.each([
  ['https://shop.example.com', true],
  ['http://shop.localhost:21234', true],
  ['http://shop.example.com', false],
  ['https://ada@shop.example.com', false],
  ['shop', false],
])('the address %s of a published app is accepted: %s', (url, isTaken) => {
  expect(parseDeploymentRun(run({ live_url: url })).cloudRunUri).toBe(isTaken ? url : undefined);
});

describe('a deployment from the service', () => {
  it('is parsed even if the service uses alternative field names', () => {
    // The empty `commit_sha` still counts as present, so it hides `git_head` and then parses to
    // undefined. A null would have let `git_head` through.
    const { commitSha, error, inputNames } = parseDeploymentRun(
      run({
        commit_sha: '',
        git_head: 'abc',
        failure_detail: 'No',
        input_names: [' B', 'A', 'B', 3, ''],
      }),
    );
    expect({ commitSha, error, inputNames }).toEqual({
      commitSha: undefined,
      error: 'No',
      inputNames: ['A', 'B'],
    });
    expect(['12', 12, '-1', 1.5].map(parseVersionNumber)).toEqual([12, 12, undefined, undefined]);
  });

  it('contains each link to its logs only once', () => {
    const evidence = ['ftp://x/1', { href: 'https://x/2' }, { name: 'Log', url: 'https://x/3' }];
    // The ftp link is dropped, but default labels are numbered before the filter runs, so the
    // second entry stays `Evidence 2`.
    const links = [
      { label: 'Evidence 2', url: 'https://x/2' },
      { label: 'Log', url: 'https://x/3' },
    ];
    const withBuild = (url: string) =>
      parseDeploymentEvidenceLinks({ evidence, cloud_build_log_url: url });
    // The build log has the same URL as the second entry, so no third link is added.
    expect(withBuild('https://x/2')).toEqual(links);
    expect(withBuild('https://x/4')).toEqual([
      ...links,
      { label: 'Cloud Build', url: 'https://x/4' },
    ]);
  });
});

it('parseDeploymentRunList sorts the newest deployment first, and throws if one is invalid', () => {
  const older = run({ id: 'r0', created_at: '2026-04-01T10:00:00Z' });
  expect(parseDeploymentRunList({ items: [older, run()] }).map(({ id }) => id)).toEqual([
    'r1',
    'r0',
  ]);
  // One run without a creation time fails the whole list, instead of being skipped.
  expect(() => parseDeploymentRunList([run(), run({ created_at: null })])).toThrow(
    'The deployment service returned an incomplete run.',
  );
  expect(() => parseDeploymentRunList({})).toThrow('invalid run list');
});
