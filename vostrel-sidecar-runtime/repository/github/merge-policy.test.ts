/*
 * Feeds canned GitHub responses to the policy reader and checks the merge policy and the required
 * checks it derives from them. The helpers build on one unprotected branch and add rulesets or
 * classic protection to it. Each table row then runs through a real client whose transport is
 * faked, so status handling and parsing are tested too.
 */
import { describe, expect, it } from 'vitest';
import { createGitHubClientWithResponses } from './github-client-fixture';
import { GitHubRepositoryPolicy } from './merge-policy';

const BASE = 'b'.repeat(40);

/**
 * Maps a path below the repository, without its query string, to a response body. A number stands
 * for an error response with that status.
 */
type Answers = Record<string, unknown>;

describe('what a branch asks of merges', () => {
  // The empty path is the repository itself. Its id has to equal the fixture's `repositoryId`, or
  // each policy would be null.
  const open: Answers = {
    '': { id: 7, allow_squash_merge: true, permissions: { admin: false } },
    '/branches/main': { name: 'main', protected: false, commit: { sha: BASE } },
    '/rules/branches/main': [],
  };
  // The ruleset id leads the reader to `/rulesets/1`, which `ruled` provides.
  const rule = (type: string, parameters = {}) => ({ type, parameters, ruleset_id: 1 });
  const ruled = (set: object, ...rules: object[]): Answers => ({
    ...open,
    '/rules/branches/main': rules,
    '/rulesets/1': { id: 1, enforcement: 'active', current_user_can_bypass: 'never', ...set },
  });
  const checks = (...names: string[]) =>
    rule('required_status_checks', {
      required_status_checks: names.map((context) => ({ context })),
    });
  // Setting a field to `undefined` removes it from the response, since JSON leaves such fields
  // out. The login 'Ada' differs in case from the session's 'ada', so these rows also need the
  // comparison to ignore case.
  const classic = (protection: object, more: Answers = {}): Answers => ({
    ...open,
    '/branches/main': { ...(open['/branches/main'] as object), protected: true },
    '/branches/main/protection': {
      enforce_admins: { enabled: false },
      required_status_checks: { contexts: ['build'], checks: [{ context: 'test' }] },
      ...protection,
    },
    '/collaborators/ada/permission': { user: { login: 'Ada' }, role_name: 'write' },
    ...more,
  });
  const admin = { '/collaborators/ada/permission': { user: { login: 'ada' }, role_name: 'admin' } };
  const forbid = (message: string) => Response.json({ message }, { status: 403 });
  // Says that the branch is protected, but not by classic protection, so rulesets must exist.
  const byRulesAlone = { protected: true, protection: { enabled: false } };

  // The columns are the name, the responses, the expected policy and the expected checks. Null
  // means that the result is unclear. The two results can differ: a ruleset on trial makes the
  // policy null, while its checks are still listed.
  it.each<[string, Answers, object | null, string[] | null]>([
    ['nothing', open, { bypassSafe: true, queueRequired: false, reviewRequired: false }, []],
    ['checks', ruled({}, checks('test', 'test', 'build')), {}, ['test', 'build']],
    ['a nameless check', ruled({}, checks('')), {}, null],
    ['a queue', ruled({}, rule('merge_queue')), { queueRequired: true }, []],
    ['reviews', ruled({}, rule('pull_request')), { reviewRequired: true }, []],
    [
      'rules that may be passed over',
      ruled({ current_user_can_bypass: 'pull_requests_only' }, checks('test')),
      { bypassSafe: false },
      ['test'],
    ],
    [
      'rules that an App may pass over',
      ruled({ bypass_actors: [{ actor_type: 'Integration' }] }, checks('test')),
      { bypassSafe: false },
      ['test'],
    ],
    ['rules on trial', ruled({ enforcement: 'evaluate' }, checks('test')), null, ['test']],
    ['classic checks', classic({}), { bypassSafe: true }, ['build', 'test']],
    ['what admins pass over', classic({}, admin), { bypassSafe: false }, ['build', 'test']],
    [
      'the same of admins',
      classic({ enforce_admins: { enabled: true } }, admin),
      { bypassSafe: true },
      ['build', 'test'],
    ],
    [
      'classic reviews',
      classic({ required_pull_request_reviews: {} }),
      { reviewRequired: true },
      ['build', 'test'],
    ],
    [
      'nothing but enforced settings for admins',
      classic({ required_status_checks: undefined }),
      { bypassSafe: true, reviewRequired: false },
      [],
    ],
    ['incomplete protection', classic({ enforce_admins: undefined }), null, ['build', 'test']],
    [
      'nothing, because the plan has no rules for private repositories',
      { ...open, '/rules/branches/main': forbid('Upgrade to GitHub Pro or make this public.') },
      { bypassSafe: true, queueRequired: false, reviewRequired: false },
      [],
    ],
    [
      'something that the token may not read',
      { ...open, '/rules/branches/main': forbid('Resource not accessible by integration') },
      ...([null, null] as const),
    ],
    ['something that GitHub does not show', { ...open, '/branches/main': 403 }, null, null],
    [
      'rules, but there are none',
      {
        ...open,
        '/branches/main': { ...(open['/branches/main'] as object), ...byRulesAlone },
        '/branches/main/protection': 404,
      },
      ...([null, null] as const),
    ],
  ])('is %s', async (_name, answers, policy, required) => {
    // A path without an answer gets status 500, so an unforeseen request shows up as a null
    // result.
    const http = createGitHubClientWithResponses((path) => answers[path] ?? 500);
    const found = new GitHubRepositoryPolicy(http);
    const seen = await found.mergePolicy('main');
    // The match is partial, so a row names only the fields it is about.
    if (policy) expect(seen).toMatchObject({ squashAllowed: true, baseSha: BASE, ...policy });
    else expect(seen).toBeNull();
    expect(await found.requiredChecks('main')).toEqual(required);
  });
});
