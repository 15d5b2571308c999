/*
 * Checks how a request for a backup is answered, by calling the request channel on an in-memory
 * shell for a project with various storage providers.
 */
import { expect, it, vi } from 'vitest';
import { createMemoryShell } from '../../../../shell/memory';
import { custodyChannels, type SourceStorageProvider } from '../../contract/custody';
import { setupForgeCustodyIpc } from './custody-channels';

const projectId = 'proj_0123456789ab';
/**
 * Wraps the provider in an async function, so that `noAnswer` can stand in the same column and
 * reject instead.
 */
const is = (provider: SourceStorageProvider | null) => async () => provider;
const noAnswer = () => Promise.reject(new Error('No answer.'));

// The last two columns tell whether the folder is open and whether success is expected. An unknown
// provider or a failed lookup doesn't count as a refusal.
it.each([
  ['kept on Vostrel Git', is('vostrel'), true, true],
  ['that has no home yet', is(null), true, true],
  ['kept on GitHub', is('github'), true, false],
  ['of which the cloud service says nothing', noAnswer, true, true],
  ['whose folder is not open here', is('vostrel'), false, false],
])('begins a backup of a project %s, or refuses', async (_name, provider, isOpen, success) => {
  const shell = createMemoryShell();
  const requestBackup = vi.fn(async () => {});
  setupForgeCustodyIpc(shell.channels, {
    service: { requestBackup, stateFor: () => ({ kind: 'idle' }) },
    authorizeProjectRoot: async () => isOpen,
    getProjectRootGeneration: () => 1,
    getProjectSourceProvider: provider,
  });
  const request = { projectId, projectPath: '/shop' };
  expect(await shell.call(custodyChannels.custodyRequestBackup, request)).toEqual({ success });
  expect(requestBackup).toHaveBeenCalledTimes(success ? 1 : 0);
});
