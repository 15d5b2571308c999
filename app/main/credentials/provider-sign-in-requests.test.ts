import { expect, it, onTestFinished, vi } from 'vitest';
import { credentialChannels } from '../../shared/channels/credentials';
import { createMemoryShell } from '../../shell/memory';
import { type AccountCredentials, providerSignInRequests } from './service';

it('a ChatGPT account is connected also while the programs of the agents are not there yet', async () => {
  const shell = createMemoryShell();
  const status = { connected: true, accountLabel: 'ChatGPT', planType: 'plus', expiresAt: 1 };
  const refreshRuntimeCredentials = vi.fn(async () => {});
  const getRuntimeEnv = vi.fn(async () => ({}));
  const accountCredentials = {
    currentAccountId: () => 'ada',
    codexOAuth: { connect: async () => status },
    machineCredentials: { getMachineCredentials: async () => ({}) },
    ...{ getRuntimeEnv, refreshRuntimeCredentials },
  } as unknown as AccountCredentials;
  onTestFinished(providerSignInRequests.create({ shell } as never, { accountCredentials }));

  getRuntimeEnv.mockRejectedValueOnce(new Error('They are still being set up.'));
  expect(await shell.call(credentialChannels.codexOAuth.connect)).toEqual(status);
  expect(refreshRuntimeCredentials).not.toHaveBeenCalled();
  expect(await shell.call(credentialChannels.codexOAuth.connect)).toEqual(status);
  expect(refreshRuntimeCredentials).toHaveBeenCalledOnce();
});
