/*
 * Gives the desktop a client for pull requests and git access on a single checkout.
 * connectRepositoryApplication asks the backend to prepare a session, creates a RepositoryHost
 * around the same backend, and passes both to createRepositoryApplication, which builds the
 * client. Operations connect through the host when they are called, use the adapter of that
 * connection and reject truncated results where the adapter reports them. The client owns the
 * host, so callers must end with `close`.
 */
import { readGitSettingsFromEnvironment, withGitSettings } from '../../base/node/git';
import type { RepositoryOperationResult } from './pull-request-records';
import type { ListPullRequests } from './repository-adapter';
import type { GitHubCliPullRequest, RepositoryClient } from './repository-client';
import { getRepositoryName, readContext } from './repository-context';
import { RepositoryFailure, type RepositoryFailureCode } from './repository-failure';
import {
  type RepositoryConnection,
  RepositoryHost,
  type RepositoryHostOptions,
  type RepositoryPayload,
  type RepositoryRequest,
} from './repository-host';
import type { RequestFromCloud } from './repository-session';
import type { ProviderRecord } from './response-validation';

/**
 * Used for the conversation ID when the request doesn't contain one.
 */
export type RepositoryTarget =
  { kind: 'conversation'; conversation_id: string } | { kind: 'project'; project_id: string };

export interface RepositoryApplicationOptions {
  /** The path of the checkout. */
  root: string;
  /** The chat or project that the repository belongs to. */
  target: RepositoryTarget;
  /**
   * May lack a conversation ID, which is then derived from `target`.
   */
  request: Partial<RepositoryRequest>;
  backend: RequestFromCloud;
  /**
   * The two omitted options are set by connectRepositoryApplication, from `backend` and `root`.
   */
  host: Omit<RepositoryHostOptions, 'backendCall' | 'getRoot'>;
}

const STATES = ['open', 'closed', 'merged', 'all'];
/** Environment variables that contain the user's own access tokens. Git and `gh` must not use them. */
const TOKENS = ['GH_TOKEN', 'GITHUB_TOKEN', 'VOSTREL_FORGE_TOKEN'];

/** Matches the environment variables that contain git settings. */
const NUMBERED = /^GIT_CONFIG_(?:COUNT$|KEY_|VALUE_)/;

const notSupported = (message: string) => new RepositoryFailure('NOT_SUPPORTED', message);
const denied = (message: string) => new RepositoryFailure('ACCESS_DENIED', message);

/**
 * Fails on a truncated result, because callers couldn't tell a shortened list of pull requests or
 * comments from a complete one.
 */
function dataOf<Data>({ data, truncated }: RepositoryOperationResult<Data>): Data {
  if (!truncated) return data;
  throw notSupported('This product operation exceeds the output limit.');
}

/**
 * Returns a copy, so the environment that was passed in keeps its tokens.
 */
const withoutTokens = (env: NodeJS.ProcessEnv): NodeJS.ProcessEnv =>
  Object.fromEntries(Object.entries(env).filter(([name]) => !TOKENS.includes(name)));

/**
 * A missing side becomes an empty object, so reading its `ref` gives undefined and doesn't throw.
 */
const side = (pr: ProviderRecord, name: 'head' | 'base') => (pr[name] ?? {}) as ProviderRecord;

/** Takes a pull request from a host's REST API, and adds the properties that it would have in the output of `gh`. */
function addGitHubCliProperties(pr: ProviderRecord, repository: string): GitHubCliPullRequest {
  const { html_url, merged, merged_at, state, draft, mergeable, mergeable_state } = pr;
  const head = side(pr, 'head');
  // Stays UNKNOWN unless the host gave a real boolean. GitHub sends null while it is still working
  // out whether a pull request can be merged.
  let mergeability: GitHubCliPullRequest['mergeable'] = 'UNKNOWN';
  if (mergeable === true) mergeability = 'MERGEABLE';
  else if (mergeable === false) mergeability = 'CONFLICTING';
  // The original properties come first, so that the derived `state` and `mergeable` replace them.
  // A pull request with the state "closed" and a `merged_at` becomes "MERGED"; one that is just
  // "open" becomes "OPEN".
  return {
    ...pr,
    url: html_url,
    state: merged || merged_at ? 'MERGED' : String(state).toUpperCase(),
    isDraft: draft === true,
    baseRefName: side(pr, 'base').ref,
    headRefName: head.ref,
    headRefOid: head.sha,
    headRepository: { nameWithOwner: repository },
    headRepositoryOwner: { login: repository.split('/')[0] ?? '' },
    mergeable: mergeability,
    mergeStateStatus:
      typeof mergeable_state === 'string' ? mergeable_state.toUpperCase() : 'UNKNOWN',
  };
}

function createRepositoryApplication(
  root: string,
  host: RepositoryHost,
  payload: RepositoryPayload,
  request: RepositoryRequest,
): RepositoryClient {
  const context = readContext(payload);
  const repository = getRepositoryName(context);
  const connect = (kind?: 'findings') => host.connect(root, payload, request, kind);
  // Checks the role on the connection that the operation then uses, so a refused caller doesn't
  // reach the adapter.
  const connectAsHost = async (refusal: string): Promise<RepositoryConnection> => {
    const connection = await connect();
    if (connection.role !== 'host') throw denied(refusal);
    return connection;
  };

  // Sets `html_url` from the summary after copying the raw record, because addGitHubCliProperties
  // takes its `url` from there.
  async function raw(number: number): Promise<ProviderRecord> {
    const pullRequest = await client.read(number);
    return { ...pullRequest.raw, html_url: pullRequest.summary.url };
  }

  async function list({
    head,
    base,
    state = 'all',
    limit = 100,
  }: ListPullRequests = {}): Promise<ProviderRecord[]> {
    // The comparison is exact, so "OPEN" is refused.
    if (!STATES.includes(state)) {
      throw new RepositoryFailure('INVALID_ARGUMENT', 'Invalid PR state.');
    }
    const { adapter } = await connect();
    // Leaves out an empty head or base instead of passing it on: { head: 'fix', base: '' } becomes
    // { state: 'all', limit: 100, head: 'fix' }.
    const filter = { state, limit, ...(head && { head }), ...(base && { base }) };
    const records: ProviderRecord[] = [];
    // The listing only supplies the numbers; each full record is read one after another, in the
    // order of the listing. Thirty pull requests need thirty further reads, and one failed read
    // fails the whole list.
    for (const { pr_number } of dataOf(await adapter.listPullRequests(filter)).pull_requests) {
      records.push(await raw(pr_number));
    }
    return records;
  }

  const client: RepositoryClient = {
    repository,
    canonicalUrl: context.canonical_url,
    raw,
    list,
    createPullRequest: async (input) =>
      dataOf(await (await connect()).adapter.createPullRequest(input)),
    async updatePullRequest(input) {
      const { adapter } = await connectAsHost('Only the host may edit product pull requests.');
      return dataOf(await adapter.updatePullRequest(input));
    },
    async setPullRequestDraft(input) {
      const { adapter } = await connectAsHost('Only the host may change product drafts.');
      return dataOf(await adapter.setPullRequestDraft(input));
    },
    read: async (number) => (await connect()).adapter.readPullRequest(number),
    files: async (number) => (await connect()).adapter.readFiles(number),
    findings: async (number, body, commentId) =>
      (await connect('findings')).adapter.writeFindings(number, body, commentId),
    // Returns an empty array if the result has no comments.
    async comments(number) {
      const { adapter } = await connect();
      const result = await adapter.getPullRequest({ pr_number: number, include_comments: true });
      const { comments = [] } = dataOf(result);
      return comments.map(({ comment_id, body }) => ({ id: comment_id, body }));
    },
    // Needs a GitHub connection; `http` is null for other providers.
    async profile() {
      const { http } = await connect();
      if (http) return http.json('/user');
      throw notSupported('This provider has no GitHub profile.');
    },
    viewPullRequest: async (number) => addGitHubCliProperties(await raw(number), repository),
    listPullRequests: async (filter) =>
      (await list(filter)).map((pullRequest) => addGitHubCliProperties(pullRequest, repository)),
    // The method is checked before connecting, so an unsupported one has no effect on the
    // repository.
    async mergePullRequest(number, expected_head, method = 'squash') {
      if (method !== 'squash') throw notSupported('RepositoryClient supports squash merge.');
      const { adapter } = await connect();
      return dataOf(await adapter.mergePullRequest({ pr_number: number, expected_head }));
    },
    async managedTransport(wantedUrl, base = {}) {
      const { url, env } = await (await connect()).managedTransport(wantedUrl);
      // Git settings are numbered from 0 in the environment. Merged like other variables,
      // GIT_CONFIG_KEY_0 from `env` would overwrite the one from `base`, so they are taken out
      // here and added through withGitSettings.
      const credentialVariables = Object.entries(env).filter(([name]) => !NUMBERED.test(name));
      const together = { ...base, ...Object.fromEntries(credentialVariables) };
      // Tokens are removed last, so that they are dropped whether they came from `base` or from
      // the connection.
      return {
        url,
        env: withoutTokens(withGitSettings(together, readGitSettingsFromEnvironment(env))),
      };
    },
    environment: async (base = {}) =>
      withoutTokens({ ...base, ...(await (await connect()).environment()) }),
    close: () => host.dispose(),
  };
  return client;
}

/**
 * Errors with these codes keep their code but get a general message. Apart from
 * GITHUB_CONNECTION_REQUIRED, errors with other codes are passed on unchanged.
 */
const UNAVAILABLE: readonly RepositoryFailureCode[] = [
  'ACCESS_DENIED',
  'AUTHENTICATION_REQUIRED',
  'EXECUTION_UNAVAILABLE',
  'NOT_SUPPORTED',
];

/** Converts errors from the cloud service into repository errors. */
const withFailures =
  (backend: RequestFromCloud): RequestFromCloud =>
  async (phase, fields) => {
    try {
      // The `await` is needed: without it, a rejected promise would leave this function without
      // reaching the catch block.
      return await backend(phase, fields);
    } catch (error) {
      const { code } = error as { code?: unknown };
      if (code === 'GITHUB_CONNECTION_REQUIRED') {
        const message = 'Connect the host GitHub App before retrying.';
        throw new RepositoryFailure('CONNECTION_REQUIRED', message);
      }
      // `find` returns the code with its proper type, where `code` itself is unknown.
      const knownCode = UNAVAILABLE.find((candidate) => candidate === code);
      if (!knownCode) throw error;
      throw new RepositoryFailure(knownCode, 'The current repository request is unavailable.');
    }
  };

/** Opens a repository session for the desktop's own operations on a checkout. */
export async function connectRepositoryApplication({
  root,
  target,
  request,
  backend,
  host,
}: RepositoryApplicationOptions): Promise<RepositoryClient> {
  const callBackend = withFailures(backend);
  // Has to come before the host's work, because the answer is the payload that each later
  // connection uses. If it fails, no host is created.
  const preparedSession = (await callBackend('prepare')) as RepositoryPayload;
  // The ID that identifies the conversation in requests. For operations outside of a conversation, it is the project's
  // ID.
  const defaultConversationId =
    target.kind === 'conversation' ? target.conversation_id : `project:${target.project_id}`;
  const repositoryHost = new RepositoryHost({
    ...host,
    // The same backend serves every payload and request, since this client has just one target.
    backendCall: () => callBackend,
    getRoot: async () => root,
  });
  // `||` also replaces an empty ID. For the project "42" without a conversation, the result is
  // "project:42".
  const conversationId = request.conversationId || defaultConversationId;
  return createRepositoryApplication(root, repositoryHost, preparedSession, {
    ...request,
    conversationId,
  });
}
