/*
 * Checks which remedy kind each error text leads to, including texts where the order of the rules
 * decides.
 */
import { expect, it } from 'vitest';
import { classifyPublishFailure } from './classify-publish-failure';

// “already publishing: reconcile provider state” also fits the `wait` pattern, but the rule with
// null comes first. “The GitHub source is unavailable” gives null because that pattern must match
// at the start of the text. The line break in “This branch\nhas no upstream.” prevents a match,
// since `.` doesn't match a line break.
it.each([
  ['Deployment request was cancelled.', 'wait'],
  ['Another worktree for this project is already publishing. Wait for it to finish.', 'wait'],
  ['already publishing: reconcile provider state', null],
  ['GitHub App authorization is not configured.', 'support'],
  ['Install GitHub CLI, then run gh auth login.', 'github-cli'],
  ['Free plan: all 1 publish slots are used.', 'billing'],
  ['Connect the Vostrel GitHub App or update its repository access.', 'github-access'],
  ['deployment GitHub source is unavailable: 404', 'github-access'],
  ['The GitHub source is unavailable', null],
  ['Connect the Vostrel GitHub App first.', 'github-auth'],
  ['Run gh auth login.', 'integrations'],
  ['GitHub App setup timed out. Click Publish to try again.', 'github-setup'],
  ['Could not publish from Vostrel Git. Check your connection and click Publish again.', 'retry'],
  ['The cloud service cannot be reached. Check your connection and try again.', 'retry'],
  ['The disk is full. Free up some space, then publish again.', 'retry'],
  ['This branch has no upstream.', 'workspace'],
  ['This branch\nhas no upstream.', null],
  ['npm run build ended with exit code 1.', null],
])('the publishing error %j has the remedy "%s"', (text, kind) => {
  expect(classifyPublishFailure(text)).toBe(kind);
});
