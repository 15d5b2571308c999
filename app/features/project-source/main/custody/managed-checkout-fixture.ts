import { appendFile } from 'node:fs/promises';
import { join } from 'node:path';
import { vi } from 'vitest';
import type { HostedProject } from '../../../../../local/cloud/git-host/git-host-fixture';

/** As it stands in a file of settings: git itself would take a process for each. */
function asText([key, value]: [string, string]): string {
  const [, section, name, setting] = /^(\w+)\.(?:(.*)\.)?(\w+)$/.exec(key) ?? [];
  return `[${section}${name ? ` "${name}"` : ''}]\n\t${setting} = "${value}"\n`;
}

/** Notes in the project's checkout where it is kept, and how git signs in there. Answers the address. */
export async function manageCheckout({ id, folder, mint, origin, work }: HostedProject) {
  // They would win over the checkout's own settings.
  vi.stubEnv('GIT_SSL_CAINFO', undefined);
  vi.stubEnv('HTTPS_PROXY', undefined);
  const repository = `${id.slice(5, 7)}/${id}`;
  const url = `${origin}/${repository}.git`;
  const answer = `echo username=x-access-token; echo password=${await mint()}`;
  const settings = {
    'user.name': 'Ann',
    'user.email': 'ann@example.com',
    'remote.origin.url': url,
    'remote.origin.fetch': '+refs/heads/*:refs/remotes/origin/*',
    [`credential.${url}.helper`]: `!f() { ${answer}; }; f`,
    'credential.useHttpPath': 'true',
    [`http.${origin}/.sslCAInfo`]: join(folder, 'certificate.pem'),
    [`http.${origin}/.proxy`]: '',
    'vostrel.managed': 'true',
    'vostrel.repository': repository,
    'vostrel.remote': 'origin',
    'vostrel.remoteUrl': url,
  };
  await appendFile(join(work, '.git/config'), Object.entries(settings).map(asText).join(''));
  return { repository, url };
}
