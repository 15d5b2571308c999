/** With this every token for Vostrel Git begins, so that it is known wherever it turns up. */
export const GIT_TOKEN_HEADER = { alg: 'HS256', typ: 'vostrel-git' };

const beginning = btoa(JSON.stringify(GIT_TOKEN_HEADER)).replace(/=+$/, '');

/** What signs git and `gh` in, on Vostrel Git and on GitHub, also in the middle of escaped text. */
export const SIGN_IN_TOKEN = new RegExp(
  `(?:${beginning}\\.|gh[opsur]_|github_pat_)[\\w-]{20,}(?:\\.[\\w-]+)*`,
  'g',
);
