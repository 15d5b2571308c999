import { jwtVerify, SignJWT } from 'jose';
import { GIT_TOKEN_HEADER } from '../../../base/common/sign-in-tokens';
import type { Caller, CloudContext } from '../service-module';

const TOKEN_SECONDS = 60 * 60;
const AUDIENCE = 'vostrel-git';

/** The user to whom a git token belongs, and the only project for which it is valid. */
export interface GitTokenHolder extends Caller {
  projectId: string;
  /** Whether the token can also be used to push, and not only to read. */
  mayPush?: boolean;
}

interface GitToken {
  token: string;
  expires_at: string;
  expires_in: number;
}

/**
 * Creates and verifies git tokens. A token is valid for one user and one project. Whether the user may access the
 * project is checked each time.
 */
export function createGitTokenIssuer({ now, keyFor, isSignedIn }: CloudContext) {
  const key = keyFor('git-tokens');

  return {
    async issue({
      userId,
      sessionId,
      projectId,
      mayPush = true,
    }: GitTokenHolder): Promise<GitToken> {
      const issuedAt = Math.floor(now() / 1000);
      const expiresAt = issuedAt + TOKEN_SECONDS;
      const token = await new SignJWT({ sid: sessionId, project: projectId, push: mayPush })
        .setProtectedHeader(GIT_TOKEN_HEADER)
        .setAudience(AUDIENCE)
        .setSubject(userId)
        .setIssuedAt(issuedAt)
        .setExpirationTime(expiresAt)
        .sign(key);
      return {
        token,
        expires_at: new Date(expiresAt * 1000).toISOString(),
        expires_in: TOKEN_SECONDS,
      };
    },

    /** Returns the user and project of a token. Returns null if the token is invalid, or if its session has ended. */
    async read(token: string): Promise<GitTokenHolder | null> {
      const verified = await jwtVerify(token, key, {
        algorithms: ['HS256'],
        audience: AUDIENCE,
        currentDate: new Date(now()),
      }).catch(() => null);
      if (!verified) return null;
      const { sub, sid, project, push } = verified.payload;
      const holder = {
        userId: sub ?? '',
        sessionId: String(sid),
        projectId: String(project),
        mayPush: push !== false,
      };
      return isSignedIn(holder) ? holder : null;
    },
  };
}

export type GitTokenIssuer = ReturnType<typeof createGitTokenIssuer>;
