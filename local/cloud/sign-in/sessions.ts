import { createHash, randomBytes } from 'node:crypto';
import { type JWTPayload, jwtVerify, SignJWT } from 'jose';
import type Database from 'libsql';
import { isDiskFullError } from '../error-response';
import type { Caller } from '../service-module';
import { createPreparedStatementFactory } from '../statements';

const ACCESS_TOKEN_SECONDS = 15 * 60;
const REFRESH_TOKEN_MS = 90 * 24 * 60 * 60 * 1000;
const ISSUER = 'vostrel-local-cloud';
const AUDIENCE = 'vostrel-api';

const digestOf = (token: string) => createHash('sha256').update(token).digest('base64url');

interface RefreshRow {
  session_id: string;
  account_id: string;
  predecessor: string | null;
  expires_at: number;
}

export interface SessionTokens {
  access_token: string;
  refresh_token: string;
  expires_in: number;
}

export interface SessionOptions {
  database: Database.Database;
  key: Uint8Array;
  now(): number;
  /**
   * Returns a time in milliseconds since the epoch. All access tokens that were issued before this time count as
   * expired.
   */
  tokensExpiredBefore(): number;
}

/**
 * Manages the sessions of signed-in users. Access tokens are valid only for a short time. Refresh tokens are stored
 * only as hashes.
 */
export function createSessionManager({ database, key, now, tokensExpiredBefore }: SessionOptions) {
  const { one, run } = createPreparedStatementFactory(database);
  const addSession = run(
    'INSERT INTO sign_in_sessions (id, account_id, started_at) VALUES (?, ?, ?)',
  );
  const readSession = one<{ account_id: string }>(
    'SELECT account_id FROM sign_in_sessions WHERE id = ?',
  );
  const endSession = run('DELETE FROM sign_in_sessions WHERE id = ?');
  const addToken = run(
    'INSERT INTO refresh_tokens (digest, session_id, predecessor, expires_at) VALUES (?, ?, ?, ?)',
  );
  const readToken = one<RefreshRow>(
    `SELECT session_id, account_id, predecessor, expires_at FROM refresh_tokens
     JOIN sign_in_sessions ON sign_in_sessions.id = session_id WHERE digest = ?`,
  );
  const keepOnly = run('DELETE FROM refresh_tokens WHERE session_id = ? AND digest <> ?');
  const forgetPredecessor = run('UPDATE refresh_tokens SET predecessor = NULL WHERE digest = ?');

  const accessToken = (accountId: string, sessionId: string) =>
    new SignJWT({ sid: sessionId })
      .setProtectedHeader({ alg: 'HS256' })
      .setIssuer(ISSUER)
      .setAudience(AUDIENCE)
      .setSubject(accountId)
      .setIssuedAt(now() / 1000)
      .setExpirationTime(Math.floor(now() / 1000) + ACCESS_TOKEN_SECONDS)
      .sign(key);

  function newRefreshToken(sessionId: string, predecessor: string | null): string {
    const token = randomBytes(32).toString('base64url');
    addToken(digestOf(token), sessionId, predecessor, now() + REFRESH_TOKEN_MS);
    return token;
  }

  async function tokens(
    accountId: string,
    sessionId: string,
    refreshToken: string,
  ): Promise<SessionTokens> {
    return {
      access_token: await accessToken(accountId, sessionId),
      refresh_token: refreshToken,
      expires_in: ACCESS_TOKEN_SECONDS,
    };
  }

  const start = database.transaction((accountId: string, sessionId: string) => {
    addSession(sessionId, accountId, now());
    return newRefreshToken(sessionId, null);
  });

  function readValidToken(digest: string): RefreshRow | null {
    const row = readToken(digest);
    return row && row.expires_at > now() ? row : null;
  }

  const rotate = database.transaction((token: string) => {
    const digest = digestOf(token);
    const row = readValidToken(digest);
    if (!row) return null;
    // Invalidates the previous refresh token only when the client uses the new one, which proves that the new one has
    // arrived. Otherwise, a lost response would sign the user out.
    if (row.predecessor) {
      keepOnly(row.session_id, digest);
      forgetPredecessor(digest);
    }
    return { ...row, next: newRefreshToken(row.session_id, digest) };
  });

  /**
   * Replaces a refresh token with a new one. On a full disk, the old token remains valid, so that users can still read
   * their data.
   */
  function rotateUnlessDiskFull(token: string): (RefreshRow & { next: string }) | null {
    try {
      return rotate(token) as (RefreshRow & { next: string }) | null;
    } catch (error) {
      if (!isDiskFullError(error)) throw error;
      const row = readValidToken(digestOf(token));
      return row && { ...row, next: token };
    }
  }

  const isSignedIn = ({ userId, sessionId }: Caller) =>
    readSession(sessionId)?.account_id === userId;

  /**
   * The verified contents of access tokens. They are cached because every request contains a token, and verifying it
   * takes time.
   */
  const claims = new Map<string, JWTPayload>();
  const hasExpired = ({ exp = 0 }: JWTPayload) => exp * 1000 <= now();

  async function readClaims(token: string): Promise<JWTPayload> {
    const cachedClaims = claims.get(token);
    if (cachedClaims && !hasExpired(cachedClaims)) return cachedClaims;
    const { payload } = await jwtVerify(token, key, {
      algorithms: ['HS256'],
      issuer: ISSUER,
      audience: AUDIENCE,
      currentDate: new Date(now()),
    });
    for (const [earlier, said] of claims) if (hasExpired(said)) claims.delete(earlier);
    claims.set(token, payload);
    return payload;
  }

  return {
    isSignedIn,

    async start(accountId: string): Promise<SessionTokens> {
      const sessionId = `session_${randomBytes(12).toString('hex')}`;
      return tokens(accountId, sessionId, start(accountId, sessionId) as string);
    },

    /** Returns new tokens for a refresh token, or null if it is invalid, was replaced or has expired. */
    async refresh(refreshToken: string): Promise<SessionTokens | null> {
      const rotated = rotateUnlessDiskFull(refreshToken);
      return rotated ? tokens(rotated.account_id, rotated.session_id, rotated.next) : null;
    },

    /** Ends the session to which a refresh token belongs. Returns the session's ID, or null if there is none. */
    end(refreshToken: string): string | null {
      const row = readToken(digestOf(refreshToken));
      if (!row) return null;
      endSession(row.session_id);
      return row.session_id;
    },

    async verifyAccessToken(token: string): Promise<Caller | null> {
      try {
        const payload = await readClaims(token);
        if (Math.round((payload.iat ?? 0) * 1000) < tokensExpiredBefore()) return null;
        const caller = { userId: payload.sub ?? '', sessionId: String(payload.sid) };
        return isSignedIn(caller) ? caller : null;
      } catch {
        return null;
      }
    },
  };
}

export type SessionManager = ReturnType<typeof createSessionManager>;
