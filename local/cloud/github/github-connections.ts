import { randomUUID } from 'node:crypto';
import { SharedFlights } from '../../../base/common/single-flight';
import { decryptText, encryptText } from '../encrypted-text';
import { type CloudContext, CloudError } from '../service-module';
import { createPreparedStatementFactory } from '../statements';
import type { GitHubAppSettings } from './github-app';
import type { GitHubClient, GitHubTokens, GitHubUser } from './github-client';

interface ConnectionRow {
  account_id: string;
  /** Changes each time the user connects GitHub. */
  revision: string;
  client_id: string;
  github_user_id: number;
  github_login: string;
  /** The encrypted tokens as JSON, or null if GitHub no longer accepts them. */
  tokens: string | null;
}

/**
 * Clients are told that a token expires 10 minutes before it really does. They no longer use the token in these last
 * minutes, so the service can replace it without interrupting them.
 */
const EXPIRY_MARGIN_MS = 10 * 60_000;
/**
 * How long the service avoids renewing a token after a client has received it. Renewing the token would invalidate the
 * client's copy.
 */
const MIN_TIME_BEFORE_RENEWAL_MS = 2 * 60_000;
/**
 * The service reports at least this validity for each token, because clients refuse tokens that expire within a minute.
 */
const MIN_REPORTED_VALIDITY_MS = 75_000;
const VALIDITY_WITHOUT_EXPIRY_MS = 60 * 60_000;

export const createGitHubConnectionRequiredError = () =>
  new CloudError(
    409,
    'GITHUB_CONNECTION_REQUIRED',
    'GitHub is not connected. Connect it in Settings > Code Backup.',
  );

/** Manages the accounts' connections with GitHub through the user's own GitHub App. */
export function createGitHubConnectionManager(
  { database, keyFor, now }: CloudContext,
  app: GitHubAppSettings,
  github: Pick<GitHubClient, 'renew' | 'user'>,
) {
  const key = keyFor('github-tokens');
  const { one, run } = createPreparedStatementFactory(database);
  const read = one<ConnectionRow>('SELECT * FROM github_connections WHERE account_id = ?');
  const write = run(
    `INSERT OR REPLACE INTO github_connections
       (account_id, revision, client_id, github_user_id, github_login, tokens) VALUES (?, ?, ?, ?, ?, ?)`,
  );
  const replaceTokens = run(
    'UPDATE github_connections SET tokens = ? WHERE account_id = ? AND tokens = ?',
  );
  const remove = run('DELETE FROM github_connections WHERE account_id = ?');
  const renewals = new SharedFlights<void>();
  /** When each account's token was last sent to a client. */
  const lastGivenOutAt = new Map<string, number>();

  const seal = (accountId: string, tokens: GitHubTokens) =>
    encryptText(key, accountId, JSON.stringify(tokens));

  /** Returns the stored tokens, or null if the user has to connect again. */
  function tokensOf({ account_id, client_id, tokens }: ConnectionRow): GitHubTokens | null {
    const text = client_id === app.clientId && tokens && decryptText(key, account_id, tokens);
    return text ? JSON.parse(text) : null;
  }

  function needsRenewal(accountId: string, { expiresAt }: GitHubTokens): boolean {
    if (expiresAt === null) return false;
    const isInUse = now() < (lastGivenOutAt.get(accountId) ?? 0) + MIN_TIME_BEFORE_RENEWAL_MS;
    const remainingMs = expiresAt - now();
    return remainingMs <= (isInUse ? MIN_TIME_BEFORE_RENEWAL_MS : EXPIRY_MARGIN_MS);
  }

  /** Renews a GitHub sign-in that has expired or soon will. If GitHub refuses, the user has to connect again. */
  async function renew(row: ConnectionRow, { refreshToken }: GitHubTokens): Promise<void> {
    const renewed = refreshToken ? await github.renew(refreshToken) : null;
    // Stores the renewed tokens only if the old ones are still stored, because the user may have reconnected or
    // disconnected in the meantime.
    replaceTokens(renewed && seal(row.account_id, renewed), row.account_id, row.tokens);
  }

  return {
    revision: (accountId: string) => read(accountId)?.revision ?? null,
    disconnect: (accountId: string) => void remove(accountId),

    status(accountId: string) {
      const row = read(accountId);
      const isConnected = row !== null && tokensOf(row) !== null;
      const stateWithoutTokens = row ? 'reconnect_required' : 'disconnected';
      return {
        configured: true,
        connected: isConnected,
        state: isConnected ? 'connected' : stateWithoutTokens,
        connection_mode: 'device',
        ...(isConnected && { github_login: row.github_login, github_user_id: row.github_user_id }),
        ...(app.installUrl && { install_url: app.installUrl }),
        revision: row?.revision ?? null,
      };
    },

    /**
     * Connects an account with a GitHub user. Returns false if GitHub refuses the token, or if the user has canceled
     * the sign-in.
     */
    async connect(
      accountId: string,
      tokens: GitHubTokens,
      isCurrent: () => boolean,
    ): Promise<boolean> {
      const user: GitHubUser | null = await github.user(tokens.accessToken);
      if (!user || !isCurrent()) return false;
      const sealed = seal(accountId, tokens);
      write(accountId, randomUUID(), app.clientId, user.id, user.login, sealed);
      lastGivenOutAt.delete(accountId);
      return true;
    },

    /**
     * Returns an account's token, and renews it first if it is about to expire. Throws an error if the user has to
     * connect GitHub first.
     */
    async credential(accountId: string) {
      const connection = read(accountId);
      const currentTokens = connection && tokensOf(connection);
      if (currentTokens && needsRenewal(accountId, currentTokens))
        await renewals.run(accountId, () => renew(connection, currentTokens));
      const row = read(accountId);
      const tokens = row && tokensOf(row);
      if (!tokens) throw createGitHubConnectionRequiredError();
      lastGivenOutAt.set(accountId, now());
      const { accessToken, expiresAt } = tokens;
      const reportedExpiry =
        expiresAt === null
          ? now() + VALIDITY_WITHOUT_EXPIRY_MS
          : Math.max(expiresAt - EXPIRY_MARGIN_MS, now() + MIN_REPORTED_VALIDITY_MS);
      return {
        token: accessToken,
        expires_at: new Date(reportedExpiry).toISOString(),
        github_user_id: row.github_user_id,
        github_login: row.github_login,
        /** Deletes a token that GitHub has refused. The user then has to connect again. */
        refuse: () => void replaceTokens(null, accountId, row.tokens),
      };
    },
  };
}

export type GitHubConnectionManager = ReturnType<typeof createGitHubConnectionManager>;
