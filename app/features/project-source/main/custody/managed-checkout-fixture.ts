import { join } from 'node:path';
import { vi } from 'vitest';
import type { HostedProject } from '../../../../../local/cloud/git-host/git-host-fixture';
import { setGitIdentity } from '../project-fixture';
import { configureManagedRemote } from '../publishing/managed-remote';

/** Lets the project's checkout know where it is kept, as the application does. Answers where that is. */
export async function manageCheckout({ id, folder, mint, origin, work }: HostedProject) {
  // They would win over the checkout's own settings.
  vi.stubEnv('GIT_SSL_CAINFO', undefined);
  // Otherwise each command reads all certificates of the system.
  vi.stubEnv('GIT_SSL_CAPATH', folder);
  const repository = `${id.slice(5, 7)}/${id}`;
  const url = `${origin}/${repository}.git`;
  const signIn = `echo username=x-access-token; echo password=${await mint()}`;
  await setGitIdentity(work);
  await configureManagedRemote(work, {
    remoteUrl: url,
    credentialHelper: `!f() { ${signIn}; }; f`,
    certificate: join(folder, 'certificate.pem'),
  });
  return { repository, url };
}
