/*
 * Turns protobuf contexts into checkout descriptions and compares the text made from them with
 * what the model should read. One description is compared with an empty state, with itself and
 * then with a later one, as in a chat that goes on after its first prompt.
 */
import { expect, it } from 'vitest';
import { PromptRuntimeContext } from 'vostrel-sidecar-runtime/proto/generated/vostrel/local_runtime';
import {
  describeCheckout,
  formatCheckoutState,
  getChangedPartsOfCheckoutState,
} from './checkout-state';

/**
 * `git` is spread last, so a call states only what differs from these defaults. Both folders are
 * absolute paths, and the exact expectations below would fail if either got into the text.
 */
const seen = (git: object, pullRequests: object = {}) =>
  describeCheckout(
    PromptRuntimeContext.fromPartial({
      gitPromptContext: {
        branch: 'cart',
        baseBranch: 'main',
        localHeadSha: '0123456789abcdef',
        workingTree: 1,
        repoRoot: '/home/ann/shop',
        worktreePath: '/home/ann/.vostrel/cart',
        ...git,
      },
      pullRequestContext: { observation: { result: pullRequests } },
    }),
  );

it('the model gets the whole state of a checkout with the first prompt, and later only what has changed', () => {
  const first = seen({ hasUpstream: false }, { kind: 2 });
  expect(
    formatCheckoutState(getChangedPartsOfCheckoutState(first, {})).split('\n').slice(1),
  ).toEqual([
    'Branch: cart, from main',
    'Commit: 0123456789',
    'Uncommitted files: none',
    'Compared with upstream: none',
    'Pull request: none',
  ]);
  expect(formatCheckoutState(getChangedPartsOfCheckoutState(first, first))).toBe('');
  // Branch and commit keep their defaults, so both drop out of the second text.
  const later = seen(
    { workingTree: 2, staged: 1, untracked: 2, hasUpstream: true, ahead: 3 },
    { kind: 1, pr: { number: 7, state: 1, baseBranch: 'main' } },
  );
  expect(
    formatCheckoutState(getChangedPartsOfCheckoutState(later, first)).split('\n').slice(1),
  ).toEqual([
    'Uncommitted files: 1 staged, 2 untracked',
    'Compared with upstream: 3 ahead',
    'Pull request: #7, open, into main',
  ]);
});
