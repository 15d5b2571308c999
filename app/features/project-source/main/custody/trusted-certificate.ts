import { readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { writeFileAtomicallySync } from '../../../../../base/node/atomic-file';
import {
  createOrVerifyPrivateFolder,
  ensurePrivateDirectory,
  readFileIfPresent,
  writePrivateFileAtomically,
} from '../../../../../base/node/private-file';

/**
 * The variable that names git's file of trusted certificates. It takes precedence over the checkout's settings, so git
 * would reject the local host's certificate if the user's file doesn't contain it.
 */
const GIT_VARIABLE = 'GIT_SSL_CAINFO';
/**
 * Keeps the path of the user's own certificate file after `GIT_SSL_CAINFO` was replaced, for applications that this one
 * starts.
 */
const USERS_VARIABLE = 'VOSTREL_USERS_GIT_SSL_CAINFO';
const COMBINED_FILENAME = 'git-certificates.pem';

function readOrNothing(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}

/**
 * Saves the certificate of the local Vostrel Git in the file that checkouts refer to. If the user has set a certificate
 * file for git, this application and the programs that it starts use a copy of it that also contains this certificate.
 */
export function createCertificateTrust(homeFolder: string, env: NodeJS.ProcessEnv = process.env) {
  const folder = join(homeFolder, '.vostrel');
  const own = join(folder, 'vostrel-git.pem');
  const combinedFile = join(folder, COMBINED_FILENAME);
  const chosen = env[GIT_VARIABLE];
  const usersFile = chosen && basename(chosen) === COMBINED_FILENAME ? env[USERS_VARIABLE] : chosen;

  /** Updates the copy synchronously, because the next program may be started right away. */
  const updateCombinedFile = () => {
    if (!usersFile) return;
    try {
      createOrVerifyPrivateFolder(folder);
      const text = `${readOrNothing(usersFile)}\n${readOrNothing(own)}`;
      if (readOrNothing(combinedFile) !== text) writeFileAtomicallySync(combinedFile, text, 0o600);
      env[USERS_VARIABLE] = usersFile;
      env[GIT_VARIABLE] = combinedFile;
    } catch (error) {
      console.error('[custody] could not add to the certificates for git:', error);
    }
  };
  updateCombinedFile();

  /** Returns the path of the certificate file, or null for a host with a public certificate. */
  return async (certificate: string | null): Promise<string | null> => {
    if (!certificate) return null;
    if ((await readFileIfPresent(own)) !== certificate) {
      await ensurePrivateDirectory(folder);
      await writePrivateFileAtomically(own, certificate);
    }
    updateCombinedFile();
    return own;
  };
}
