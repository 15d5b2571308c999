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
 * The environment variable that sets git's certificate file. It overrides the checkout's own setting `http.sslCAInfo`.
 */
const GIT_VARIABLE = 'GIT_SSL_CAINFO';
/**
 * This application replaces the value of `GIT_SSL_CAINFO`, and saves the user's own value in
 * `VOSTREL_USERS_GIT_SSL_CAINFO`. If the application starts another instance of Vostrel, that instance can read the
 * user's value there.
 */
const USERS_CERTIFICATE_VARIABLE = 'VOSTREL_USERS_GIT_SSL_CAINFO';
const COMBINED_FILENAME = 'git-certificates.pem';

function readOrNothing(path: string): string {
  try {
    return readFileSync(path, 'utf8');
  } catch {
    return '';
  }
}

/**
 * Creates a function that makes git trust the certificate of the local Vostrel Git server, in addition to the user's
 * own certificates.
 */
export function createVostrelGitCertificateInstaller(
  homeFolder: string,
  env: NodeJS.ProcessEnv = process.env,
) {
  const folder = join(homeFolder, '.vostrel');
  const vostrelGitFile = join(folder, 'vostrel-git.pem');
  const combinedFile = join(folder, COMBINED_FILENAME);
  const currentFile = env[GIT_VARIABLE];
  // Whether `GIT_SSL_CAINFO` already points to the combined file. This is the case if another instance of Vostrel has
  // started this one.
  const isReplaced = currentFile && basename(currentFile) === COMBINED_FILENAME;
  const usersFile = isReplaced ? env[USERS_CERTIFICATE_VARIABLE] : currentFile;

  /** Writes the file synchronously, because the caller may run git immediately afterwards. */
  const updateCombinedFile = () => {
    if (!usersFile) return;
    try {
      createOrVerifyPrivateFolder(folder);
      const text = `${readOrNothing(usersFile)}\n${readOrNothing(vostrelGitFile)}`;
      if (readOrNothing(combinedFile) !== text) writeFileAtomicallySync(combinedFile, text, 0o600);
      env[USERS_CERTIFICATE_VARIABLE] = usersFile;
      env[GIT_VARIABLE] = combinedFile;
    } catch (error) {
      console.error('[custody] could not add to the certificates for git:', error);
    }
  };
  updateCombinedFile();

  /** Returns the path of the certificate file, or null for a host with a public certificate. */
  return async (certificate: string | null): Promise<string | null> => {
    if (!certificate) return null;
    const savedCertificate = await readFileIfPresent(vostrelGitFile);
    if (savedCertificate !== certificate) {
      await ensurePrivateDirectory(folder);
      await writePrivateFileAtomically(vostrelGitFile, certificate);
    }
    updateCombinedFile();
    return vostrelGitFile;
  };
}
