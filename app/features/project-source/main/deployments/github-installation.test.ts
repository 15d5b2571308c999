/*
 * Tests `prepareGithubDeployment` over real HTTP against a small local server in place of the
 * cloud service. Each test fills `answers`, which the server uses up one per request, and then
 * checks the result and the calls of `openExternal`. A poll interval of 1 ms keeps the waiting
 * short.
 */
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { prepareGithubDeployment } from './github-installation';

const PAGE = 'https://github.com/apps/vostrel/installations/new';
const away = { enabled: true, installed: false, install_url: PAGE };
const ready = { enabled: true, installed: true };

let answers: { status?: number; body: object }[] = [];
const server = createServer((_request, response) => {
  // Once the queue is empty, the App counts as not installed, so polling would go on until it is
  // canceled.
  const { status = 200, body } = answers.shift() ?? { body: away };
  response.writeHead(status).end(JSON.stringify(body));
});
const openExternal = vi.fn(async (_url: string) => {});

// Port 0 lets the system pick a free port. `prepare` can read it only after the server is
// listening.
beforeAll(() => once(server.listen(0, '127.0.0.1'), 'listening'));
afterAll(() => void server.close());
beforeEach(() => void openExternal.mockClear());

const prepare = (repositoryFullName = 'ada/shop', signal?: AbortSignal) =>
  prepareGithubDeployment(
    { projectId: 'proj_1', repositoryFullName },
    {
      apiBaseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
      getAccessToken: async () => 'token',
      openExternal,
      installationPollIntervalMs: 1,
    },
    signal,
  );

it("publishing opens the GitHub App's installation page, and waits until the App is installed", async () => {
  answers = [{ body: ready }];
  expect(await prepare()).toEqual({ success: true });
  expect(openExternal).not.toHaveBeenCalled();
  // The first answer opens the page, the second keeps the loop waiting, and the third ends it. The
  // page must not open again for the second.
  answers = [{ body: away }, { body: away }, { body: ready }];
  expect(await prepare()).toEqual({ success: true });
  expect(openExternal).toHaveBeenCalledExactlyOnceWith(PAGE);
});

it.each([
  [{ body: { ...away, install_url: `${PAGE}?next=x` } }, 'GITHUB_APP_INSTALLATION_UNAVAILABLE'],
  [{ body: { enabled: false } }, undefined],
  [{ status: 403, body: { detail: 'Not yours.' } }, undefined],
])(
  "preparing a deployment doesn't open the GitHub App's installation page if the cloud service responds with %j",
  async (answer, code) => {
    answers = [answer];
    // Without an expected code, the spread adds nothing and just `success` is compared.
    expect(await prepare()).toMatchObject({ success: false, ...(code && { code }) });
    expect(openExternal).not.toHaveBeenCalled();
  },
);

it('waiting for the GitHub App ends at once for an invalid repository name, or when it is canceled', async () => {
  answers = [];
  expect(await prepare('a/b/c')).toMatchObject({ code: 'INVALID_GITHUB_SOURCE' });
  const cancel = new AbortController();
  // Cancels after the first check, while the page is being opened, so that the wait before the
  // next poll is what ends.
  openExternal.mockImplementationOnce(async () => cancel.abort());
  expect(await prepare('ada/shop', cancel.signal)).toEqual({
    success: false,
    error: 'Deployment request was cancelled.',
  });
});
