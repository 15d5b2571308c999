import { z } from 'zod';
import { CloudError } from '../service-module';
import type { GitHubAppSettings } from './github-app';

const TIMEOUT_MS = 15_000;
const DEVICE_GRANT = 'urn:ietf:params:oauth:grant-type:device_code';
const MOST_SECONDS_BETWEEN_QUESTIONS = 60;

export interface GitHubTokens {
  accessToken: string;
  /** The token with which a new access token can be requested. Missing if the GitHub App's tokens never expire. */
  refreshToken?: string;
  /**
   * When the access token expires, in milliseconds since the epoch. Null if it never does, or if the time is unknown.
   */
  expiresAt: number | null;
}

export interface GitHubUser {
  id: number;
  login: string;
}

export type DeviceAnswer =
  | { kind: 'pending'; secondsToWait?: number }
  | { kind: 'refused' }
  | { kind: 'approved'; tokens: GitHubTokens };

const grant = z.object({
  access_token: z.string().min(1),
  refresh_token: z.string().min(1).optional(),
  expires_in: z.coerce.number().positive().optional(),
});
const refusal = z.object({ error: z.string(), interval: z.coerce.number().optional() });
const deviceCode = z.object({
  device_code: z.string().min(1),
  user_code: z.string().min(1),
  expires_in: z.coerce.number().positive(),
  interval: z.coerce.number().positive().catch(5),
});
const user = z.object({ id: z.number(), login: z.string() });
const repository = z.object({
  id: z.number(),
  full_name: z.string(),
  permissions: z.object({ push: z.boolean() }).optional(),
});

export type GitHubRepository = z.output<typeof repository>;

const unavailable = (reason: unknown) => {
  console.error('[cloud] A request to GitHub failed:', reason);
  return new CloudError(
    503,
    'SERVICE_UNAVAILABLE',
    'GitHub could not be reached. Try again in a moment.',
    true,
  );
};

/**
 * Returns an error's code or name for the log. Leaves out GitHub's message, which may contain secrets from the request.
 */
const reasonOf = (error: unknown) =>
  error instanceof Error ? ((error.cause as { code?: string })?.code ?? error.name) : 'unknown';

/** Creates the client for GitHub's API. It sends requests as the GitHub App and on behalf of its users. */
export function createGitHubClient(
  { clientId, loginUrl, apiUrl }: GitHubAppSettings,
  now: () => number,
) {
  async function send(url: string, options: RequestInit): Promise<Response> {
    const signal = AbortSignal.timeout(TIMEOUT_MS);
    const response = await fetch(url, { signal, ...options }).catch((error) => {
      throw unavailable(reasonOf(error));
    });
    if (response.status >= 500 || response.status === 429) throw unavailable(response.status);
    return response;
  }

  const readJson = (response: Response): Promise<unknown> =>
    response.json().catch(() => {
      throw unavailable('no JSON');
    });

  async function signIn(path: string, fields: Record<string, string>): Promise<unknown> {
    const response = await send(`${loginUrl}${path}`, {
      method: 'POST',
      headers: { Accept: 'application/json' },
      body: new URLSearchParams({ client_id: clientId, ...fields }),
      redirect: 'error',
    });
    return readJson(response);
  }

  /** GitHub refuses some requests with a success status, so only the content shows whether there are tokens. */
  function readGrant(answer: unknown): GitHubTokens | null {
    const { success, data } = grant.safeParse(answer);
    if (!success) return null;
    const { access_token, refresh_token, expires_in } = data;
    return {
      accessToken: access_token,
      ...(refresh_token && { refreshToken: refresh_token }),
      expiresAt: expires_in ? now() + expires_in * 1000 : null,
    };
  }

  const callApi = (path: string, token: string) =>
    send(apiUrl + path, {
      headers: { Authorization: `Bearer ${token}`, Accept: 'application/vnd.github+json' },
    });

  return {
    async startDevice() {
      const answer = await signIn('/login/device/code', {});
      const { success, data } = deviceCode.safeParse(answer);
      if (success) return data;
      const reason = refusal.safeParse(answer).data?.error ?? 'another answer';
      if (reason === 'device_flow_disabled') {
        throw new CloudError(
          409,
          'GITHUB_DEVICE_FLOW_DISABLED',
          'Your GitHub App does not allow device flow. Enable it in the App’s settings on GitHub.',
        );
      }
      throw unavailable(`${reason}. Check the client ID of the GitHub App.`);
    },

    async askDevice(code: string): Promise<DeviceAnswer> {
      const fields = { device_code: code, grant_type: DEVICE_GRANT };
      const answer = await signIn('/login/oauth/access_token', fields);
      const tokens = readGrant(answer);
      if (tokens) return { kind: 'approved', tokens };
      const { error, interval } = refusal.safeParse(answer).data ?? {};
      if (error !== 'authorization_pending' && error !== 'slow_down') return { kind: 'refused' };
      const isValid = interval && interval <= MOST_SECONDS_BETWEEN_QUESTIONS;
      return { kind: 'pending', ...(isValid && { secondsToWait: Math.ceil(interval) }) };
    },

    /**
     * Exchanges a refresh token for new tokens, which makes the old ones invalid. Returns null if GitHub refuses the
     * refresh token.
     */
    async renew(refreshToken: string): Promise<GitHubTokens | null> {
      const fields = { grant_type: 'refresh_token', refresh_token: refreshToken };
      const answer = await signIn('/login/oauth/access_token', fields);
      const tokens = readGrant(answer);
      if (!tokens && !refusal.safeParse(answer).success) throw unavailable('another answer');
      return tokens;
    },

    /** Returns the user to whom a token belongs, or null if GitHub no longer accepts the token. */
    async user(token: string): Promise<GitHubUser | null> {
      const response = await callApi('/user', token);
      if (response.status === 401) return null;
      const { success, data } = user.safeParse(await readJson(response));
      if (!response.ok || !success) throw unavailable(response.status);
      return data;
    },

    /**
     * Returns a repository, "signed-out" if GitHub no longer accepts the token, or null if the App has no access to the
     * repository.
     */
    async repository(
      token: string,
      fullName: string,
    ): Promise<GitHubRepository | 'signed-out' | null> {
      const response = await callApi(`/repos/${fullName}`, token);
      if (response.status === 401) return 'signed-out';
      if (response.headers.get('x-ratelimit-remaining') === '0' && !response.ok) {
        throw unavailable('too many requests');
      }
      if (!response.ok) return null;
      const { success, data } = repository.safeParse(await readJson(response));
      if (!success) throw unavailable('another answer');
      return data;
    },
  };
}

export type GitHubClient = ReturnType<typeof createGitHubClient>;
