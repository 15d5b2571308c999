/*
 * Carries out pull request operations for a managed checkout over one of two routes. `ask` prefers
 * the repository application's client for the checkout's root and otherwise posts the request to
 * the cloud with the user's access token. Both routes return unchecked data, so `read` and `list`
 * validate it before handing out records. `find` and `findMerged` build on `list` and rely on its
 * order to pick the newest match.
 */
import type { ManagedPullRequestAction } from 'vostrel-sidecar-runtime/repository/managed/actions';
import type { RepositoryClient } from 'vostrel-sidecar-runtime/repository/repository-client';
import type { ProviderRecord } from 'vostrel-sidecar-runtime/repository/response-validation';
import { isRecord } from '../../../../../base/common/is-record';
import { sendToCloud } from '../../../../../base/node/cloud-request';
import type { PullRequestInfo } from '../../contract/pull-requests';
import type { ManagedCheckout } from '../custody/managed-checkout';
import {
  repositoryApplication,
  repositoryApplicationSignal,
} from '../custody/repository-application';
import { convertVostrelGitPr, matchesPr, type PullRequestTarget } from './managed-pull-request';

export interface ManagedHostOptions {
  apiBaseUrl: string;
  /**
   * Called for each request that goes to the cloud. Null or an empty token makes the request fail
   * with a prompt to sign in.
   */
  getAccessToken: () => Promise<string | null>;
}

/**
 * An action added here also needs a case in `askClient`, whose switch has no default and would
 * resolve to undefined.
 */
type Request = Extract<
  ManagedPullRequestAction,
  {
    action:
      | 'find'
      | 'get'
      | 'create'
      | 'edit'
      | 'files.list'
      | 'comments.list'
      | 'comments.upsert'
      | 'merge';
  }
>;

/**
 * Applies to the cloud route only.
 */
const FORGE_PR_REQUEST_TIMEOUT_MS = 30_000;

/** Sends a request through the checkout's repository session. */
async function askClient(client: RepositoryClient, request: Request): Promise<unknown> {
  switch (request.action) {
    case 'find': {
      const { head, base, state } = request;
      const isOpen = state === 'open';
      // Sends `state` only for open pull requests. For `closed`, all states are requested and the
      // open ones are dropped below, so merged ones remain.
      const listed = await client.list({ head, base, limit: 200, ...(isOpen && { state }) });
      // Filters a complete list, because `client.list` leaves out merged pull requests if `state` is `closed`.
      return isOpen ? listed : listed.filter((pr) => pr.state !== 'open');
    }
    case 'get':
      return client.raw(request.number);
    case 'create': {
      // Takes `action` out, so that only the pull request's own fields reach the client.
      const { action: _, ...input } = request;
      const created = await client.createPullRequest(input);
      // Reads the new pull request back, so that creating answers with the same kind of record as
      // `get`.
      return client.raw(created.pr_number);
    }
    case 'edit': {
      // The client expects the number as `pr_number`, so it is separated from the fields to
      // change.
      const { action: _, number, ...change } = request;
      await client.updatePullRequest({ pr_number: number, ...change });
      return client.raw(number);
    }
    case 'files.list':
      return client.files(request.number);
    case 'comments.list':
      return client.comments(request.number);
    case 'comments.upsert':
      return client.findings(request.number, request.body, request.comment_id);
    case 'merge':
      return client.mergePullRequest(request.number, request.expected_head, request.method);
  }
}

/** Sends requests about a project's pull requests to Vostrel Git. */
export class ManagedHostClient {
  constructor(
    readonly checkout: ManagedCheckout,
    private readonly options: ManagedHostOptions,
  ) {}

  /**
   * Throws if the operation was already cancelled, before a client or token is requested. The same
   * signal is passed on to the cloud request.
   */
  async ask(request: Request): Promise<unknown> {
    const signal = repositoryApplicationSignal();
    signal?.throwIfAborted();
    const client = await repositoryApplication(this.checkout.root);
    // The client serves this one request and is closed whether it succeeds or fails.
    if (client) return askClient(client, request).finally(() => client.close());

    const accessToken = await this.options.getAccessToken();
    if (!accessToken) throw new Error('Sign in before using managed pull requests.');
    const response = await sendToCloud(this.options.apiBaseUrl, '/forge/pull-requests', {
      method: 'POST',
      redirect: 'error',
      accessToken,
      signal,
      body: { project_id: this.checkout.projectId, ...request },
      timeoutMs: FORGE_PR_REQUEST_TIMEOUT_MS,
    }).catch(() => {
      // A cancellation keeps its own reason. Other errors from sending are replaced by the general
      // message below.
      signal?.throwIfAborted();
      throw new Error('Vostrel Git pull request service is unavailable. Try again.');
    });
    if (!response.ok) throw new Error('Vostrel Git did not complete the pull request operation.');
    // Replaces the parsing error if the body isn't valid JSON. Valid JSON of the wrong shape
    // passes, and is left to the callers to check.
    return response.json().catch(() => {
      throw new Error('Vostrel Git returned an invalid pull request response. Try again.');
    });
  }

  /**
   * Rejects an answer for another pull request. The comparison is strict, so a record whose number
   * is the string "12" doesn't match 12.
   */
  async read(number: number): Promise<ProviderRecord> {
    const pr = await this.ask({ action: 'get', number });
    if (isRecord(pr) && pr.number === number) return pr;
    throw new Error('Vostrel Git returned a different pull request.');
  }

  /** Returns the branch's newest pull request with this state, or null. */
  async find(
    target: PullRequestTarget,
    state: 'open' | 'closed' = 'open',
  ): Promise<ProviderRecord | null> {
    // The default applies to an empty list, which gives null.
    const [newestPr = null] = await this.list(target, state);
    return newestPr;
  }

  /** Returns the branch's newest pull request that was merged, or null. */
  async findMerged(target: PullRequestTarget): Promise<PullRequestInfo | null> {
    // The `closed` list also holds pull requests that were closed without merging. Records are
    // converted first because the `MERGED` state is checked on the converted form, so a closed one
    // followed by a merged one gives the second.
    const closedPrs = await this.list(target, 'closed');
    const pullRequests = closedPrs.map((pr) => convertVostrelGitPr(pr, target.repository));
    return pullRequests.find(({ state }) => state === 'MERGED') ?? null;
  }

  /** Lists the branch's pull requests, starting with the newest. */
  private async list(
    target: PullRequestTarget,
    state: 'open' | 'closed',
  ): Promise<ProviderRecord[]> {
    const { branch: head, base } = target;
    const listed = await this.ask({ action: 'find', head, base, state });
    if (!Array.isArray(listed))
      throw new Error('Vostrel Git returned an invalid pull request list.');
    // Checks the records against the target again instead of relying on the query alone. Filtering
    // keeps the order that `find` and `findMerged` depend on.
    return listed.filter((pr) => matchesPr(pr, target));
  }
}
