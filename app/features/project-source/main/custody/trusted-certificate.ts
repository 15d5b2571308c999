import { readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { writeFileAtomicallySync } from '../../../../../base/node/atomic-file';
import {
  claimPrivateFolder,
  ensurePrivateDirectory,
  readFileIfPresent,
  writePrivateFileAtomically,
} from '../../../../../base/node/private-file';

/** It beats git's settings: by itself it would shut the host on this computer out. */
const CHOICE = 'GIT_SSL_CAINFO';
/** What the user has chosen; applications that this one starts find only its own choice otherwise. */
const USERS_CHOICE = 'VOSTREL_USERS_GIT_SSL_CAINFO';
const TOGETHER = 'git-certificates.pem';

function readOrNothing(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}

/**
 * Keeps the certificate of the Vostrel Git on this computer where checkouts name it. Where the user
 * names a file of certificates for git, this application and the programs that it starts get one that
 * has this certificate, too.
 */
export function createCertificateTrust(homeFolder: string, env: NodeJS.ProcessEnv = process.env) {
  const folder = join(homeFolder, '.vostrel');
  const own = join(folder, 'vostrel-git.pem');
  const together = join(folder, TOGETHER);
  const chosen = env[CHOICE];
  const usersFile = chosen && basename(chosen) === TOGETHER ? env[USERS_CHOICE] : chosen;

  /** At once: the next program may be started right after. */
  const addToUsersFile = () => {
    if (!usersFile) return;
    try {
      claimPrivateFolder(folder);
      const text = `${readOrNothing(usersFile)}\n${readOrNothing(own)}`;
      if (readOrNothing(together) !== text) writeFileAtomicallySync(together, text, 0o600);
      env[USERS_CHOICE] = usersFile;
      env[CHOICE] = together;
    } catch (error) {
      console.error('[custody] could not add to the certificates for git:', error);
    }
  };
  addToUsersFile();

  /** Answers the file; null for a host whose certificate everybody knows. */
  return async (certificate: string | null): Promise<string | null> => {
    if (!certificate) return null;
    if ((await readFileIfPresent(own)) !== certificate) {
      await ensurePrivateDirectory(folder);
      await writePrivateFileAtomically(own, certificate);
    }
    addToUsersFile();
    return own;
  };
}
