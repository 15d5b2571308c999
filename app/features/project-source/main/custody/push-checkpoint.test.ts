/*
 * Checks which failure classifyPushFailure derives from git's error output.
 */
import { expect, it } from 'vitest';
import { classifyPushFailure } from './push-checkpoint';

// The second text also contains 403, but the pattern for failed authentication comes first. In the
// last one, port 4031 must not count as 403, so no pattern matches and “unreachable” remains.
it.each([
  ['! [rejected] a -> b (non-fast-forward)', 'diverged'],
  ["fatal: Authentication failed for 'https://x'\nerror: 403", 'unauthorized'],
  ['fatal: unable to access: The requested URL returned error: 403', 'refused'],
  ["fatal: repository 'https://x/' not found\nremote: Repository not found.", 'missing'],
  ['error: RPC failed; HTTP 413 curl 22', 'too-large'],
  ['fatal: unable to access: The requested URL returned error: 502', 'broken-host'],
  ['! [remote rejected] a -> b (unpacker error)', 'broken-host'],
  ['fatal: unable to access: Failed to connect to 127.0.0.1 port 4031', 'unreachable'],
])('the reason for a failed push is recognized from “%s”', (words, expected) => {
  expect(classifyPushFailure(words)).toBe(expected);
});
