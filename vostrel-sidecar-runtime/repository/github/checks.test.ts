/*
 * Feeds hand-made GraphQL responses to readGitHubCi and checks both the CI states it derives and
 * the errors it throws when pages don't fit together. `run` makes a check, `page` wraps checks in
 * a response with consistent defaults, and `read` serves the pages in order. Each test then
 * overrides just the fields that matter to it.
 */
import { describe, expect, it } from 'vitest';
import { readGitHubCi } from './checks';
import { createGitHubClientWithResponses } from './github-client-fixture';

const HEAD = 'a'.repeat(40);
const BASE = 'b'.repeat(40);

describe('readGitHubCi', () => {
  interface Node {
    __typename: string;
    isRequired: boolean;
  }
  const run = (name: string, conclusion: string | null, isRequired = true) => ({
    __typename: 'CheckRun',
    id: name,
    name,
    conclusion,
    isRequired,
    status: conclusion ? 'COMPLETED' : 'QUEUED',
    checkSuite: { workflowRun: null },
    detailsUrl: 'http://ci.example',
  });
  // `more` is spread last, so it can override the count and the page information. Null nodes give
  // a commit without any rollup, whereas an empty array would give a rollup with no checks.
  const page = (nodes: readonly Node[] | null, more: object = {}, pullRequest: object = {}) => ({
    data: {
      repository: {
        databaseId: 7,
        pullRequest: { headRefOid: HEAD, baseRefName: 'main', ...pullRequest },
        object: {
          __typename: 'Commit',
          oid: HEAD,
          statusCheckRollup: nodes && {
            contexts: {
              nodes,
              totalCount: nodes.length,
              pageInfo: { hasNextPage: false, endCursor: null },
              ...more,
            },
          },
        },
      },
    },
  });
  const read = (pages: object[], required: string[] | null = []) => {
    // A copy, because taking pages with `shift` would empty the array of the test table. Once it
    // is used up, the client answers 500.
    const left = [...pages];
    return readGitHubCi(
      createGitHubClientWithResponses(() => left.shift() ?? 500),
      ...([1, HEAD, async () => required] as const),
    );
  };

  // The columns after the name are the checks, the names that the branch requires, the required
  // state, the overall state and the missing names. In "failed, one missing", the failure of "a"
  // outweighs the absence of "b", so the state is failed and not pending.
  it.each<[string, Node[] | null, string[] | null, string, string, string[]]>([
    ['none', null, [], 'none', 'none', []],
    ['awaited', null, ['test'], 'pending', 'none', ['test']],
    ['passed', [run('test', 'SUCCESS')], ['test'], 'passed', 'passed', []],
    ['failed, one missing', [run('a', 'STARTUP_FAILURE')], ['a', 'b'], 'failed', 'failed', ['b']],
    ['under way', [run('test', null)], ['test'], 'pending', 'pending', []],
    ['unclear, one missing', [run('a', 'NEW')], ['a', 'b'], 'unknown', 'unknown', ['b']],
    ['required by nobody knows whom', [run('a', 'FAILURE')], null, 'unknown', 'failed', []],
    ['required in spite of the rules', [run('a', 'SUCCESS')], [], 'unknown', 'passed', []],
  ])(
    'returns the state of the required checks and of all checks: %s',
    async (_name, nodes, required, state, overall, missing) => {
      const found = await read([page(nodes)], required);
      expect(found).toMatchObject({ required: { state, missing }, overall: { state: overall } });
      // The checks link to a plain http address, which must not appear in the result.
      expect(found.checks.map(({ url }) => url).filter(Boolean)).toEqual([]);
    },
  );

  const more = (endCursor: string) => ({
    totalCount: 2,
    pageInfo: { hasNextPage: true, endCursor },
  });
  // Without this, the count on the last page would default to its own single check and contradict
  // the 2 on the first page.
  const last = { totalCount: 2 };
  const [one, two] = [run('a', 'SUCCESS'), run('b', 'SUCCESS')];

  it('returns the checks from all pages', async () => {
    expect((await read([page([one], more('x')), page([two], last)])).checks).toHaveLength(2);
  });

  // The first two cases move the head or the base between pages. The others repeat a check, repeat
  // the cursor "x", deliver one check of two, exceed the largest count by one, and add an error
  // list to the response.
  it.each<[string, object[]]>([
    ['HEAD_CHANGED', [page([one], more('x')), page([two], last, { headRefOid: BASE })]],
    ['EXECUTION_UNAVAILABLE', [page([one], more('x')), page([two], last, { baseRefName: 'next' })]],
    ['SERVICE_UNAVAILABLE', [page([one], more('x')), page([one], last)]],
    ['SERVICE_UNAVAILABLE', [page([one], more('x')), page([two], more('x'))]],
    ['SERVICE_UNAVAILABLE', [page([one], last)]],
    ['SERVICE_UNAVAILABLE', [page([one], { totalCount: 1001 })]],
    ['SERVICE_UNAVAILABLE', [{ ...page([one]), errors: [] }]],
  ])('throws the error %s if pages are inconsistent or incomplete', async (code, pages) => {
    await expect(read(pages)).rejects.toMatchObject({ code });
  });
});
