/*
 * Pins down how the GitHub client guards a repository: which paths it refuses, which error code
 * each HTTP status becomes for reads and writes, and how it reports a truncated body. Responses
 * come from callbacks, so no test reaches the network.
 */
import { describe, expect, it } from 'vitest';
import { createGitHubClientWithResponses } from './github-client-fixture';

describe('GitHubRepositoryHttp', () => {
  it.each(['/repos/ada/shop/../other', '/repos/ada/shopping', '/users/eve', '/repos/ada/shop#a'])(
    'refuses to send a request to %s, which is outside of the repository',
    async (path) => {
      // The callback would answer successfully, so a rejection can only come from the path check
      // that runs before sending.
      await expect(createGitHubClientWithResponses(() => ({})).json(path)).rejects.toMatchObject({
        code: 'ACCESS_DENIED',
      });
    },
  );

  it.each<[string, number, string, string | undefined]>([
    ['GET', 401, 'CONNECTION_REQUIRED', undefined],
    ['GET', 302, 'SERVICE_UNAVAILABLE', undefined],
    ['GET', 429, 'RATE_LIMITED', undefined],
    ['PATCH', 422, 'INVALID_ARGUMENT', 'not_started'],
    ['PATCH', 404, 'ACCESS_DENIED', 'not_started'],
    ['PATCH', 302, 'OUTCOME_UNKNOWN', 'unknown'],
    ['PATCH', 502, 'OUTCOME_UNKNOWN', 'unknown'],
  ])(
    'sends a %s request, and if the response has the status %i, throws the error %s',
    async (method, status, code, outcome) => {
      // A number makes the fixture answer with that status.
      const http = createGitHubClientWithResponses(() => status);
      // Reads expect an empty detail, which still matches errors that carry more, such as
      // `retryable` for 429.
      const detail = outcome ? { outcome } : {};
      await expect(http.json('/repos/ada/shop', method)).rejects.toMatchObject({ code, detail });
    },
  );

  it('reports that the response is incomplete if GitHub’s answer about a protected branch is cut off', async () => {
    // The status is 200, so the failure arises only when the body is parsed.
    const http = createGitHubClientWithResponses(() => new Response('[{"type":'));
    for (const reading of [http.branchRules('main', ''), http.classicProtection('main')]) {
      await expect(reading).rejects.toMatchObject({
        code: 'SERVICE_UNAVAILABLE',
        message: 'The provider response is incomplete.',
      });
    }
  });
});
