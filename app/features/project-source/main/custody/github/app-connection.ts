/*
 * Connects an account with the GitHub App by sending requests to the cloud service, either through
 * a web page or with a device code. `connect` reads the status to choose between the two. Both
 * flows start a request, open GitHub's page, poll until the answer is no longer pending, and then
 * read the status again to confirm the result. A `check` function travels through each flow and
 * ends it if another Vostrel account signs in. The abort signal ends it as well, and a device code
 * that has been accepted is withdrawn on failure.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { createFence } from '../../../../../../base/common/fence';
import { getGitHubAddresses } from '../../../../../../base/common/github-addresses';
import { isRecord } from '../../../../../../base/common/is-record';
import { sendToCloud } from '../../../../../../base/node/cloud-request';
import {
  getGitHubDeviceActivationUrl,
  parseGitHubDeviceApproval,
} from '../../../contract/device-approval';
import type { GitHubDeviceApproval } from '../../../contract/github';
import {
  type GitHubBackend,
  type GitHubConnectionError,
  githubBackendRequest,
} from '../github-backend-request';
import { ACCOUNT_CHANGED } from './saved-connection';

/** The state of an account's connection through the GitHub App, as the cloud service stores it. */
export interface AppConnectionStatus {
  configured: boolean;
  connected: boolean;
  state: 'connected' | 'disconnected' | 'reconnect_required';
  /**
   * The login and the ID are certain to be present only if `connected` is true.
   */
  github_login?: string;
  github_user_id?: number;
  install_url?: string;
  /**
   * Only 'device' selects the device code. A missing or different value leads to the web page.
   */
  connection_mode?: string;
  revision?: unknown;
}

export interface AppConnectionOptions extends GitHubBackend {
  openUrl: (url: string) => Promise<void>;
  /** Shows the user the code that GitHub's page asks for. */
  onDeviceApproval: (approval: GitHubDeviceApproval) => void;
  /** Tests set this to skip the waits between requests. */
  wait?: (milliseconds: number, signal: AbortSignal) => Promise<unknown>;
}

const STATES = ['connected', 'disconnected', 'reconnect_required'];
const FLOW_ID = /^[A-Za-z0-9_-]{43}$/;
const WEB_INTERVAL_MS = 1500;
const CANCEL_TIMEOUT_MS = 5000;
/**
 * Used for matching, not for display: `poll` compares an error's message with it, so changing the
 * wording here alone changes which failures count as an outage.
 */
const CLOUD_AWAY = 'Could not reach Vostrel. Check your connection and try again.';
const NO_APP =
  'You have not registered a GitHub App yet. Vostrel’s README explains how. Until then, sign in with gh auth login.';
const INVALID = 'Vostrel returned an invalid GitHub connection.';

function recordOf(answer: unknown): Record<string, unknown> {
  if (!isRecord(answer)) throw new Error(INVALID);
  return answer;
}

/**
 * Validates the fields that the flows rely on, and returns the same object. A connected status
 * without a login or with an ID such as "7" is refused, while a disconnected one needs neither.
 * The remaining optional fields pass through unchecked.
 */
export function parseGitHubAppConnectionStatus(response: unknown): AppConnectionStatus {
  const status = recordOf(response);
  const { configured, connected, state, github_login, github_user_id } = status;
  const hasAccount = typeof github_login === 'string' && Number.isSafeInteger(github_user_id);
  const isValid =
    typeof configured === 'boolean' &&
    typeof connected === 'boolean' &&
    STATES.includes(String(state)) &&
    (!connected || hasAccount);
  if (!isValid) throw new Error(INVALID);
  return status as unknown as AppConnectionStatus;
}

/**
 * Both limits are inclusive, and fractions are allowed. With a limit of 60, the value 60 is kept,
 * but 0, 61 and "5" give null.
 */
const secondsOf = (value: unknown, most: number) =>
  typeof value === 'number' && value >= 1 && value <= most ? value : null;

/** Checks that an address is GitHub's own page for authorizing an App. */
function isAuthorizationUrl(address: string, host: string): boolean {
  // Compares the parsed parts, because a text comparison could be misled by the form of the
  // address. The origin covers the scheme, host and port but not a user name or password, so these
  // are checked separately. The query is left open because it carries the App's parameters.
  const url = URL.canParse(address) ? new URL(address) : null;
  return (
    url?.origin === `https://${host}` &&
    url.pathname === '/login/oauth/authorize' &&
    !url.username &&
    !url.password
  );
}

/** Connects the account with the GitHub App. The connection itself is stored by the cloud service. */
export class AppConnectionClient {
  constructor(private readonly options: AppConnectionOptions) {}

  async request(
    suffix = '',
    options: { method?: 'GET' | 'POST' | 'DELETE'; body?: unknown; signal?: AbortSignal } = {},
  ): Promise<Record<string, unknown>> {
    const route = `/github/connection${suffix}`;
    return recordOf(await githubBackendRequest(this.options, route, options));
  }

  status = async (signal?: AbortSignal): Promise<AppConnectionStatus> =>
    parseGitHubAppConnectionStatus(await this.request('', { signal }));

  /** Connects the App, and waits until the user has authorized it on GitHub's page. */
  async connect(signal: AbortSignal): Promise<AppConnectionStatus> {
    // Remembers the account before the first request, so that a switch during any later step is
    // noticed at the next `check`.
    const isSame = createFence(this.options.getAccountId);
    const check = () => {
      if (!isSame()) throw new Error(ACCOUNT_CHANGED);
    };
    const { configured, connection_mode } = await this.status(signal);
    check();
    if (!configured) throw new Error(NO_APP);
    return connection_mode === 'device'
      ? this.connectDevice(signal, check)
      : this.connectByPage(signal, check);
  }

  private post = (suffix: string, body: object, signal: AbortSignal) =>
    this.request(suffix, { method: 'POST', body, signal });

  private wait(milliseconds: number, signal: AbortSignal): Promise<unknown> {
    return this.options.wait?.(milliseconds, signal) ?? delay(milliseconds, undefined, { signal });
  }

  private async confirm(signal: AbortSignal): Promise<AppConnectionStatus> {
    const status = await this.status(signal);
    // An abort during the last request must win over a success that arrives with it.
    signal.throwIfAborted();
    if (status.connected) return status;
    throw new Error('GitHub disconnected before authorization completed. Connect again.');
  }

  private async connectByPage(signal: AbortSignal, check: () => void) {
    const { authorization_url, flow_id } = await this.post('/start', {}, signal);
    if (typeof authorization_url !== 'string' || !FLOW_ID.test(String(flow_id))) {
      throw new Error('Vostrel returned an invalid GitHub authorization request.');
    }
    if (!isAuthorizationUrl(authorization_url, getGitHubAddresses(process.env).host)) {
      throw new Error('Vostrel returned an invalid GitHub authorization URL.');
    }
    await this.options.openUrl(authorization_url);
    // Has no deadline of its own. It ends when an answer is no longer pending, a request fails,
    // the account changes or the signal is aborted.
    for (;;) {
      await this.wait(WEB_INTERVAL_MS, signal);
      check();
      const { pending, connected, error } = await this.post('/complete', { flow_id }, signal);
      if (pending === true) continue;
      if (connected === true && !error) return this.confirm(signal);
      const isUnavailable = isRecord(error) && error.code === 'SERVICE_UNAVAILABLE';
      throw new Error(
        isUnavailable
          ? 'GitHub authorization is temporarily unavailable. Retry shortly.'
          : 'GitHub authorization was cancelled or failed. Connect again.',
      );
    }
  }

  private async connectDevice(signal: AbortSignal, check: () => void) {
    const { getAccessToken, onDeviceApproval, openUrl } = this.options;
    // Fetched before the code is requested, so that the code can be withdrawn with this account's
    // token even after a switch.
    const accessToken = await getAccessToken();
    check();
    if (!accessToken) throw new Error(ACCOUNT_CHANGED);
    const answer = await this.post('/device/start', {}, signal);
    const { host } = getGitHubAddresses(process.env);
    const { flow_id, user_code, verification_uri, expires_in } = answer;
    const approval = parseGitHubDeviceApproval(
      { userCode: user_code, verificationUrl: verification_uri, expiresIn: expires_in },
      host,
    );
    const interval = secondsOf(answer.interval, 60);
    // Thrown before the `try`, so an answer that fails these checks doesn't lead to a withdrawal.
    if (!approval || !interval || typeof flow_id !== 'string' || !FLOW_ID.test(flow_id)) {
      throw new Error('Vostrel returned an invalid GitHub approval request.');
    }
    try {
      check();
      onDeviceApproval(approval);
      await openUrl(getGitHubDeviceActivationUrl(host));
      await this.untilApproved({ flow_id, interval, seconds: approval.expiresIn }, signal, check);
      // The `await` is needed here: without it, a failed confirmation would skip the `catch` and
      // the code wouldn't be withdrawn.
      return await this.confirm(signal);
    } catch (error) {
      await this.withdraw(flow_id, accessToken);
      throw error;
    }
  }

  private async untilApproved(
    { flow_id, interval, seconds }: { flow_id: string; interval: number; seconds: number },
    signal: AbortSignal,
    check: () => void,
  ): Promise<void> {
    const deadline = Date.now() + seconds * 1000;
    const hasExpired = () => Date.now() >= deadline;
    let secondsToNextPoll = interval;
    while (!hasExpired()) {
      // Cuts the last wait at the deadline. If 195 seconds remain and the service asks for 400,
      // this waits 195, and the loop then ends without another poll.
      await this.wait(Math.min(secondsToNextPoll * 1000, deadline - Date.now()), signal);
      check();
      if (hasExpired()) break;
      const { pending, connected, retry_after } = await this.poll(flow_id, signal);
      if (pending !== true) {
        if (connected === true) return;
        throw new Error('GitHub approval was denied or expired. Connect again.');
      }
      const isValidDelay = Number.isInteger(retry_after) && Number(retry_after) >= 1;
      // A requested delay applies to the next poll only. Without a valid one, the wait returns to
      // the original interval.
      secondsToNextPoll = isValidDelay ? Number(retry_after) : interval;
    }
    throw new Error('GitHub approval expired. Connect again.');
  }

  /**
   * Turns a rate limit that names a delay into a pending answer, so that the loop simply waits
   * longer. A rate limit without a delay ends the flow like an outage, and unrelated errors pass
   * through unchanged.
   */
  private async poll(flow_id: string, signal: AbortSignal): Promise<Record<string, unknown>> {
    try {
      return await this.post('/device/poll', { flow_id }, signal);
    } catch (error) {
      const { code, retryAfter, message } = error as Partial<GitHubConnectionError>;
      const isThrottled = code === 'GITHUB_DEVICE_THROTTLED';
      if (isThrottled && retryAfter) return { pending: true, retry_after: retryAfter };
      const isUnavailable = isThrottled || code === 'SERVICE_UNAVAILABLE' || message === CLOUD_AWAY;
      throw isUnavailable
        ? new Error('GitHub approval could not be checked. Connect again for a new code.')
        : error;
    }
  }

  /** Withdraws the device code, so that it can't be used any more. */
  private async withdraw(flow_id: string, accessToken: string): Promise<void> {
    const options = {
      method: 'POST' as const,
      body: { flow_id },
      accessToken,
      redirect: 'error' as const,
      timeoutMs: CANCEL_TIMEOUT_MS,
    };
    const { apiBaseUrl, fetch } = this.options;
    // Sends the given token directly instead of using `request`, because another account may have
    // signed in by now. A failure is ignored so that the caller still gets the error that ended
    // the flow.
    await sendToCloud(apiBaseUrl, '/github/connection/device/cancel', options, fetch).catch(
      () => {},
    );
  }
}
