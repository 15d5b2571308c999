/*
 * Checks which single line of a program's output is reported as the reason for its failure. The
 * first group of cases comes from a text file, which is read while the module loads, so the tests
 * can't start without it. A line that begins with `=== ` starts a new case there: the rest of that
 * line is the expected result, and everything up to the next such line is the output. The second
 * group is written inline and also covers output without a reason.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, it } from 'vitest';
import { findErrorInProgramOutput } from './error-reason';

/**
 * Real output of failed builds, with shortened stack traces. Each output is preceded by a line with the expected
 * result.
 */
const failedBuilds = readFileSync(join(import.meta.dirname, 'failed-builds.txt'), 'utf8')
  .split(/^=== /m)
  .slice(1)
  .map((build) => [build.slice(0, build.indexOf('\n')), build.slice(build.indexOf('\n'))]);

// The expected reason comes first in each pair, so `%s` puts it into the test's title. The table
// below uses the opposite order.
it.each(failedBuilds)(
  'findErrorInProgramOutput returns the file and the cause from the output of a failed build: %s',
  (reason, output) => {
    expect(findErrorInProgramOutput(String(output))).toBe(reason);
  },
);

// The indentation inside these strings doesn't matter, because spaces at the beginning of each
// line are removed before matching. In the case of `/app/server.js:3`, the quoted code contains
// `error:` and would count as the first marked error, but it is dropped because the next line
// holds only `^`. The ReferenceError then directly follows the path, and both are joined. In the
// ETARGET case, no other program reports an error, so the npm prefixes are removed, `code ETARGET`
// is skipped as a detail, and the next line is the reason.
it.each([
  [
    `> Build error occurred
     Error: Expected closing tag for <h1>
         at printBuildErrors (/app/node_modules/next/print-build-errors.js:134:15)
     [ELIFECYCLE] Command failed with exit code 1.`,
    'Error: Expected closing tag for <h1>',
  ],
  [
    `src/main.ts(3,1): error TS2304: Cannot find name 'x'.
     npm error Lifecycle script failed`,
    "src/main.ts(3,1): error TS2304: Cannot find name 'x'.",
  ],
  [
    `Error: next/font: error:
     Failed to fetch Geist from Google Fonts.
     If you are offline, self-host the font.`,
    'Error: next/font: error: Failed to fetch Geist from Google Fonts.',
  ],
  [
    `error during build:
       Build failed with 1 error:

       [UNRESOLVED_IMPORT] Could not resolve './tea.js' in main.js
          ╭─[ main.js:1:8 ]
          │
        1 │ import './tea.js';
          │        ─────┬────
          │             ╰────── Module not found.`,
    "Build failed with 1 error: [UNRESOLVED_IMPORT] Could not resolve './tea.js' in main.js (main.js:1:8)",
  ],
  [
    `vite.config.js (1:258) [UNRESOLVED_IMPORT] Could not resolve 'vite' in vite.config.js
        │          ╰──── Module not found, treating it as an external dependency
     error when starting dev server:
       Error [ERR_MODULE_NOT_FOUND]: Cannot find package 'vite' imported from /app/vite.config.js
           at packageResolve (node:internal/modules/esm/resolve:873:9)`,
    "Error [ERR_MODULE_NOT_FOUND]: Cannot find package 'vite' imported from /app/vite.config.js",
  ],
  [
    `      throw er; // Unhandled 'error' event
     Error: connect ECONNREFUSED 127.0.0.1:5432
         at TCPConnectWrap.afterConnect (node:net:1611:16)
     Emitted 'error' event on Client instance at:`,
    'Error: connect ECONNREFUSED 127.0.0.1:5432',
  ],
  ['> dev\n> vite\nsh: 1: vite: not found', 'sh: 1: vite: not found'],
  [
    `npm error code ETARGET
     npm error notarget No matching version found for tea@99.
     npm error notarget In most cases you are requesting a version that doesn't exist.`,
    'No matching version found for tea@99.',
  ],
  [
    `npm error code ERESOLVE
     npm error ERESOLVE unable to resolve dependency tree
     npm error
     npm error Found: react@17.0.2
     npm error Could not resolve dependency:
     npm error peer react@"^18.3.1" from react-dom@18.3.1`,
    'Could not resolve dependency: peer react@"^18.3.1" from react-dom@18.3.1',
  ],
  [
    `/app/server.js:3
     const prices = { error: teas };
                             ^

     ReferenceError: teas is not defined
         at Object.<anonymous> (/app/server.js:3:25)`,
    '/app/server.js:3 ReferenceError: teas is not defined',
  ],
  [
    `[ERROR] Error: Unable to build website for locale en.
         at tryToBuildLocale (/app/node_modules/core/build.js:76:15) {
       [cause]: Error: Can't render static file for pathname "/docs/intro"
           at generateStaticFile (/app/node_modules/core/render.js:131:20) {
         [cause]: Error: Expected component \`Tea\` to be defined
             at MDXContent (/app/node_modules/core/mdx.js:165:8)`,
    'Error: Expected component `Tea` to be defined',
  ],
  [
    `Error: no mails without MAIL_KEY
     node:internal/modules/cjs/loader:1210
       throw err;
       ^

     Error: Cannot find module 'tea'
         at Module._resolveFilename (node:internal/modules/cjs/loader:1207:15)

     Node.js v22.0.0`,
    "Error: Cannot find module 'tea'",
  ],
  [
    `error[E0425]: cannot find value \`tea\` in this scope
      --> src/main.rs:2:20
     error: could not compile \`shop\` due to 1 previous error`,
    'error[E0425]: cannot find value `tea` in this scope',
  ],
  [
    `Traceback (most recent call last):
       File "/app/main.py", line 1, in <module>
         import flask
     ModuleNotFoundError: No module named 'flask'`,
    "ModuleNotFoundError: No module named 'flask'",
  ],
  ['Nothing to say.', null],
])('finds the reason for a failure in the output of a program', (output, reason) => {
  // For `Nothing to say.`, no search finds a marked error, a missing program or a location, and
  // there are no npm lines to fall back on, so the result is null.
  expect(findErrorInProgramOutput(output)).toBe(reason);
});
