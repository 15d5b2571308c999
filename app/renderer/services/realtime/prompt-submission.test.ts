/*
 * Tests sending a prompt through a fake bridge, once with a receipt and once with a failing status
 * query.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { READY_BACKEND } from '../../../bridge/fake-bridge';
import { backendChannels, sidecarChannels } from '../../../shared/channels/backend';
import type { ActorCommand } from '../cloud/actors/actor-records';
import { stubMainProcessBridge } from '../session/session-fixture';
import { submitCommandToAgentRuntime } from './prompt-submission';

const COMMAND: ActorCommand = {
  command_id: 'm',
  conversation_id: 'c',
  kind: 'send',
  author_id: 'ada',
  content: 'Hi',
  metadata: {},
};

afterEach(() => vi.unstubAllGlobals());

it('submitCommandToAgentRuntime returns the receipt of an accepted prompt', async () => {
  const fake = stubMainProcessBridge();
  fake.answer(backendChannels.getStatus, () => READY_BACKEND);
  const receipt = { success: true, status: 'accepted', actorSequence: 3 } as const;
  fake.answer(sidecarChannels.submitPrompt, () => receipt);
  // The receipt has no command ID, so the command's own 'm' is returned, and the missing message
  // ID becomes null.
  expect(await submitCommandToAgentRuntime(COMMAND, null)).toMatchObject({
    command_id: 'm',
    actor_sequence: 3,
    message_id: null,
  });
});

it('submitCommandToAgentRuntime throws a retryable error if the agent runtime is unavailable', async () => {
  // Admission fails here, before anything is submitted, so `submitPrompt` needs no answer. The
  // function rethrows the error unchanged, which keeps its `kind` and `retryable`.
  stubMainProcessBridge().answer(backendChannels.getStatus, () => {
    throw new Error('The main process is busy.');
  });
  await expect(submitCommandToAgentRuntime(COMMAND, null)).rejects.toMatchObject({
    kind: 'runtime_admission_unavailable',
    retryable: true,
  });
});
