/*
 * Tests the conversion of the desktop's snake_case prompt context to protobuf messages: when there
 * is no message at all, how missing values differ from zero, and which pull requests each result
 * kind keeps. One test compares the JSON form of the message, the others the converted object
 * itself.
 */
import { expect, it } from 'vitest';
import { PromptRuntimeContext } from '../proto/generated/vostrel/local_runtime';
import { promptRuntimeContext } from './prompt-runtime-context';

const git = {
  freshness: 'fresh',
  mode: 'worktree',
  branch: 'a',
  resolved_project_path: '/p',
  repo_root: '/r',
};

it('promptRuntimeContext returns undefined if there is neither a git nor a pull request context', () => {
  for (const context of [undefined, {}, { git_prompt_context: null, pull_request_context: null }]) {
    expect(promptRuntimeContext(context)).toBeUndefined();
  }
});

it('promptRuntimeContext includes a count of zero changed files, but omits unknown counts', () => {
  const context = promptRuntimeContext({
    git_prompt_context: {
      ...git,
      staged: 0,
      unstaged: null,
      observed_at: '',
      updated_at: 'now',
      working_tree: 'messy',
      diagnostics: [{ code: 'new_code', message: 'for logs', retryable: null }],
    },
  });
  // The JSON form leaves out unset fields and empty strings. `unstaged: null`, the empty
  // `observed_at` and the unknown working tree 'messy' are therefore missing from the expected
  // object, while `staged: 0` stays. The unknown code 'new_code' becomes the one for an invalid
  // context.
  const wire = context && PromptRuntimeContext.toJSON(context);
  expect(wire).toEqual({
    gitPromptContext: {
      schemaVersion: 1,
      advisory: true,
      freshness: 'PROMPT_RUNTIME_FRESHNESS_FRESH',
      mode: 'PROMPT_RUNTIME_GIT_MODE_WORKTREE',
      branch: 'a',
      resolvedProjectPath: '/p',
      repoRoot: '/r',
      staged: 0,
      updatedAt: { value: 'now' },
      diagnostics: [{ code: 'PROMPT_RUNTIME_DIAGNOSTIC_CODE_PROMPT_CONTEXT_INVALID' }],
    },
  });
});

// The kind decides which field counts: 'multiple' drops the null entry, and 'other' drops both
// `pr` and `prs` although they are filled. A missing state becomes 0.
it.each([
  ['found', { pr: { number: 1, state: 'open' } }, { number: 1, state: 1 }, []],
  ['multiple', { prs: [{ number: 1 }, null] }, undefined, [{ number: 1, state: 0 }]],
  ['other', { pr: { number: 1 }, prs: [{ number: 1 }] }, undefined, []],
])(
  'promptRuntimeContext converts pull request search results of the type “%s” to a protobuf message',
  (kind, found, pr, prs) => {
    const context = promptRuntimeContext({
      pull_request_context: {
        status: 'ready',
        freshness: 'fresh',
        observation: { result: { kind, ...found } },
      },
    });
    const result = context?.pullRequestContext?.observation?.result;
    expect(result).toMatchObject({ prs });
    if (pr) expect(result?.pr).toMatchObject(pr);
    else expect(result?.pr).toBeUndefined();
  },
);
