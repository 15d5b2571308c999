import { expect, it } from 'vitest';
import { redactSecrets } from './redact-secrets';
import { GIT_TOKEN_HEADER } from './sign-in-tokens';

const vostrelGitToken = `${btoa(JSON.stringify(GIT_TOKEN_HEADER)).replace(/=+$/, '')}.${'a1_'.repeat(9)}.b-c`;

it.each([
  ['Authorization: Bearer abcdefgh.ijk', 'Authorization: Bearer [redacted]'],
  ['bearer ab/cd+ef~gh== refused', 'bearer [redacted] refused'],
  ['bearer 7chars/ refused', 'bearer 7chars/ refused'],
  ['Got -----BEGIN RSA PRIVATE KEY-----\nMIIE', 'Got [redacted]'],
  [`token ghp_${'a'.repeat(30)} refused`, 'token [redacted] refused'],
  ['x-api-key=0123456789abc', 'x-api-key=[redacted]'],
  ['password: correct-horse-battery', 'password: [redacted]'],
  ['MY_SERVICE_TOKEN=abcdefghijklmnop', 'MY_SERVICE_TOKEN=[redacted]'],
  ['postgres://ada:pw@db.example/till failed', '[redacted] failed'],
  [`github_pat_${'a1_'.repeat(12)} refused`, '[redacted] refused'],
  [`ghs_12_${'a1'.repeat(12)}.b-c.d`, '[redacted]'],
  [`refused ${vostrelGitToken}`, 'refused [redacted]'],
  [
    "unable to access 'https://ada:p@ss@git.example/a/b.git/': 403",
    "unable to access 'https://[redacted]@git.example/a/b.git/': 403",
  ],
  ['cloning http://s3cret@git.example', 'cloning http://[redacted]@git.example'],
  ['see https://git.example/@ada', 'see https://git.example/@ada'],
  ['TOKEN=ab1 API-KEY=x', 'TOKEN=[redacted] API-KEY=[redacted]'],
  ['The token count is 12 of 100.', 'The token count is 12 of 100.'],
])('removes all credentials from "%s"', (text, redacted) => {
  expect(redactSecrets(text)).toBe(redacted);
});
