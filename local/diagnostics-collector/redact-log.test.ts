/*
 * Checks `redactLog` with pairs of a message and its expected result. Where a secret has a name,
 * only the value may change, so the name, the quotes and the text around it must survive. Some
 * pairs must come back unchanged, such as package versions and a count of tokens, which merely
 * resemble personal data or secrets.
 */
import { expect, it } from 'vitest';
import { redactLog } from './redact-log';

// The Base64 case has 5 + 15 × 4 = 65 characters, just above the minimum of 64 in the pattern for
// long text.
it.each([
  ["{ password: 'correct horse', user: 'ada' }", "{ password: '[redacted]', user: 'ada' }"],
  ['{"apiKey":"it\'s \\"mine\\"","id":7}', '{"apiKey":"[redacted]","id":7}'],
  [
    'body: "{\\"refresh_token\\":\\"a b\\",\\"id\\":7}"',
    'body: "{\\"refresh_token\\":\\"[redacted]\\",\\"id\\":7}"',
  ],
  [`key sk-proj-${'a1'.repeat(20)} refused`, 'key [redacted] refused'],
  ['Password: hunter2, again', 'Password: [redacted], again'],
  ['?accessToken=abc&x=1', '?accessToken=[redacted]&x=1'],
  ['authorization: Basic YWRhOm', 'authorization: Basic [redacted]'],
  ["{ 'set-cookie': 'sid=x1; Path=/', id: 7 }", "{ 'set-cookie': '[redacted]', id: 7 }"],
  ['token eyJhbGciOi.eyJzdWIiOi.c2ln-x refused', 'token [redacted] refused'],
  [`MIIEv${'Qz9/'.repeat(15)}`, '[redacted]'],
  ['Ada <ada.b+c@mail.example.org> wrote', 'Ada <[e-mail]> wrote'],
  ['?login=ada%40example.org&x=1', '?login=[e-mail]&x=1'],
  ['react@19.3.1 and @tiptap/core', 'react@19.3.1 and @tiptap/core'],
  ['at file:///home/ada/shop/a.ts:3:7', 'at file://~/shop/a.ts:3:7'],
  ["open '/Users/ada/x y'", "open '~/x y'"],
  ['C:\\Users\\ada\\shop and "C:\\\\Users\\\\ada\\\\shop"', '~\\shop and "~\\\\shop"'],
  ['/srv/people/ada/shop', '~/shop'],
  ['Turn 3 took 40 ms, 12 tokens', 'Turn 3 took 40 ms, 12 tokens'],
])('removes secrets and personal data from “%s”', (message, cleaned) => {
  // This folder is outside `/home` and `/Users`, so the case with it depends on the literal
  // replacement and not on the patterns for home folders.
  expect(redactLog(message, '/srv/people/ada')).toBe(cleaned);
});
