import { jwtVerify, SignJWT } from 'jose';
import { GIT_TOKEN_HEADER } from '../../../base/common/sign-in-tokens';
import type { Caller, CloudContext } from '../service-module';

const TOKEN_SECONDS = 60 * 60;
const AUDIENCE = 'vostrel-git';

/** Whoever shows a token, and the one project that it is for. */
export interface GitTokenHolder extends Caller {
  projectId: string;
  /** True unless it was asked for to read alone. */
  mayPush?: boolean;
}

interface GitToken {
  token: string;
  expires_at: string;
  expires_in: number;
}

/** They say who asks, and for which project. What he may do there is looked up at each use. */
export function createGitTokens({ now, keyFor, isSignedIn }: CloudContext) {
  const key = keyFor('git-tokens');

  return {
    async issue({ userId, sessionId, projectId, mayPush = true }: GitTokenHolder): Promise<GitToken> {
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

    /** Null when the token is wrong, has expired, or its session has ended. */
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

export type GitTokens = ReturnType<typeof createGitTokens>;
