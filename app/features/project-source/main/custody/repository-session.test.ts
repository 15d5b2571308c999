/*
 * Runs the resolver and its backend requests with fakes for the network, the account, the runtime
 * proof and the connector. The callbacks in `resolverWith` read `account`, `close`, `answer` and
 * `sent` only when they are called, so a test can change the account or the server's answer
 * between two steps. The tests then check what was sent, whether the session was closed, and
 * whether the caller gets null or an error.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { HostActionRequest } from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { RepositoryRuntimeProofResponse } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import { createGitHubCliTransport } from 'vostrel-sidecar-runtime/repository/gh/transport';
import type { RepositoryClient } from 'vostrel-sidecar-runtime/repository/repository-client';
import {
  closeRepositoryApplications,
  repositoryApplication,
  setRepositoryApplicationResolver,
  withRepositoryApplicationRequest,
} from './repository-application';
import {
  desktopRepositoryApplicationResolver,
  type RepositorySessionOptions,
} from './repository-session';

const proof = RepositoryRuntimeProofResponse.fromPartial({
  proof: 'proof',
  repositoryClientAvailable: true,
});

let account: string | null;
let close: () => Promise<void>;
/**
 * A function and not a stored response, because a response body can be read only once and some
 * tests send several requests.
 */
let answer: () => Response;
let sent: [url: string, init: RequestInit][];

beforeEach(() => {
  account = 'ada';
  close = vi.fn(async () => {});
  answer = () => Response.json({ repository_context: {} });
  sent = [];
});
afterEach(() => {
  vi.useRealTimers();
});

const resolverWith = (change: Partial<RepositorySessionOptions> = {}) =>
  desktopRepositoryApplicationResolver({
    host: {
      helperProgramPath: '',
      gitPath: 'git',
      githubTransport: createGitHubCliTransport({ resourceRoot: '/', executablePath: '/gh' }),
      certificateOf: async () => undefined,
    },
    apiBaseUrl: 'https://cloud.test',
    getAccountId: () => account,
    getAccessToken: async () => 'token',
    getRuntimeProof: async () => proof,
    projectId: async () => 'proj_0123456789ab',
    fetch: async (url, init) => {
      sent.push([String(url), init ?? {}]);
      return answer();
    },
    // Sends a `prepare` request before it returns, so a refused answer makes opening the session
    // fail, and an empty `sent` means that no connection was tried.
    connectRepositoryApplication: async ({ backend }) => {
      await backend('prepare');
      return { close } as unknown as RepositoryClient;
    },
    ...change,
  });

it('a repository session is assigned to the chat that requested the session, or to the project if no chat did', async () => {
  const resolve = resolverWith();
  await resolve('/shop');
  const [url, { body, headers, redirect }] = sent[0] ?? ['', {}];
  expect(url).toBe('https://cloud.test/agents/sidecar/runtimes/repository-session');
  expect(JSON.parse(String(body))).toEqual({
    target: { kind: 'project', project_id: 'proj_0123456789ab' },
    phase: 'prepare',
  });
  expect(headers).toMatchObject({
    'X-Vostrel-Runtime-Token': 'proof',
    'X-Vostrel-Repository-Protocol': 'cli-v1',
  });
  expect(redirect).toBe('error');

  // This request is no pull request read, so it gets no time limit and only sets the scope. Its
  // conversation ID then takes precedence over the project ID.
  const request = HostActionRequest.fromPartial({ conversationId: 'c' });
  await withRepositoryApplicationRequest(request, true, () => resolve('/shop'));
  expect(String(sent[1]?.[1].body)).toContain('"conversation_id":"c"');
  expect(await withRepositoryApplicationRequest(request, false, () => resolve('/shop'))).toBeNull();
  await closeRepositoryApplications();
});

it.each<[string, Partial<RepositorySessionOptions>]>([
  ['a folder without a project', { projectId: async () => null }],
  ['an agent runtime that isn’t ready', { getRuntimeProof: async () => null }],
  [
    'an agent runtime that doesn’t support sessions',
    { getRuntimeProof: async () => ({ ...proof, repositoryClientAvailable: false }) },
  ],
])('no repository session is opened for %s', async (_name, change) => {
  expect(await resolverWith(change)('/shop')).toBeNull();
  expect(sent).toEqual([]);
});

it('opening a repository session fails if the user switches to another Vostrel account or signs out', async () => {
  const resolve = resolverWith({
    // The resolver has already noted `ada` when this changes the account, so its comparison after
    // connecting fails and it closes the new session.
    connectRepositoryApplication: async () => {
      account = 'eve';
      return { close } as unknown as RepositoryClient;
    },
  });
  await expect(resolve('/shop')).rejects.toThrow('account changed');
  expect(close).toHaveBeenCalled();
  account = null;
  await expect(resolve('/shop')).rejects.toThrow('Sign in to Vostrel');
});

it('a repository session is closed after five minutes, even if it is still in use', async () => {
  // Must come before the session is opened, because the session's timer is created at that moment.
  vi.useFakeTimers();
  await resolverWith()('/shop');
  vi.advanceTimersByTime(299_999);
  expect(close).not.toHaveBeenCalled();
  // Reaches exactly 300,000 ms. The timer's callback calls `close` before its first wait, so no
  // `await` is needed here.
  vi.advanceTimersByTime(1);
  expect(close).toHaveBeenCalledTimes(1);
});

it('a new repository session is opened after a request of the previous one was refused', async () => {
  const connectRepositoryApplication: RepositorySessionOptions['connectRepositoryApplication'] =
    async ({ backend }) => {
      await backend('prepare');
      return { close, environment: () => backend('credential') } as unknown as RepositoryClient;
    };
  const uninstall = setRepositoryApplicationResolver(
    resolverWith({ connectRepositoryApplication }),
  );
  const session = await repositoryApplication('/shop');
  answer = () => Response.json({ detail: { code: 'REPOSITORY_UNAVAILABLE' } }, { status: 404 });
  // This refusal makes the cache forget only `/notes`. `/shop` still comes from the cache: opening
  // it again would get the same 404 and return null.
  expect(await repositoryApplication('/notes')).toBeNull();
  expect(await repositoryApplication('/shop')).not.toBeNull();
  answer = () => Response.json({ detail: { code: 'GITHUB_CONNECTION_REQUIRED' } }, { status: 409 });
  // The refused `credential` request removes `/shop` from the cache. The next call therefore opens
  // a new session, whose `prepare` request gets the 409 as well.
  await expect(session?.environment()).rejects.toThrow('Reconnect the Vostrel GitHub App');
  await expect(repositoryApplication('/shop')).rejects.toThrow('Reconnect the Vostrel GitHub App');
  // The resolver and the cached sessions belong to the imported module, so they would otherwise
  // remain for later tests.
  uninstall();
});

// The code in the body counts as well as the status: 401 has two messages, and a 404 without a
// code is an error, whereas `REPOSITORY_UNAVAILABLE` above gives null.
it.each<[number, object | null, string]>([
  [403, { detail: { code: 'ACCESS_DENIED' } }, 'This GitHub operation is not authorized.'],
  [401, { detail: { code: 'GITHUB_CONNECTION_REQUIRED' } }, 'Reconnect the Vostrel GitHub App'],
  [401, null, 'Sign in to Vostrel again'],
  [404, null, 'Update the Vostrel backend'],
  [500, null, 'could not be checked'],
])('a failed repository session explains the response status %i', async (status, body, message) => {
  answer = () => Response.json(body, { status });
  await expect(resolverWith()('/shop')).rejects.toThrow(message);
});
