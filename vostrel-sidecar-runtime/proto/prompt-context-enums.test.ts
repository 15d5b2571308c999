/*
 * Pins the numbers that each converter gives for a table of words, including upper-case words,
 * unknown words and null, so that a renamed or renumbered enum member shows up here.
 */
import { expect, test } from 'vitest';
import {
  promptDiagnosticCode,
  promptFreshness,
  promptGitMode,
  promptPrHeadSync,
  promptPrResultKind,
  promptPrState,
  promptPrStatus,
  promptWorkingTree,
} from './prompt-context-enums';

test.each([
  [promptFreshness, { fresh: 1, cached: 2, stale: 3, loading: 4, unavailable: 5, FRESH: 0 }],
  [promptGitMode, { local: 1, worktree: 2, unspecified: 0 }],
  [promptWorkingTree, { clean: 1, dirty: 2 }],
  [promptPrStatus, { not_observed: 1, ready: 3, unavailable: 5 }],
  [promptPrResultKind, { found: 1, none: 2, multiple: 3, other: 2 }],
  [promptPrState, { OPEN: 1, closed: 2, merged: 3, UNKNOWN: 4, draft: 0 }],
  [promptPrHeadSync, { in_sync: 1, local_ahead: 2, remote_ahead: 3, diverged: 4, unknown: 5 }],
  [promptPrHeadSync, { IN_SYNC: 0, confirmed: 0, toString: 0 }],
  [
    promptDiagnosticCode,
    {
      git_action_service_disposed: 1,
      git_prompt_context_refresh_timeout: 5,
      pr_context_snapshot_failed: 13,
      prompt_context_invalid: 8,
      anything_else: 8,
      unspecified: 8,
    },
  ],
])(
  'state names in the git context of a prompt are converted to enum numbers: $1',
  (read, words) => {
    // The word is part of the compared pair, so a failure shows which word was converted wrongly
    // and not just two numbers.
    for (const [word, value] of Object.entries(words))
      expect([word, read(word)]).toEqual([word, value]);
    // A missing value must give the same fallback as an unknown word.
    expect(read(null)).toBe(read('no such word'));
  },
);
