/*
 * Checks what is concluded from GitHub's answers about the merge rules of a branch, the checks of
 * a commit and the failure of single requests. `httpWith` puts a function that invents the answers
 * under the real HTTP class, and the policy and the CI reader run on top of it without a network.
 * The policy tests look answers up by path, while the CI tests hand out pages in order. In both, a
 * request without a prepared answer gets status 500, so that it doesn't pass unnoticed.
 */
import { describe, expect, it } from 'vitest';
import { readGitHubCi } from './github-ci';
import { GitHubRepositoryHttp, type ProviderRequest } from './github-http';
import { GitHubRepositoryPolicy } from './github-policy';

const HEAD = 'a'.repeat(40);
const BASE = 'b'.repeat(40);

/**
 * The keys are paths with `/repos/ada/shop` removed, as `httpWith` passes them on.
 */
type Answers = Record<string, unknown>;

/** GitHub's answers by path; a number is a refusal's status. */
function httpWith(answer: (path: string, request: ProviderRequest) => unknown, login = 'ada') {
  return new GitHubRepositoryHttp(
    {
      ...{ fullName: 'ada/shop', repositoryId: '7', providerLogin: login },
      credential: async () => 'ghu_token',
      signal: AbortSignal.timeout(60_000),
    },
    async (url, request) => {
      const found = answer(new URL(url).pathname.replace('/repos/ada/shop', ''), request);
      return typeof found === 'number'
        ? Response.json({ message: 'Branch not protected' }, { status: found })
        : Response.json(found);
    },
  );
}

describe('what a branch asks of merges', () => {
  // A branch without any rules, which the helpers below extend by overriding single answers.
  const open: Answers = {
    '': { id: 7, allow_squash_merge: true, permissions: { admin: false } },
    '/branches/main': { name: 'main', protected: false, commit: { sha: BASE } },
    '/rules/branches/main': [],
  };
  // The ID 1 leads to the answer for `/rulesets/1`, which `ruled` provides.
  const rule = (type: string, parameters = {}) => ({ type, parameters, ruleset_id: 1 });
  // `set` is spread last, so a test can change the enforcement or who may bypass the ruleset.
  const ruled = (set: object, ...rules: object[]): Answers => ({
    ...open,
    '/rules/branches/main': rules,
    '/rulesets/1': { id: 1, enforcement: 'active', current_user_can_bypass: 'never', ...set },
  });
  const checks = (...names: string[]) =>
    rule('required_status_checks', {
      required_status_checks: names.map((context) => ({ context })),
    });
  // Describes classic branch protection instead of rulesets. It names one check under `contexts`
  // and another under `checks`, and both have to be found. The login `Ada` differs from the user's
  // `ada` only in case, and still has to count as the same person.
  const classic = (protection: object, more: Answers = {}): Answers => ({
    ...open,
    '/branches/main': { ...(open['/branches/main'] as object), protected: true },
    '/branches/main/protection': {
      ...{ required_pull_request_reviews: null, enforce_admins: { enabled: false } },
      ...{ required_status_checks: { contexts: ['build'], checks: [{ context: 'test' }] } },
      ...protection,
    },
    '/collaborators/ada/permission': { user: { login: 'Ada' }, role_name: 'write' },
    ...more,
  });
  const admin = { '/collaborators/ada/permission': { user: { login: 'ada' }, role_name: 'admin' } };
  // The branch calls itself protected although its classic protection is off, and there are no
  // rules either. The policy is then unknown rather than open.
  const byRulesAlone = { protected: true, protection: { enabled: false } };

  // The columns are the name, the answers, the expected part of the policy and the names of the
  // required checks. Null means that the answer can't be known, which differs from an empty list:
  // `[]` says that no check is required. A check that is named twice is listed once, so `test,
  // test, build` becomes `test, build`. A ruleset on trial makes the policy unknown, but its
  // checks are still listed.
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
    const http = httpWith((path) => answers[path] ?? 500);
    const found = new GitHubRepositoryPolicy(http);
    const seen = await found.mergePolicy('main');
    // `toMatchObject` ignores other fields, so a row lists only what matters to it; `{}` checks
    // just the two common values.
    if (policy) expect(seen).toMatchObject({ squashAllowed: true, baseSha: BASE, ...policy });
    else expect(seen).toBeNull();
    expect(await found.requiredChecks('main')).toEqual(required);
  });
});

describe('the checks of a commit', () => {
  interface Node {
    __typename: string;
    isRequired: boolean;
  }
  // A check without a conclusion is still queued. The address deliberately uses `http`, because
  // the test below expects that such a link is left out.
  const run = (name: string, conclusion: string | null, isRequired = true) => ({
    ...{ __typename: 'CheckRun', id: name, name, conclusion, isRequired },
    ...{ status: conclusion ? 'COMPLETED' : 'QUEUED', checkSuite: { workflowRun: null } },
    detailsUrl: 'http://ci.example',
  });
  // Builds one page of the GraphQL answer. `more` overrides the paging fields and `pullRequest`
  // the head or base, while null for `nodes` means that the commit has no checks at all.
  const page = (nodes: readonly Node[] | null, more: object = {}, pullRequest: object = {}) => ({
    data: {
      repository: {
        databaseId: 7,
        pullRequest: { headRefOid: HEAD, baseRefName: 'main', ...pullRequest },
        object: {
          ...{ __typename: 'Commit', oid: HEAD },
          statusCheckRollup: nodes && {
            contexts: {
              ...{ nodes, totalCount: nodes.length },
              ...{ pageInfo: { hasNextPage: false, endCursor: null }, ...more },
            },
          },
        },
      },
    },
  });
  // Gives one page to each request, in order. A reader that asks for more pages than were prepared
  // gets status 500.
  const read = (pages: object[], required: string[] | null = []) => {
    const left = [...pages];
    return readGitHubCi(
      httpWith(() => left.shift() ?? 500),
      ...([1, HEAD, async () => required] as const),
    );
  };

  // The columns after the required names are the state of the required checks, the state of all
  // checks, and the required names without a result. A failure outweighs a missing check: with `a`
  // failed and `b` missing, the state is `failed`, not `pending`. In the last row GitHub marks `a`
  // as required, but the rules require nothing; this contradiction gives `unknown`.
  it.each<[string, Node[] | null, string[] | null, string, string, string[]]>([
    ['none', null, [], 'none', 'none', []],
    ['awaited', null, ['test'], 'pending', 'none', ['test']],
    ['passed', [run('test', 'SUCCESS')], ['test'], 'passed', 'passed', []],
    ['failed, one missing', [run('a', 'STARTUP_FAILURE')], ['a', 'b'], 'failed', 'failed', ['b']],
    ['under way', [run('test', null)], ['test'], 'pending', 'pending', []],
    ['unclear, one missing', [run('a', 'NEW')], ['a', 'b'], 'unknown', 'unknown', ['b']],
    ['required by nobody knows whom', [run('a', 'FAILURE')], null, 'unknown', 'failed', []],
    ['required in spite of the rules', [run('a', 'SUCCESS')], [], 'unknown', 'passed', []],
  ])('are %s', async (_name, nodes, required, state, overall, missing) => {
    const found = await read([page(nodes)], required);
    expect(found).toMatchObject({ required: { state, missing }, overall: { state: overall } });
    expect(found.checks.map(({ url }) => url).filter(Boolean)).toEqual([]);
  });

  // A page that is followed by another. The total of 2 counts the checks of all pages, not those
  // of this one.
  const more = (endCursor: string) => ({
    ...{ totalCount: 2, pageInfo: { hasNextPage: true, endCursor } },
  });
  const last = { totalCount: 2 };
  const [one, two] = [run('a', 'SUCCESS'), run('b', 'SUCCESS')];

  it('are read from all pages', async () => {
    expect((await read([page([one], more('x')), page([two], last)])).checks).toHaveLength(2);
  });

  // In order: the head changes between two pages, the base changes, a check appears twice, the
  // cursor doesn't advance, fewer checks arrive than announced, the total is too large, and the
  // answer has an `errors` field, even an empty one. A partial or mixed list could otherwise look
  // like a complete set of passed checks.
  it.each<[string, object[]]>([
    ['HEAD_CHANGED', [page([one], more('x')), page([two], last, { headRefOid: BASE })]],
    ['EXECUTION_UNAVAILABLE', [page([one], more('x')), page([two], last, { baseRefName: 'next' })]],
    ['SERVICE_UNAVAILABLE', [page([one], more('x')), page([one], last)]],
    ['SERVICE_UNAVAILABLE', [page([one], more('x')), page([two], more('x'))]],
    ['SERVICE_UNAVAILABLE', [page([one], last)]],
    ['SERVICE_UNAVAILABLE', [page([one], { totalCount: 1001 })]],
    ['SERVICE_UNAVAILABLE', [{ ...page([one]), errors: [] }]],
  ])('are refused with %s when they change meanwhile', async (code, pages) => {
    await expect(read(pages)).rejects.toMatchObject({ code });
  });
});

describe('a request', () => {
  // `..` would lead out of the repository, and `shopping` merely begins with the same letters as
  // `shop`. The other two are a path outside the repository and one with a fragment.
  it.each(['/repos/ada/shop/../other', '/repos/ada/shopping', '/users/eve', '/repos/ada/shop#a'])(
    'never goes to %s',
    async (path) => {
      // The invented server would answer successfully, so the error can only come from the check
      // of the path.
      await expect(httpWith(() => ({})).json(path)).rejects.toMatchObject({
        code: 'ACCESS_DENIED',
      });
    },
  );

  // A failed read has no outcome to report. For a write, 422 and 404 mean that GitHub refused it,
  // so nothing was changed. After 302 or 502 it isn't known whether the change took effect, and
  // the caller must not assume either.
  it.each<[string, number, string, string | undefined]>([
    ['GET', 401, 'CONNECTION_REQUIRED', undefined],
    ['GET', 302, 'SERVICE_UNAVAILABLE', undefined],
    ['GET', 429, 'RATE_LIMITED', undefined],
    ['PATCH', 422, 'INVALID_ARGUMENT', 'not_started'],
    ['PATCH', 404, 'ACCESS_DENIED', 'not_started'],
    ['PATCH', 302, 'OUTCOME_UNKNOWN', 'unknown'],
    ['PATCH', 502, 'OUTCOME_UNKNOWN', 'unknown'],
  ])('%s that is answered with %i fails with %s', async (method, status, code, outcome) => {
    const http = httpWith(() => status);
    const detail = outcome ? { outcome } : {};
    await expect(http.json('/repos/ada/shop', method)).rejects.toMatchObject({ code, detail });
  });
});
