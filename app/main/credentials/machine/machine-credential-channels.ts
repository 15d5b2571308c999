import { CleanUps } from '../../../../base/common/clean-ups';
import type { Environment } from '../../../../base/common/setting-names';
import { resolveAccountId } from '../../../shared/access-token';
import { credentialChannels } from '../../../shared/channels/credentials';
import type { ChannelRegistry, Unsubscribe } from '../../../shell';
import type { MachineCredentials } from './machine-credentials';

export interface MachineCredentialIpcOptions {
  getAccessToken: () => string | null;
  getRuntimeEnv: () => Promise<Environment>;
  machineCredentials: Pick<MachineCredentials, 'getMachineCredentials'>;
}

/** Handles the window's requests to detect the provider sign-ins on this computer. */
export function setupMachineCredentialsIpc(
  channels: ChannelRegistry,
  { getAccessToken, getRuntimeEnv, machineCredentials }: MachineCredentialIpcOptions,
): Unsubscribe {
  const detect = async (force: boolean) => {
    const env = await getRuntimeEnv();
    const accountId = resolveAccountId(getAccessToken());
    return machineCredentials.getMachineCredentials(accountId, env, force);
  };
  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(credentialChannels.detectMachine, (_sender, force) => detect(force === true)),
    channels.handle(credentialChannels.recheckMachine, () => detect(true)),
  );
  return cleanUps.run;
}
