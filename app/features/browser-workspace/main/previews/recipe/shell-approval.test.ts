/*
 * Tests how consent to a shell command is given, spent and checked. A faked dialog returns a
 * chosen button, and the clock stands still unless a test moves it, so expiry can be tested to the
 * millisecond.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { PreviewConfig } from '../../../contract/previews';
import {
  assertShellConfigApprovedForRun,
  BrowserWorkspaceShellApprovalPolicy,
} from './shell-approval';

const recipe = (command: string, change: Partial<PreviewConfig> = {}): PreviewConfig => ({
  version: 1,
  cwd: '/project',
  command: '',
  args: [],
  expectedUrl: 'http://localhost:3000/',
  readinessCheck: { type: 'http' },
  shell: { enabled: true, command },
  ...change,
});

/**
 * Index of the pressed button: 0 approves, 1 cancels.
 */
let answer = 0;
const showMessage = vi.fn(async () => answer);
let policy: BrowserWorkspaceShellApprovalPolicy;
beforeEach(() => {
  answer = 0;
  showMessage.mockClear();
  // Just Date is faked, so promises and real timers go on as usual.
  vi.useFakeTimers({ toFake: ['Date'] });
  policy = new BrowserWorkspaceShellApprovalPolicy({ showMessage }, () => undefined);
});
afterEach(() => {
  vi.useRealTimers();
});

const approve = async (command = 'npm start') =>
  (await policy.requestApproval('bws_1', '/project', command)).approvalToken;
/**
 * Stands for saving a recipe in workspace bws_1, with nothing stored before unless it is given.
 */
const save = (next: PreviewConfig, token?: string, stored: PreviewConfig | null = null) =>
  policy.applyShellApprovalToConfig('bws_1', stored, next, token);

it('lets a command that was agreed to be saved once, and run from then on', async () => {
  // The line break and the space at the end are normalized, so this matches 'a\nb' below.
  const token = await approve('a\r\nb ');
  const stored = save(recipe('a\nb'), token);
  expect(() => assertShellConfigApprovedForRun(stored)).not.toThrow();
  expect(() => save(recipe('a\nb'), token)).toThrow('is invalid or has expired.');
  // Whatever else changes needs no new consent.
  const changed = save(recipe('a\nb', { expectedUrl: 'http://localhost:1/' }), undefined, stored);
  expect(changed.shell?.approval).toEqual(stored.shell?.approval);
  expect(() => save(recipe('a\nb', { cwd: '/project/web' }), undefined, stored)).toThrow(
    'approval is required before saving.',
  );
});

it('refuses what the user did not agree to, and keeps the consent for its own command', async () => {
  const token = await approve();
  // Two spaces inside the command make it another command.
  expect(() => save(recipe('npm  start'), token)).toThrow('does not match the current command.');
  expect(() =>
    policy.applyShellApprovalToConfig('bws_2', null, recipe('npm start'), token),
  ).toThrow('is invalid for this workspace.');
  // The token still works after both refusals.
  expect(save(recipe('npm start'), token).shell?.approval?.approvedBy).toBe('main');

  const late = await approve();
  // Exactly the lifetime of a grant, which already counts as expired.
  vi.setSystemTime(Date.now() + 600_000);
  expect(() => save(recipe('npm start'), late)).toThrow('is invalid or has expired.');

  answer = 1;
  await expect(approve()).rejects.toThrow('Preview shell command approval was canceled.');
  await expect(approve(' ')).rejects.toThrow('requires a working directory and command.');
  // Two approvals and one cancellation. The blank command was refused before a dialog opened.
  expect(showMessage).toHaveBeenCalledTimes(3);
});

it('runs no command whose consent was written by somebody else', async () => {
  const stored = save(recipe('npm start'), await approve());
  // Carries over a valid approval, but its fingerprint belongs to npm start.
  const forged = recipe('rm -rf /', {
    shell: { ...stored.shell, enabled: true, command: 'rm -rf /' },
  });
  expect(() => assertShellConfigApprovedForRun(forged)).toThrow(
    'Preview shell command needs approval before it can run.',
  );
});
