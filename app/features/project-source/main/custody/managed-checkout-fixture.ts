import { join } from 'node:path';
import { vi } from 'vitest';
import type { HostedProject } from '../../../../../local/cloud/git-host/git-host-fixture';
import { setGitIdentity } from '../project-fixture';
import { configureManagedRemote } from '../publishing/managed-remote';

/**
 * Connects the project's checkout with Vostrel Git, as the application does. Returns the repository's name and address.
 */
export async function connectCheckoutToVostrelGit(project: HostedProject) {
  const { id, folder, mint: mintToken, origin, work: checkout } = project;
  // Unsets this variable, because it would take precedence over the checkout's own settings.
  vi.stubEnv('GIT_SSL_CAINFO', undefined);
  // Prevents git from reading all of the system's certificates for each command, which takes time.
  vi.stubEnv('GIT_SSL_CAPATH', folder);
  const repository = `${id.slice(5, 7)}/${id}`;
  const url = `${origin}/${repository}.git`;
  const signIn = `echo username=x-access-token; echo password=${await mintToken()}`;
  await setGitIdentity(checkout);
  await configureManagedRemote(checkout, {
    remoteUrl: url,
    credentialHelper: `!f() { ${signIn}; }; f`,
    certificate: join(folder, 'certificate.pem'),
  });
  return { repository, url };
}
