/*
 * Runs the approval policy with a mocked dialog and a faked clock. A test first requests a token,
 * then exchanges it for an approval stored in the configuration, and finally checks that
 * configuration as it would be before a run. The policy keeps its grants in memory, so each test
 * gets a new instance.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { PreviewConfig } from '../../../contract/previews';
import {
  assertShellConfigApprovedForRun,
  BrowserWorkspaceShellApprovalPolicy,
} from './shell-approval';

const createConfig = (command: string, change: Partial<PreviewConfig> = {}): PreviewConfig => ({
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
 * Index of the button that the mocked dialog reports: 0 approves the command, 1 cancels.
 */
let answer = 0;
const showMessage = vi.fn(async () => answer);
let policy: BrowserWorkspaceShellApprovalPolicy;
beforeEach(() => {
  answer = 0;
  showMessage.mockClear();
  // With only `Date` faked, a test can move the clock past the expiry while real timers keep
  // working.
  vi.useFakeTimers({ toFake: ['Date'] });
  policy = new BrowserWorkspaceShellApprovalPolicy({ showMessage }, () => undefined);
});
afterEach(() => {
  vi.useRealTimers();
});

const approve = async (command = 'npm start') =>
  (await policy.requestApproval('bws_1', '/project', command)).approvalToken;
const applyApproval = (next: PreviewConfig, token?: string, stored: PreviewConfig | null = null) =>
  policy.applyShellApprovalToConfig('bws_1', stored, next, token);

it('the approval of a shell command can be used to save only one preview configuration', async () => {
  // Trimming and the change of `\r\n` to `\n` turn this text into `a\nb`, so its fingerprint
  // matches the configuration below.
  const token = await approve('a\r\nb ');
  const stored = applyApproval(createConfig('a\nb'), token);
  expect(() => assertShellConfigApprovedForRun(stored)).not.toThrow();
  expect(() => applyApproval(createConfig('a\nb'), token)).toThrow('is invalid or has expired.');
  // A new approval is only required if the command, its folder or the shell changes.
  const changed = applyApproval(
    createConfig('a\nb', { expectedUrl: 'http://localhost:1/' }),
    undefined,
    stored,
  );
  expect(changed.shell?.approval).toEqual(stored.shell?.approval);
  expect(() =>
    applyApproval(createConfig('a\nb', { cwd: '/project/web' }), undefined, stored),
  ).toThrow('approval is required before saving.');
});

it('a command can’t be saved with an expired approval or the approval of another command', async () => {
  const token = await approve();
  // Spaces inside a command count, so two spaces give another fingerprint. Neither this failure
  // nor the next one uses up the token, which is why it still works afterwards.
  expect(() => applyApproval(createConfig('npm  start'), token)).toThrow(
    'does not match the current command.',
  );
  expect(() =>
    policy.applyShellApprovalToConfig('bws_2', null, createConfig('npm start'), token),
  ).toThrow('is invalid for this workspace.');
  expect(applyApproval(createConfig('npm start'), token).shell?.approval?.approvedBy).toBe('main');

  const late = await approve();
  // The lifetime is 600,000 ms and a grant is dropped once `expiresAt <= Date.now()`, so it has
  // already expired at exactly this moment.
  vi.setSystemTime(Date.now() + 600_000);
  expect(() => applyApproval(createConfig('npm start'), late)).toThrow(
    'is invalid or has expired.',
  );

  answer = 1;
  await expect(approve()).rejects.toThrow('Preview shell command approval was canceled.');
  await expect(approve(' ')).rejects.toThrow('requires a working directory and command.');
  // Two approvals and one cancellation opened the dialog. The blank command was rejected before
  // it.
  expect(showMessage).toHaveBeenCalledTimes(3);
});

it('a command can’t be run with an approval that was copied from another command', async () => {
  const stored = applyApproval(createConfig('npm start'), await approve());
  // The copied approval still holds the fingerprint of `npm start`. The check computes the
  // fingerprint again from `rm -rf /`, so the two differ.
  const forged = createConfig('rm -rf /', {
    shell: { ...stored.shell, enabled: true, command: 'rm -rf /' },
  });
  expect(() => assertShellConfigApprovedForRun(forged)).toThrow(
    'Preview shell command needs approval before it can run.',
  );
});
