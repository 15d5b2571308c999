/*
 * Tests the calls about projects against a fake `fetch`, without a cloud service. Reading one
 * project answers null on failure, while listing projects throws, and the tests pin down this
 * difference.
 */
import { expect, it, vi } from 'vitest';
import { createProjectClient } from './project-client';

/**
 * Only the middle part is real: base64 of JSON whose `sub` is the account id, `ada`. The other two
 * parts are fillers.
 */
const token = `x.${btoa(JSON.stringify({ sub: 'ada' }))}.x`;

/**
 * `answer` is a function because the body of a `Response` can be read only once, so each request
 * needs a new one. Passing null as the token means signed out; the default applies only if the
 * argument is left out.
 */
function setup(answer: () => Response, accessToken: string | null = token) {
  const fetchImpl = vi.fn(async (_url: string | URL | Request) => answer());
  const calls = createProjectClient({
    apiBaseUrl: 'http://cloud',
    accessTokenForRequest: async () => accessToken,
    getAccessToken: () => accessToken,
    getDeviceId: () => 'laptop',
    fetchImpl,
  });
  return { calls, fetchImpl };
}

it("readProjectSource returns which git host stores a project's code, or null if the request fails", async () => {
  // The id contains a slash to check that it is escaped in the URL, as `a%2Fb`. The provider is an
  // unknown one, which must be reported as null.
  const project = {
    id: 'a/b',
    name: 'Shop',
    source_provider: 'elsewhere',
    path: '/tmp/',
    repository_full_name: 'ada/shop',
  };
  const { calls, fetchImpl } = setup(() => Response.json(project));
  const source = { name: 'Shop', provider: null, path: '/tmp/', repository: 'ada/shop' };
  expect(await calls.readProjectSource('a/b')).toEqual(source);
  expect(fetchImpl).toHaveBeenCalledWith('http://cloud/projects/a%2Fb', expect.anything());
  // The fake still answers with project `a/b`, so a reply whose id differs from the requested one
  // counts as no answer.
  expect(await calls.readProjectSource('other')).toBeNull();

  // Changes the object that later answers are made from. `/tmp` then matches the stored `/tmp/`,
  // but `/` is another folder and gives null.
  project.source_provider = 'github';
  expect(await calls.getProjectSourceForPath('a/b', '/tmp')).toBe('github');
  expect(await calls.getProjectSourceForPath('a/b', '/')).toBeNull();
  // Covers a failed status and a successful reply whose body isn't JSON.
  for (const answer of [() => new Response('no', { status: 500 }), () => new Response('text')]) {
    expect(await setup(answer).calls.readProjectSource('a/b')).toBeNull();
  }
});

it('projects are listed only while the user is signed in', async () => {
  const { calls } = setup(() => Response.json([{ id: 'a', path: null }]));
  expect(await calls.listProjects()).toEqual([{ id: 'a', path: null }]);
  expect(calls.getCheckoutLinkAuth()).toEqual({ accessToken: token, accountId: 'ada' });
  const refused = setup(() => new Response('', { status: 503 }));
  await expect(refused.calls.listProjects()).rejects.toThrow(
    'Failed to refresh project access: 503',
  );
  // The reply would succeed, so the error can come only from the missing token.
  const nobody = setup(() => Response.json([]), null);
  await expect(nobody.calls.listProjects()).rejects.toThrow('Authentication required');
  expect(nobody.calls.getCheckoutLinkAuth()).toBeNull();
});
