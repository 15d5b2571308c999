import type { Context } from 'hono';
import { getCookie, setCookie } from 'hono/cookie';

const NAME = 'vostrel_refresh';

/** Reads the refresh token of a web page from its HttpOnly cookie. */
export const readRefreshCookie = (c: Context) => getCookie(c, NAME);

export function writeRefreshCookie(c: Context, token: string): void {
  setCookie(c, NAME, token, { httpOnly: true, sameSite: 'Strict', path: '/auth' });
}
