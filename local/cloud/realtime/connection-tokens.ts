/*
 * Issues signed, short-lived tokens that name a user and a session, and turns them back into a
 * caller with the remaining lifetime. Both directions use the same key and the same injected
 * clock. Whether the session is still signed in isn't checked here.
 */
import { jwtVerify, SignJWT } from 'jose';
import type { Caller, CloudContext } from '../service-module';
import { createProtocolError } from './protocol';

const TOKEN_SECONDS = 600;

/** Creates and reads the tokens that clients need to open a realtime connection and to keep it open. */
export function createConnectionTokenIssuer({ now, keyFor }: Pick<CloudContext, 'now' | 'keyFor'>) {
  const key = keyFor('realtime-token');
  return {
    issue: (caller: Caller): Promise<string> =>
      new SignJWT({ sid: caller.sessionId })
        .setProtectedHeader({ alg: 'HS256' })
        .setSubject(caller.userId)
        .setExpirationTime(Math.floor(now() / 1000) + TOKEN_SECONDS)
        .sign(key),

    async read(token: string): Promise<{ caller: Caller; ttl: number }> {
      if (!token) throw createProtocolError('unauthorized');
      try {
        const currentDate = new Date(now());
        const { payload } = await jwtVerify(token, key, { currentDate });
        // An expiry of 1600 read at 1000.4 seconds gives 600. The result is at least 1.
        const ttl = Math.max(1, (payload.exp ?? 0) - Math.floor(now() / 1000));
        return { caller: { userId: payload.sub ?? '', sessionId: String(payload.sid) }, ttl };
      } catch {
        // Malformed and wrongly signed tokens get this error too.
        throw createProtocolError('tokenExpired');
      }
    },
  };
}

export type ConnectionTokenIssuer = ReturnType<typeof createConnectionTokenIssuer>;
