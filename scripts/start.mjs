// Implements `npm start` and, with --dev, `npm run dev`: installs missing programs, builds what has changed, starts the
// local cloud service if necessary, and runs the application until it ends.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, existsSync, statSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { resolveMainEntry } from '../app/scripts/resolve-main-entry.cjs';
import { build, outputFolder, stopBundler } from './build.mjs';
import { installRequirements } from './setup.mjs';
import { startCloudServiceAndRestartWhenItEnds } from './start/cloud-service.mjs';
import { getXdgStateFolder, openLogFile } from './start/log-file.mjs';
import { startOrReuseViteServer } from './start/page-server.mjs';
import { removeNpmEnvironment } from './start/remove-npm-environment.mjs';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const RESTART_EXIT_CODE = 75;
/**
 * The terminal sends each signal both to this script and to npm, which forwards it to this script. A second signal
 * within this time is therefore ignored.
 */
const SAME_SIGNAL_MS = 500;

const parameters = process.argv.slice(2);
const isDevelopment = parameters.includes('--dev');
let applicationParameters = parameters.filter((parameter) => parameter !== '--dev');

const { env } = process;
const abortController = new AbortController();
let application = null;
let quitRequestedAt = 0;
let cloudServiceFailure = null;

function quit() {
  const sinceRequest = Date.now() - quitRequestedAt;
  if (quitRequestedAt > 0 && sinceRequest < SAME_SIGNAL_MS) return;
  if (!application) process.exit(1);
  if (quitRequestedAt > 0) {
    console.log('Stopping Vostrel immediately.');
    process.kill(-application.pid, 'SIGKILL');
    return;
  }
  quitRequestedAt = Date.now();
  application.kill('SIGTERM');
}

function tellCloudServiceFailure(failure) {
  cloudServiceFailure = failure;
  // Ignores errors, because the application may be ending at this moment.
  if (application?.connected) application.send({ cloudServiceFailure }, () => {});
}

/** Runs the application until it ends, and returns its exit code. */
async function run() {
  const log = isDevelopment ? null : openLogFile(getXdgStateFolder('vostrel'), 'application.log');
  const output = log?.file ?? 'inherit';
  application = spawn(
    process.execPath,
    [join(root, 'app', 'scripts', 'load-application.cjs'), ...applicationParameters],
    // `detached` keeps Ctrl-C from ending the application directly. This script sends SIGTERM instead.
    { stdio: ['inherit', output, output, 'ipc'], detached: true },
  );
  if (log) closeSync(log.file);
  application.on('message', ({ line, stays: isQuitCanceled }) => {
    if (isQuitCanceled) quitRequestedAt = 0;
    else if (log) console.log(line);
  });
  if (cloudServiceFailure) tellCloudServiceFailure(cloudServiceFailure);
  // Waits for "close" instead of "exit", because the application's last message may arrive after "exit".
  const [code, signal] = await once(application, 'close');
  application = null;
  if (code !== 0 && code !== RESTART_EXIT_CODE && quitRequestedAt === 0) {
    const reason = signal ? `was stopped by ${signal}` : `exited with code ${code}`;
    console.error(`Vostrel ${reason}.${log ? ` See the log: ${log.path}` : ''}`);
  }
  return code ?? 1;
}

/** Starts the local cloud service, unless the environment contains the address of another one. */
async function connectCloudService() {
  if (env.VOSTREL_API_URL) return;
  const { address, keyFile } = await startCloudServiceAndRestartWhenItEnds(
    join(outputFolder, 'local', 'cloud.js'),
    isDevelopment ? 'development' : 'production',
    abortController.signal,
    tellCloudServiceFailure,
  );
  const websocketAddress = address.replace('http', 'ws');
  env.VOSTREL_API_URL = address;
  env.VOSTREL_CLOUD_KEY_FILE = keyFile;
  // Uses "localhost" for uploads, because the application intercepts all requests to 127.0.0.1, which would make large
  // uploads slow.
  env.VOSTREL_OBJECT_STORAGE_ORIGIN = address.replace('127.0.0.1', 'localhost');
  env.VOSTREL_CLOUD_LEASE_URL = `${address}/lease?application`;
  env.VOSTREL_WS_URL = websocketAddress;
  env.VOSTREL_CENTRIFUGO_WS_URL = `${websocketAddress}/connection/websocket`;
}

/**
 * Returns the time when a build last changed a file. This is the modification time of the file's folder, because a
 * build replaces changed files instead of overwriting them.
 */
function lastChangeOfBuild() {
  const folders = ['main', 'main/page', 'local', 'renderer'].map((name) =>
    join(outputFolder, name),
  );
  // Ignores missing folders. In development mode, for example, the window isn't built, so `renderer` may be missing.
  const stats = folders.map((folder) => statSync(folder, { throwIfNoEntry: false }));
  return Math.max(...stats.map((status) => status?.mtimeMs ?? 0));
}

/**
 * Passes a link to the application if it is already running, so that the user needn't wait for a build. Returns
 * whether it was running.
 */
async function handLinkOver() {
  const hasLink = applicationParameters.some((parameter) => parameter.includes('://'));
  if (!hasLink || !existsSync(resolveMainEntry())) return false;
  env.VOSTREL_HAND_OVER_ONLY = '1';
  const code = await run();
  delete env.VOSTREL_HAND_OVER_ONLY;
  if (quitRequestedAt > 0) process.exit(1);
  return code === 0;
}

async function start() {
  // Runs all programs in Vostrel's own folder, as npm does. The operating system starts this script in the folder in
  // which the user has opened a link. Programs such as Claude Code would read their settings from there, and these may
  // come from a cloned repository.
  process.chdir(root);
  // Adds the folder of Node.js to PATH, because the build's tools look for Node.js there. PATH may not contain this
  // folder if the operating system has started this script to open a link.
  env.PATH = [env.PATH, dirname(process.execPath)].filter(Boolean).join(delimiter);
  env.VOSTREL_START_SCRIPT = fileURLToPath(import.meta.url);
  env.VOSTREL_RESTART_EXIT_CODE = String(RESTART_EXIT_CODE);
  env.VOSTREL_RUN_MODE = isDevelopment ? 'development' : 'production';
  if (await handLinkOver()) return 0;

  installRequirements();
  removeNpmEnvironment(env);
  const tell = (line) => console.log(line);
  tell('Building Vostrel.');
  await build(['proto', 'local'], tell);
  // Builds the application while the cloud service starts.
  const applicationBuild = build(isDevelopment ? ['main'] : ['main', 'window'], tell);
  const connection = connectCloudService().catch(async (error) => {
    // Waits for the build before the error is reported, because the build's messages would otherwise hide it.
    await applicationBuild;
    throw error;
  });
  await Promise.all([connection, applicationBuild]);
  await stopBundler();
  env.VOSTREL_BUILT_AT = String(lastChangeOfBuild());
  tell('Starting Vostrel.');

  env.VOSTREL_SIDECAR_PATH ||= join(outputFolder, 'local', 'agent-runtime.js');

  let page = null;
  if (isDevelopment && !env.VOSTREL_DEV_SERVER_URL) {
    page = await startOrReuseViteServer(root);
    env.VOSTREL_DEV_SERVER_URL = page.address;
  }
  let code = await run();
  while (code === RESTART_EXIT_CODE && quitRequestedAt === 0) {
    // Removes links from the command line, because the application has already opened them before the restart.
    applicationParameters = applicationParameters.filter((parameter) => !parameter.includes('://'));
    if (isDevelopment) await build(['main', 'local']).finally(stopBundler);
    code = await run();
  }
  await page?.close();
  return code === RESTART_EXIT_CODE ? 0 : code;
}

// Ignores errors when writing output. Otherwise, the application would end as soon as its output is closed, as in `npm
// start | head`.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, quit);
try {
  process.exitCode = await start();
} catch (error) {
  console.error(error.message);
  process.exitCode = 1;
}
abortController.abort();
