import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { parseEnv } from 'node:util';
import { type Environment, isDevelopmentRun, SETTING } from '../../base/common/setting-names';
import {
  optionalTrimmed,
  PACKAGED_BUILD_METADATA_KEYS,
  redactUrl,
  resolveBuildIdentity,
} from './release-configuration';

export interface StartupEnvOptions {
  applicationFolder: string;
  isPackaged: boolean;
  /** The folder of the main process's script. */
  dirname: string;
  resourcesPath: string;
  processEnv?: Environment;
}

const ARCHIVE = 'app.asar';
const UNPACKED_ARCHIVE = 'app.asar.unpacked';

/**
 * Returns the possible paths of the settings file. The first one that exists is used. The working folder isn't searched:
 * it may be a cloned repository, whose `.env` could then choose the programs that the application runs.
 */
export function resolveStartupEnvPaths({
  applicationFolder,
  isPackaged,
  dirname: scriptFolder,
  resourcesPath,
  processEnv = process.env,
}: StartupEnvOptions): string[] {
  const outputRoot = join(dirname(scriptFolder), '.env');
  const application = join(applicationFolder, '.env');
  if (!isPackaged) {
    return isDevelopmentRun(processEnv) ? [application, outputRoot] : [outputRoot, application];
  }
  const folders = [
    join(resourcesPath, ARCHIVE),
    applicationFolder,
    join(resourcesPath, UNPACKED_ARCHIVE),
    resourcesPath,
  ];
  return [
    outputRoot,
    ...folders.map((folder) => join(folder, 'dist', 'release', '.env')),
    ...folders.map((folder) => join(folder, 'dist', '.env')),
    application,
  ];
}

function readEnvFile(path: string): Environment {
  try {
    return parseEnv(readFileSync(path, 'utf8')) as Environment;
  } catch {
    return {};
  }
}

/** Reads this build's settings file into the environment, and returns its path. */
export function loadStartupEnv(options: StartupEnvOptions): string | null {
  const { isPackaged, processEnv = process.env } = options;
  const path = resolveStartupEnvPaths(options).find((candidate) => existsSync(candidate));
  if (!path) return null;

  const settings = readEnvFile(path);
  for (const [name, value] of Object.entries(settings)) {
    // In packaged applications, the settings file overrides existing environment variables, because an updated
    // application inherits the variables of the old version.
    if (isPackaged || processEnv[name] === undefined) processEnv[name] = value;
  }
  if (isPackaged) {
    for (const name of PACKAGED_BUILD_METADATA_KEYS) {
      if (settings[name] === undefined) delete processEnv[name];
    }
  }
  return path;
}

export interface StartupConfigLog {
  applicationFolder: string;
  resourcesPath: string;
  appDisplayName: string;
  isPackagedApp: boolean;
  resolvedEnvPath: string | null;
  userDataPath: string;
}

/** Logs the folders and servers that the application uses, without secrets in the addresses. */
export function logStartupConfig(facts: StartupConfigLog, env: Environment = process.env): void {
  console.info('[startup] Runtime configuration:', {
    packaged: facts.isPackagedApp,
    appName: facts.appDisplayName,
    appPath: facts.applicationFolder,
    resourcesPath: facts.resourcesPath,
    userDataPath: facts.userDataPath,
    envPath: facts.resolvedEnvPath,
    buildIdentity: resolveBuildIdentity(env),
    apiUrl: redactUrl(env[SETTING.apiUrl]),
    wsUrl: redactUrl(env[SETTING.websocketUrl]),
    centrifugoWsUrl: redactUrl(env[SETTING.centrifugoWebsocketUrl]),
  });
  if (facts.isPackagedApp && !optionalTrimmed(env[SETTING.apiUrl])) {
    console.warn(
      `[startup] ${SETTING.apiUrl} is empty in the packaged build; the application will fall back to localhost. ` +
        "Make sure that the release folder's .env was generated from the correct VOSTREL_BUILD_ENV_FILE.",
    );
  }
}
