/*
 * Checks that unwrapShellCommand removes a login shell and its quoting, but keeps other commands.
 */
import { expect, it } from 'vitest';
import { unwrapShellCommand } from './shell-command';

// The third script contains a raw line break, which JSON.parse rejects, so it exercises the
// fallback.
it.each([
  ["bash -lc 'echo '\\''a'\\'''", "echo 'a'"],
  ['/bin/zsh -lc "echo \\"a\\" \\n"', 'echo "a"'],
  ['sh -lc "echo \\"a\\"\nls"', 'echo "a"\nls'],
  ['fish -lc ls', 'ls'],
  ['bash run.sh', 'bash run.sh'],
])(
  'unwrapShellCommand extracts the script from a shell’s -c option: %j becomes %j',
  (command, script) => {
    expect(unwrapShellCommand(command)).toBe(script);
  },
);
