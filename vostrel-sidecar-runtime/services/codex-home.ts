import { existsSync, mkdirSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Environment } from '../../base/common/setting-names';
import { writeFileAtomicallySync } from '../../base/node/atomic-file';
import type { Logger, RuntimeApplication } from './executables';

/**
 * Returns the folder in which Codex stores its sign-in and settings when agents use it. By default, this isn't the
 * user's own Codex folder, but a separate one with a copy of the user's sign-in.
 */
export function resolveCodexHome(
  app: RuntimeApplication,
  logger: Logger = console,
  env: Environment = process.env,
): string {
  const copiesSignIn = env.VOSTREL_CODEX_AUTH_MIGRATE !== '0';
  const chosenFolder = env.CODEX_HOME?.trim();
  const defaultFolder = join(app.userDataPath, 'codex-home');
  // If agents use a separate folder with a copy of the user's credentials, ignores `CODEX_HOME`, because it names the
  // user's own folder.
  const folder = chosenFolder && !copiesSignIn ? resolve(chosenFolder) : defaultFolder;
  try {
    mkdirSync(folder, { recursive: true });
  } catch (error) {
    logger.warn(`[codex] Failed to create CODEX_HOME at ${folder}:`, error);
    return folder;
  }

  const signInFile = join(folder, 'auth.json');
  const userSignInFile = join(homedir(), '.codex', 'auth.json');
  const mustCopy = copiesSignIn && !existsSync(signInFile) && existsSync(userSignInFile);
  if (!mustCopy) return folder;
  try {
    writeFileAtomicallySync(signInFile, readFileSync(userSignInFile), 0o600);
    logger.info(`[codex] Migrated auth.json from ${userSignInFile} to ${signInFile}`);
  } catch (error) {
    logger.warn(`[codex] Failed to migrate auth.json from ${userSignInFile}:`, error);
  }
  return folder;
}
