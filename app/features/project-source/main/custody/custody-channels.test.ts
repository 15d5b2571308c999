import { expect, it, vi } from 'vitest';
import { createMemoryShell } from '../../../../shell/memory';
import { custodyChannels } from '../../contract/custody';
import { setupForgeCustodyIpc } from './custody-channels';

type Provider = 'vostrel' | 'github' | null | undefined;

const projectId = 'proj_0123456789ab';

it.each<[string, { provider: Provider; isOpen?: boolean; success: boolean }]>([
  ['kept on Vostrel Git', { provider: 'vostrel', success: true }],
  ['that has no home yet', { provider: null, success: true }],
  ['kept on GitHub', { provider: 'github', success: false }],
  ['of which the cloud service says nothing', { provider: undefined, success: false }],
  ['whose folder is not open here', { provider: 'vostrel', isOpen: false, success: false }],
])('backs up a project %s, or refuses', async (_name, { provider, isOpen = true, success }) => {
  const shell = createMemoryShell();
  const requestBackup = vi.fn(async () => {});
  setupForgeCustodyIpc(shell.channels, {
    service: { requestBackup, stateFor: () => ({ kind: 'idle' }) },
    authorizeProjectRoot: async () => isOpen,
    getProjectRootGeneration: () => 1,
    getProjectSourceProvider: async () => provider,
  });
  const request = { projectId, projectPath: '/shop' };
  expect(await shell.call(custodyChannels.custodyRequestBackup, request)).toEqual({ success });
  expect(requestBackup).toHaveBeenCalledTimes(success ? 1 : 0);
});
