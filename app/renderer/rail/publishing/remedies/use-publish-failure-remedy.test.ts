/*
 * Renders the remedy hook with mocked actions, a mocked desktop bridge and a mocked support chat,
 * then checks which action an error text leads to and what a click changes. The mocks are shared
 * by the tests, so their recorded calls are cleared before each one. Tests vary what is available
 * through the second parameter of `remedyFor` or by replacing the bridge.
 */
import { act, cleanup, renderHook } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { DeploymentRun } from '../../../services/cloud/deployments/deployment-run';
import * as supportChat from '../../../services/support-chat/support-chat';
import { usePublishFailureRemedy } from './use-publish-failure-remedy';

const help = {
  repair: vi.fn(async () => {}),
  openSettings: vi.fn(),
  publish: vi.fn(),
};
const githubIntegration = {
  manageRepositories: vi.fn(async (): Promise<object> => ({ success: true })),
};
const openExternal = vi.fn(async () => {});
const showSupportChat = vi.spyOn(supportChat, 'showSupportChat').mockReturnValue();

beforeEach(() => {
  // Clears the recorded calls but keeps the default implementations, so `manageRepositories` still
  // reports success.
  vi.clearAllMocks();
  vi.stubGlobal('DesktopBridge', { githubIntegration, openExternal });
  vi.spyOn(supportChat, 'isSupportChatEnabled').mockReturnValue(true);
});
afterEach(() => {
  // Unmounts the rendered hooks while the stubbed bridge still exists.
  cleanup();
  vi.unstubAllGlobals();
});

/**
 * The result object stays the same while its `current` changes with each render, so tests read
 * `current` again after a click.
 */
const remedyFor = (text: string, given: object = help) =>
  renderHook(() => usePublishFailureRemedy(text, { id: 'r1' } as DeploymentRun, given)).result;
const ACCESS = 'Connect the Vostrel GitHub App or update its repository access.';

it.each([
  ['Wait for it to finish.', undefined, null],
  ['GitHub App authorization is not configured.', 'Contact support', showSupportChat],
  ['Install GitHub CLI.', 'Install GitHub CLI', openExternal],
  ['All publish slots are used.', 'View billing', help.openSettings],
  ['Run gh auth login.', 'Open Code Backup', help.openSettings],
  [ACCESS, 'Manage GitHub access', githubIntegration.manageRepositories],
  ['Connect the Vostrel GitHub App.', 'Open Code Backup', help.openSettings],
  ['GitHub App setup timed out.', 'Set up GitHub App', help.publish],
  ['Click Publish again.', 'Try publishing again', help.publish],
  ['No such module', 'Fix with Agent', help.repair],
])(
  'for the publishing error %j, the user is offered the action "%s"',
  async (text, label, helper) => {
    const remedy = remedyFor(text);
    expect(remedy.current.action?.label).toBe(label);
    // Some click handlers return before their work is done. The awaited `act` lets the work and
    // its state updates settle before the checks.
    await act(async () => remedy.current.action?.onClick());
    if (helper) expect(helper).toHaveBeenCalledOnce();
    expect(remedy.current.recoveryError).toBeNull();
  },
);

it('if the best action for a publishing error isn’t available, the user is offered an agent’s help or the settings', () => {
  // Without the integration, `ACCESS` falls back to the settings. The billing error falls back to
  // the agent, because only `repair` is passed.
  vi.stubGlobal('DesktopBridge', {});
  const { repair } = help;
  expect(remedyFor('All publish slots are used.', { repair }).current.action?.label).toBe(
    'Fix with Agent',
  );
  expect(remedyFor(ACCESS).current.action?.label).toBe('Open Code Backup');
  expect(remedyFor('No such module', {}).current.action).toBeUndefined();
});

it('a publishing error disappears if the offered action succeeds, and stays if the action fails', async () => {
  const remedy = remedyFor('No such module');
  // Only the first call is rejected. The second click reaches the default implementation, which
  // succeeds.
  help.repair.mockRejectedValueOnce(new Error('The chat could not be created.'));
  await act(async () => remedy.current.action?.onClick());
  expect(remedy.current).toMatchObject({
    visible: true,
    recoveryError: 'The chat could not be created.',
  });
  await act(async () => remedy.current.action?.onClick());
  expect(remedy.current).toMatchObject({ visible: false, recoveryError: null });
});
