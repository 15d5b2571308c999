import { join } from 'node:path';
import type { ManagedCustodyState } from '../app/features/project-source/contract/custody';
import { ForgeCredentialBroker } from '../app/features/project-source/main/custody/credential-broker';
import { ForgeCustodyService } from '../app/features/project-source/main/custody/custody-service';
import { ForgeCustodyClient } from '../app/features/project-source/main/custody/forge-custody-client';
import { createVostrelGitCertificateInstaller } from '../app/features/project-source/main/custody/trusted-certificate';
import { initializeManagedCheckout } from '../app/features/project-source/main/publishing/initialize-managed-checkout';
import { createAccountFilePathGetters } from '../app/main/credentials/account-paths';

interface Person {
  accessToken: string;
  accountId: string;
}

export async function askCloud(
  address: string,
  path: string,
  body: object,
  person?: Person,
): Promise<Record<string, string>> {
  const response = await fetch(address + path, {
    method: 'POST',
    headers: {
      'Content-Type': 'application/json',
      ...(person && { Authorization: `Bearer ${person.accessToken}` }),
    },
    body: JSON.stringify(body),
  });
  return (await response.json()) as Record<string, string>;
}

/** Starts only the part of the application that backs up projects, without a window. */
export async function startBackups(address: string, home: string, scripts: string) {
  const signIn = await askCloud(address, '/auth/dev-login', { profile: 'host' });
  const person = { accessToken: String(signIn.access_token), accountId: 'ada' };
  const client = new ForgeCustodyClient({
    apiBaseUrl: address,
    getAuth: () => person,
    trustCertificate: createVostrelGitCertificateInstaller(home),
  });
  const broker = new ForgeCredentialBroker({
    client,
    refreshAuth: async () => {},
    userDataPath: join(home, "user's data"),
    helperPath: join(scripts, 'main/git-credential-vostrel.js'),
  });
  await broker.start();
  const service = new ForgeCustodyService({
    client,
    getAuth: () => person,
    checkpointRepositoryPath: createAccountFilePathGetters(home).checkpointRepositoryPath,
    onState: () => {},
    debounceMs: 0,
    initializeCheckout: ({ projectPath, ...checkout }) =>
      initializeManagedCheckout({
        ...checkout,
        root: projectPath,
        connection: broker.connectionFor(checkout.projectId, checkout),
      }),
  });

  return {
    broker,
    /** Creates a project that is only stored on Vostrel Git. */
    async newProject(folder: string): Promise<string> {
      const checkout = {
        device_id: 'd',
        local_path: folder,
        realpath_key: folder,
        git_remote_fingerprint: 'none',
        git_root_fingerprint: 'none',
        checkout_kind: 'primary',
      };
      const project = { name: 'Shop', project_origin: 'new', checkout };
      return String((await askCloud(address, '/projects', project, person)).id);
    },
    savedChats: (projectId: string) => service.savedChats(projectId),
    async backUp(
      projectId: string,
      projectPath: string,
      chats: Record<string, string> = {},
    ): Promise<ManagedCustodyState> {
      const identity = { name: 'V', email: 'v@x' };
      const findChats = async () => new Map(Object.entries(chats));
      await service.requestBackup({ projectId, projectPath, identity, findChats });
      return service.stateFor(projectId);
    },
  };
}

export type Backups = Awaited<ReturnType<typeof startBackups>>;
