import { GitHubRepositoryHttp, type ProviderRequest } from './http';

/**
 * Creates a GitHub client whose responses come from `getResponse`. If `getResponse` returns a number, the client
 * receives an error response with that status code.
 */
export function createGitHubClientWithResponses(
  getResponse: (path: string, request: ProviderRequest) => unknown,
  login = 'ada',
) {
  return new GitHubRepositoryHttp(
    {
      fullName: 'ada/shop',
      repositoryId: '7',
      providerLogin: login,
      credential: async () => 'ghu_token',
      signal: AbortSignal.timeout(60_000),
    },
    async (url, request) => {
      const response = getResponse(new URL(url).pathname.replace('/repos/ada/shop', ''), request);
      if (response instanceof Response) return response.clone();
      return typeof response === 'number'
        ? Response.json({ message: 'Branch not protected' }, { status: response })
        : Response.json(response);
    },
  );
}
