/**
 * The header of all tokens for Vostrel Git. All tokens begin with this header, so they can be recognized in any text.
 */
export const GIT_TOKEN_HEADER = { alg: 'HS256', typ: 'vostrel-git' };

const encodedHeader = btoa(JSON.stringify(GIT_TOKEN_HEADER)).replace(/=+$/, '');

/**
 * Matches the tokens with which git and `gh` sign in to Vostrel Git and GitHub, even directly after an escape sequence
 * such as `\n`.
 */
export const SIGN_IN_TOKEN = new RegExp(
  `(?:${encodedHeader}\\.|gh[opsur]_|github_pat_)[\\w-]{20,}(?:\\.[\\w-]+)*`,
  'g',
);
