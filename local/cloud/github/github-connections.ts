import { randomUUID } from 'node:crypto';
import { SharedFlights } from '../../../base/common/single-flight';
import { type CloudContext, CloudError } from '../service-module';
import { decryptText, encryptText } from '../encrypted-text';
import { createStatements } from '../statements';
import type { GitHubClient, GitHubTokens, GitHubUser } from './github-client';
import type { GitHubApp } from './github-app';

interface ConnectionRow {
  account_id: string;
  /** Another after each sign-in. */
  revision: string;
  client_id: string;
  github_user_id: number;
  github_login: string;
  /** Sealed JSON of the tokens; null once GitHub takes them no more. */
  tokens: string | null;
}

/** Renewing ends the old token at once, while whoever was given it may still use it. */
const TOLD_EARLIER_MS = 10 * 60_000;
/** Whoever was given a token just before that is at work with it for as long. */
const IN_USE_MS = 2 * 60_000;
/** Nobody takes a token that ends within a minute. */
const LEAST_TOLD_MS = 75_000;
const TOLD_WITHOUT_END_MS = 60 * 60_000;

export const createGitHubConnectionRequiredError = () =>
  new CloudError(409, 'GITHUB_CONNECTION_REQUIRED', 'GitHub is not connected.');

/** The accounts' connections with GitHub, by way of the user's own App. */
export function createGitHubConnections(
  { database, keyFor, now }: CloudContext,
  app: GitHubApp,
  github: Pick<GitHubClient, 'renew' | 'user'>,
) {
  const key = keyFor('github-tokens');
  const { one, run } = createStatements(database);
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
  /** When each account's token was last given out. */
  const givenAt = new Map<string, number>();

  const seal = (accountId: string, tokens: GitHubTokens) =>
    encryptText(key, accountId, JSON.stringify(tokens));

  /** Null when GitHub has to be asked for new ones. */
  function tokensOf({ account_id, client_id, tokens }: ConnectionRow): GitHubTokens | null {
    const text = client_id === app.clientId && tokens && decryptText(key, account_id, tokens);
    return text ? JSON.parse(text) : null;
  }

  function isDue(accountId: string, { expiresAt }: GitHubTokens): boolean {
    const isInUse = now() < (givenAt.get(accountId) ?? 0) + IN_USE_MS;
    return expiresAt !== null && now() >= expiresAt - (isInUse ? IN_USE_MS : TOLD_EARLIER_MS);
  }

  async function renew(row: ConnectionRow, { refreshToken }: GitHubTokens): Promise<void> {
    const renewed = refreshToken ? await github.renew(refreshToken) : null;
    // Unless the user has connected anew or disconnected meanwhile.
    replaceTokens(renewed && seal(row.account_id, renewed), row.account_id, row.tokens);
  }

  return {
    revision: (accountId: string) => read(accountId)?.revision ?? null,
    disconnect: (accountId: string) => void remove(accountId),

    status(accountId: string) {
      const row = read(accountId);
      const isConnected = row !== null && tokensOf(row) !== null;
      return {
        configured: true,
        connected: isConnected,
        state: isConnected ? 'connected' : row ? 'reconnect_required' : 'disconnected',
        connection_mode: 'device',
        ...(isConnected && { github_login: row.github_login, github_user_id: row.github_user_id }),
        ...(app.installUrl && { install_url: app.installUrl }),
        revision: row?.revision ?? null,
      };
    },

    /** False when GitHub does not know the token. */
    async connect(
      accountId: string,
      tokens: GitHubTokens,
      isCurrent: () => boolean,
    ): Promise<boolean> {
      const user: GitHubUser | null = await github.user(tokens.accessToken);
      if (!user || !isCurrent()) return false;
      const sealed = seal(accountId, tokens);
      write(accountId, randomUUID(), app.clientId, user.id, user.login, sealed);
      givenAt.delete(accountId);
      return true;
    },

    /** A token that holds for a while. Fails when the user has to connect first. */
    async credential(accountId: string) {
      const found = read(accountId);
      const held = found && tokensOf(found);
      if (held && isDue(accountId, held)) await renewals.run(accountId, () => renew(found, held));
      const row = read(accountId);
      const tokens = row && tokensOf(row);
      if (!tokens) throw createGitHubConnectionRequiredError();
      givenAt.set(accountId, now());
      const { accessToken, expiresAt } = tokens;
      const told =
        expiresAt === null
          ? now() + TOLD_WITHOUT_END_MS
          : Math.max(expiresAt - TOLD_EARLIER_MS, now() + LEAST_TOLD_MS);
      return {
        token: accessToken,
        expires_at: new Date(told).toISOString(),
        github_user_id: row.github_user_id,
        github_login: row.github_login,
        /** GitHub has refused it: the user has to connect again. */
        refuse: () => void replaceTokens(null, accountId, row.tokens),
      };
    },
  };
}

export type GitHubConnections = ReturnType<typeof createGitHubConnections>;
