import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import { parseArgs } from 'node:util';
import { DEV_SERVER_FALLBACK, SETTING } from '../../base/common/setting-names';
import { preventCrashWhenStandardOutputCloses } from '../../base/node/ignore-closed-output';
import { blockOtherUsersFromNodeServers } from '../../base/node/visitor-guard';
import { type CloudService, type RunMode, startCloudService } from './cloud-service';
import { DataFolderInUse, deriveSecretFromKeyFile, getSigningKeyFilePath } from './data-folder';
import { makeExpressSendFiles } from './deployments/version-environment';
import { readGitHubAppSettings } from './github/github-app';
import { isDatabaseLockedError } from './locked-database';
import { isProgramOnPortTrusted } from './program-owner';
import {
  getInheritedSocketDescriptors,
  RETRY_EXIT_CODE,
  startCrashWatchdog,
  waitForApplicationConnectionAttempt,
} from './restart-service-after-crash';
import { readStoredPort } from './stored-port';

const USAGE = `Usage: cloud [options]
  --data FOLDER   the folder for all data (default: vostrel-cloud in the user's data folder)
  --port PORT     the port to use from now on (default: the port chosen at the first start).
                  Use this option if another program permanently uses that port.
  --mode MODE     production (default), development or test
  --linger        exit one minute after the last application that uses the service has quit
  --sockets N     for internal use: the number of open sockets to take over after a crash
  --faults        allow tests to simulate failures (requires --mode test)

When the service is ready, it prints one line:
  {"address":"http://127.0.0.1:…","already_running":false,"key_file":"…"}
Applications use the key in "key_file" to prove that they belong to the same user.
If "already_running" is true, another service is already using the data folder, and this process
exits.

A new service replaces the running service in two cases:
  - The new service is in development mode, and the running service is in production mode.
  - No application is using the running service, and the running service is a different build or was
    started without the client ID of the user's GitHub App.`;

const RUN_MODES: RunMode[] = ['production', 'development', 'test'];
const OTHER_START_MS = 15_000;
/**
 * How long a new service waits if its port is still in use. For example, the port stays open for a while after a crash.
 */
const PORT_RELEASE_MS = 4000;

const defaultFolder = () =>
  join(process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'), 'vostrel-cloud');

/** Reads the command-line options. Returns null if the user has asked for help. */
function readOptions() {
  const { values } = parseArgs({
    options: {
      data: { type: 'string' },
      port: { type: 'string' },
      mode: { type: 'string', default: 'production' },
      linger: { type: 'boolean', default: false },
      faults: { type: 'boolean', default: false },
      sockets: { type: 'string', default: '0' },
      help: { type: 'boolean', default: false },
    },
  });
  if (values.help) return null;
  const runMode = RUN_MODES.find((mode) => mode === values.mode);
  if (!runMode)
    throw new Error(`Unknown mode "${values.mode}". Use production, development or test.`);
  const port = values.port === undefined ? undefined : Number(values.port);
  const isValidPort = port === undefined || (Number.isInteger(port) && port > 0 && port < 65536);
  if (!isValidPort) throw new Error(`"${values.port}" is not a valid port.`);
  return {
    dataFolder: resolve(values.data ?? defaultFolder()),
    port,
    runMode,
    faults: values.faults,
    linger: values.linger,
    inherited: getInheritedSocketDescriptors(Number(values.sockets)),
  };
}

interface RunningService {
  address: string;
  runMode: RunMode;
  build?: string;
  githubApp?: string;
}

interface Health {
  service?: string;
  run_mode: RunMode;
  build?: string;
  github_app?: string;
}

async function findRunningService(dataFolder: string): Promise<RunningService | null> {
  const port = await readStoredPort(dataFolder);
  if (port === null) return null;
  if (!(await isProgramOnPortTrusted(port))) return null;
  const address = `http://127.0.0.1:${port}`;
  const answer = await fetch(`${address}/health`, { signal: AbortSignal.timeout(2000) })
    .then((response) => response.json() as Promise<Health>)
    .catch(() => null);
  if (answer?.service !== 'vostrel-cloud') return null;
  const { run_mode, build, github_app } = answer;
  return { address, runMode: run_mode, build, githubApp: github_app };
}

/** Asks a running service to end, so that this one can replace it. Returns false if the running service refuses. */
async function requestReplacement(
  dataFolder: string,
  address: string,
  condition: 'always' | 'unless-used',
): Promise<boolean> {
  const proof = await deriveSecretFromKeyFile(dataFolder);
  const path = condition === 'always' ? '/make-way' : '/make-way/unless-used';
  try {
    const response = await fetch(address + path, {
      method: 'POST',
      headers: { 'X-Vostrel-Owner': proof ?? '' },
    });
    return response.ok;
  } catch {
    // If the other service doesn't respond, it has probably ended, so this one can replace it.
    return true;
  }
}

/**
 * Returns the condition that must be met before this service may replace the running one, or null if it may never do
 * so.
 */
function getReplacementCondition(
  running: RunningService,
  own: { runMode: RunMode; build: string; githubAppId: string | undefined },
): 'always' | 'unless-used' | null {
  if (own.runMode === 'development' && running.runMode === 'production') return 'always';
  const lacksGitHubApp = own.githubAppId !== undefined && running.githubApp !== own.githubAppId;
  return running.build !== own.build || lacksGitHubApp ? 'unless-used' : null;
}

const buildOf = async (program = '') =>
  createHash('sha256')
    .update(await readFile(program))
    .digest('hex');

const announce = (dataFolder: string, address: string, alreadyRunning: boolean) =>
  console.log(
    JSON.stringify({
      address,
      already_running: alreadyRunning,
      key_file: getSigningKeyFilePath(dataFolder),
    }),
  );

async function run() {
  const options = readOptions();
  if (!options) {
    console.log(USAGE);
    return;
  }
  // Only this user may read the database and its journals, wherever the folder is.
  process.umask(0o077);
  let service: CloudService | undefined;
  let releasePort: (() => Promise<void>) | undefined;
  const end = async () => {
    // The process must end even if closing the service hangs.
    setTimeout(() => process.exit(1), 5000).unref();
    await releasePort?.();
    await service?.close();
    process.exit(0);
  };
  // Starts the process that restarts the service after a crash. Must not be called before an application has connected,
  // or a service that crashes at every start would be restarted forever.
  const startPortKeeper = () => {
    if (!service) return;
    const ownCommand = process.argv.filter((argument) => !argument.startsWith('--sockets='));
    releasePort ??= startCrashWatchdog(service.listening, (count) => [
      ...ownCommand,
      `--sockets=${count}`,
    ]);
  };
  const restartsAfterCrash = options.linger && process.platform !== 'win32';
  const githubApp = readGitHubAppSettings(process.env);
  const build = await buildOf(process.argv[1]);
  const startedAt = Date.now();
  while (!service) {
    try {
      service = await startCloudService({
        dataFolder: options.dataFolder,
        port: options.port,
        inherited: options.inherited,
        runMode: options.runMode,
        faults: options.faults,
        developmentOrigin: new URL(process.env[SETTING.developmentServerUrl] || DEV_SERVER_FALLBACK)
          .origin,
        diagnosticsFolder: process.env[SETTING.diagnosticsFolder] || undefined,
        githubApp,
        build,
        onUsed: restartsAfterCrash ? startPortKeeper : undefined,
        onUnused: options.linger ? end : undefined,
        onReplaced: end,
      });
    } catch (error) {
      const isFolderInUse = error instanceof DataFolderInUse;
      const isPortTaken = (error as NodeJS.ErrnoException).code === 'EADDRINUSE';
      let retryForMs = 0;
      if (isFolderInUse) retryForMs = OTHER_START_MS;
      else if (isPortTaken) retryForMs = PORT_RELEASE_MS;
      if (Date.now() - startedAt >= retryForMs) {
        const isAwaited =
          options.inherited && (await waitForApplicationConnectionAttempt(options.inherited));
        // Ends with an exit code that tells the watchdog to start the service again, because an application is waiting
        // for it.
        if (isAwaited) process.exit(RETRY_EXIT_CODE);
        throw error;
      }
      // If another process of the service is using the data folder, finds out how to reach it.
      const running = isFolderInUse ? await findRunningService(options.dataFolder) : null;
      if (running) {
        const { runMode, dataFolder } = options;
        const own = { runMode, build, githubAppId: githubApp?.clientId };
        const condition = getReplacementCondition(running, own);
        const isEnding =
          condition !== null && (await requestReplacement(dataFolder, running.address, condition));
        if (!isEnding) {
          announce(dataFolder, running.address, true);
          return;
        }
      }
      await new Promise((resolveWait) => setTimeout(resolveWait, 100));
    }
  }
  process.once('SIGTERM', end);
  process.once('SIGINT', end);
  announce(options.dataFolder, service.address, false);
}

function explain(error: unknown): string {
  if (error instanceof DataFolderInUse) {
    return 'Another instance of the cloud service is using the data folder, but is not responding. Stop that process, then try again.';
  }
  if (isDatabaseLockedError(error)) {
    return 'Another program has locked the cloud service’s data. Quit that program, or wait until it has finished.';
  }
  const { code, port, message } = error as NodeJS.ErrnoException & { port?: number };
  return code === 'EADDRINUSE'
    ? `Another program is using port ${port}, which the cloud service needs. Quit that program.`
    : message;
}

preventCrashWhenStandardOutputCloses();
blockOtherUsersFromNodeServers(join(import.meta.dirname, 'visitor-guard.cjs'));
makeExpressSendFiles(join(import.meta.dirname, 'send-file.cjs'));
run().catch((error) => {
  console.error(explain(error));
  process.exit(1);
});
