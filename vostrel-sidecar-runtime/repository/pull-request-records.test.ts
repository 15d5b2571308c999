/*
 * Checks how pull requests, changed files and comments from a host's REST API are converted to the
 * common format, and which incomplete or foreign records are refused. The cases start from one
 * valid record and change a single property, so a failure points to that property.
 */
import { describe, expect, it } from 'vitest';
import { normalizeRestComment, normalizeRestFiles, normalizeRestPr } from './pull-request-records';

/**
 * Forty lowercase hexadecimal digits, the length of a full SHA-1 commit name.
 */
const SHA = 'a1'.repeat(20);
/**
 * The state is in capitals to show that it is lowercased. The repository ids are numbers, although
 * callers pass the expected id as text.
 */
const PR = {
  number: 7,
  html_url: 'https://host/7',
  title: 'A shop',
  state: 'OPEN',
  merged: false,
  merged_at: null,
  head: { ref: 'shop', sha: SHA, repo: { id: 5 } },
  base: { ref: 'main', repo: { id: 5 } },
};

describe('normalizeRestPr', () => {
  it('returns the same properties for pull requests on GitHub and on Vostrel Git', () => {
    const facts = {
      pr_number: 7,
      url: 'https://host/7',
      title: 'A shop',
      state: 'open',
      head: 'shop',
      base: 'main',
      head_sha: SHA,
    };
    expect(normalizeRestPr({ ...PR, mergeable: false }, 'github', '5')).toEqual({
      ...facts,
      metadata: { availability: 'supported', draft: false, mergeable: 'conflicting' },
    });
    // Only the shared facts are compared, because `metadata` differs: draft and merge information
    // is marked as unsupported for Vostrel Git.
    expect(normalizeRestPr(PR, 'vostrel')).toMatchObject(facts);
    // A merge date outweighs the state "closed", even though `merged` is still false.
    const merged = { ...PR, state: 'closed', merged_at: '2026-01-01T00:00:00Z' };
    expect(normalizeRestPr(merged, 'github').state).toBe('merged');
  });

  it.each<[string, object, string]>([
    ['from a fork', { head: { ...PR.head, repo: { id: 6 } } }, 'a different repository'],
    ['in an unknown state', { state: 'draft' }, 'PR state is unknown'],
    [
      'with a commit in capitals',
      { head: { ...PR.head, sha: SHA.toUpperCase() } },
      'head identity',
    ],
    ['without a commit', { head: { ...PR.head, sha: undefined } }, 'response is incomplete'],
    ['without a title', { title: null }, 'response is incomplete'],
  ])('throws an error for a pull request %s', (_name, wrong, message) => {
    // The id '5' switches on the repository check, without which the fork would be accepted.
    expect(() => normalizeRestPr({ ...PR, ...wrong }, 'github', '5')).toThrow(message);
  });
});

it('normalizeRestFiles converts the change status of each file, such as “removed” to “deleted”', () => {
  const file = { filename: 'a.ts', additions: 1, deletions: 0 };
  const read = (change: object) => normalizeRestFiles([{ ...file, ...change }])[0];
  expect(read({ status: 'removed' })?.status).toBe('deleted');
  // A status that isn't in the table becomes "unknown" instead of an error.
  expect(read({ status: 'unchanged' })?.status).toBe('unknown');
  expect(read({ status: 'renamed', previous_filename: 'b.ts' })?.previous_path).toBe('b.ts');
  // Line counts must be whole numbers, and they are checked before anything else in the entry is
  // converted.
  expect(() => read({ additions: 1.5 })).toThrow('file statistics are incomplete');
  expect(() => normalizeRestFiles({})).toThrow('response is incomplete');
});

it('normalizeRestComment returns the full name of a user on Vostrel Git, and the login name of other authors', () => {
  // Twelve times "0a" gives the 24 hexadecimal digits that `MANAGED_LOGIN` requires.
  const login = `vostrel-user-${'0a'.repeat(12)}`;
  const comment = { id: 3, body: 'Fine.', html_url: 'https://host/c', user: { login } };
  const by = (full_name: string) => ({ ...comment, user: { login, full_name } });
  const facts = { comment_id: 3, body: 'Fine.' };
  // The input has an `html_url`, but comments on Vostrel Git are returned without a `url`.
  expect(normalizeRestComment(by('Ada'), true)).toEqual({
    ...facts,
    author: 'Ada',
    attribution: 'provider_user',
  });
  expect(normalizeRestComment(by(''), true)).toEqual({
    ...facts,
    author: login,
    attribution: 'service',
  });
  // Without the second argument, the full name is ignored even if the login name looks generated.
  expect(normalizeRestComment(by('Ada'))).toEqual({
    ...facts,
    author: login,
    attribution: 'provider_user',
    url: 'https://host/c',
  });
});
