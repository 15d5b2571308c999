import type { Context } from 'hono';
import { getCookie, setCookie } from 'hono/cookie';

const NAME = 'vostrel_refresh';

/** Web pages in a browser keep their refresh token in a cookie that scripts can't read. */
export const readRefreshCookie = (c: Context) => getCookie(c, NAME);

export function writeRefreshCookie(c: Context, token: string): void {
  setCookie(c, NAME, token, { httpOnly: true, sameSite: 'Strict', path: '/auth' });
}
