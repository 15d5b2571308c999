/*
 * Checks two decisions: which secret file a shell command shows, if any, and whether an output has
 * lines that come from one. Both are tables of real-looking commands and outputs, with near misses
 * that must not match.
 */
import { expect, it } from 'vitest';
import { findSecretFileInToolCall, mayOutputContainSecretFile } from './secret-file-in-call';

// In `grep -rn process.env src`, the first argument is the pattern and is skipped, so the result
// is null. `.env*` gives `.env`, because trailing wildcards are cut off.
it.each([
  ['cat .env', '.env'],
  ['cd app && head -5 "config/.env.local" | sort', '.env.local'],
  ['/bin/grep KEY .env*', '.env'],
  ['echo KEY=1 >> .env', '.env'],
  ["cat > .envrc <<'END'\nexport KEY=1\nEND", '.envrc'],
  ['find . -name id_rsa | xargs cat', 'id_rsa'],
  ['bash -lc "cd app && cat .env"', '.env'],
  ['grep -E "KEY|TOKEN" -n .env', '.env'],
  ['grep -rn process.env src | head', null],
  ["rg -A 3 'password|process.env' src", null],
  ['git show HEAD:.env', '.env'],
  ['node --env-file=.env test.js | tail -20', null],
  ['. ./.env; npm test', null],
  ['cat token/reader.ts debug.log .env.example', null],
  ['ls -a; git status', null],
])(
  'findSecretFileInToolCall finds the secret file whose content the command “%s” reads or writes: %s',
  (command, secret) => {
    expect(findSecretFileInToolCall({ command })).toBe(secret);
  },
);

// In `.env-4-KEY=1`, the part before `-4-` is taken as the file name, as in the context lines of a
// search. `password:` has no dot or slash, so it names no file.
it.each([
  ['./.env:KEY=1', true],
  ['src/a.ts:3:key\n.env-4-KEY=1', true],
  ['diff --git a/.env b/.env\n+KEY=1', true],
  ['src/a.ts:3:read(".env")\npassword: asked for\nhttp://localhost:3000/', false],
  ['Exit code 0.', false],
])('determines whether the output %j contains lines of a secret file', (output, expected) => {
  expect(mayOutputContainSecretFile({ command: 'grep -r KEY .' }, output)).toBe(expected);
  // The same output is ignored here, because `npm test` runs no program that prefixes lines with
  // file names.
  expect(mayOutputContainSecretFile({ command: 'npm test' }, output)).toBe(false);
});
