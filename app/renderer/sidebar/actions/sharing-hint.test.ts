/*
 * Checks the two pure functions that explain why a project can't be shared. The fixtures build a
 * minimal project and a few sharing states, which the tests combine and compare with the wording
 * or the hint returned. Nothing is mocked, because the functions are given everything as
 * arguments.
 */
import { expect, it } from 'vitest';
import type { Project } from '../../services/cloud/projects/project';
import { getSharingHint, type SharingState, shareActionDisabledReason } from './sharing-hint';

/**
 * The cast lets each case name just the facts that matter to it.
 */
const project = (facts: Partial<Project>) => ({ id: 'p', name: 'Shop', ...facts }) as Project;
const local = project({ path: '/shop', shareable: false });
const idle: SharingState = { isChecking: false, result: null };
const checking = { ...idle, isChecking: true };
const failed: SharingState = { ...idle, result: { status: 'check_failed', reason: 'No answer' } };
const blocked: SharingState = { ...idle, result: { status: 'blocked', reason: 'Not this one' } };

// The failed check in the first row has no effect, because a shareable project returns null before
// the result is read.
it.each<[Project, SharingState, RegExp | null]>([
  [project({ shareable: true }), failed, null],
  [project({ shareable: true, access_role: 'member' }), idle, /Only the project owner/],
  [local, checking, /Wait for/],
  [local, failed, /Retry sharing check/],
  [local, blocked, /Connect this project/],
  [project({ shareable: false }), idle, /unavailable on this computer/],
])(
  'shareActionDisabledReason returns the right reason for project %j with sharing state %j',
  (subject, state, reason) => {
    const result = shareActionDisabledReason(subject, state);
    if (reason) expect(result).toMatch(reason);
    else expect(result).toBeNull();
  },
);

it('if checking whether a project can be shared fails, the project’s menu offers to check again', () => {
  expect(getSharingHint(local, failed, 'header')).toEqual({ reason: 'No answer', canRetry: true });
  expect(getSharingHint(local, blocked, 'header')).toEqual({
    reason: 'Not this one',
    canRetry: false,
  });
  // The old failure stays in the result while a new check runs: the header hides the hint, but the
  // selector keeps its retry.
  const again = { ...failed, isChecking: true };
  expect(getSharingHint(local, again, 'header')).toBeNull();
  expect(getSharingHint(local, again, 'selector')?.canRetry).toBe(true);
  expect(getSharingHint(project({ shareable: true }), failed, 'selector')).toBeNull();
});
