/*
 * Tests the repair action against a mocked cloud service, reading the saved first prompt back from
 * the outbox. Both tests share one set of actions and one changeable `inputs` object, so each must
 * leave them as it found them.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { readSetupKickoff } from '../projects/setup-kickoff-outbox';
import { cloudApi } from '../services/cloud/cloud-api';
import type { DeploymentRun } from '../services/cloud/deployments/deployment-run';
import { createPublishFailureActions, type PublishFailureActionInputs } from './publish-help';

const inputs = {
  project: { id: 'p', checkout_binding_id: 'b' } as PublishFailureActionInputs['project'],
  projectPath: '/shop',
  newChatDefaults: () => ({ model_selection: 'm' }),
  openConversation: vi.fn(),
  openSettings: vi.fn(),
  invalidateSidebar: vi.fn(),
};
/**
 * The getter returns the same object each time, so a test can change the project while a repair is
 * under way.
 */
const { repair } = createPublishFailureActions(() => inputs);
const run = {
  id: 'dep_1',
  status: 'failed',
  failureStage: 'building',
  commitSha: 'abc',
  runnerOutput: `${'x'.repeat(20_000)}end`,
} as DeploymentRun;

beforeEach(() => {
  vi.clearAllMocks();
  // Starts again for each test, so the first chat created in either one is `c1`.
  let count = 0;
  vi.spyOn(cloudApi, 'createConversation').mockImplementation(async () => {
    count += 1;
    return { id: `c${count}` } as never;
  });
});

it('asking an agent to repair a failed deployment opens a new chat whose first prompt contains the error and the log', async () => {
  // The second call begins while the first still waits for its chat, and must return without
  // creating another.
  await Promise.all([repair?.(run, 'No such module'), repair?.(run, 'No such module')]);
  expect(cloudApi.createConversation).toHaveBeenCalledExactlyOnceWith({
    project_id: 'p',
    checkout_binding_id: 'b',
    model_selection: 'm',
  });
  expect(inputs.openConversation).toHaveBeenCalledWith({ id: 'c1' });
  const kickoff = readSetupKickoff('c1');
  expect(kickoff?.clientMessageId).toBe('deployment-repair:c1');
  // The introduction is left out of the comparison. The log is 20,003 characters long, and its
  // last 12,000 are 11,997 times "x" and "end".
  expect(kickoff?.message.split('\n\n').slice(1)).toEqual([
    'Publish: dep_1\nStage: building\nCommit: abc',
    'Original publish workspace: /shop',
    'Error:\nNo such module',
    `Publish log (last 12,000 characters):\n${'x'.repeat(11_997)}end`,
  ]);
});

it("doesn't open the new chat for repairing a failed publish if the user has left the project", async () => {
  const { project } = inputs;
  // Not awaited yet: the call has run up to the creation of the chat, so the next line changes the
  // project in the middle of it.
  const done = repair?.(null, 'Offline', '/shop-worktrees/a');
  inputs.project = null;
  await done;
  expect(inputs.openConversation).not.toHaveBeenCalled();
  expect(inputs.invalidateSidebar).toHaveBeenCalled();
  const message = readSetupKickoff('c1')?.message;
  expect(message).toContain('before a publish run was created.');
  expect(message).toContain('Original publish workspace: /shop-worktrees/a');
  // The project is still null here, so the action refuses before it creates anything.
  await expect(repair?.(null, 'Offline')).rejects.toThrow('Open the project before');
  inputs.project = project;
});
