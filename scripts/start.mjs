// `npm start` and, with --dev, `npm run dev`: sets the machine up, builds what changed, sees that the
// local cloud service runs, and runs the application until it ends.
//
// What application and start script agree on:
// - SIGTERM asks the application to quit without a question, unless that loses what somebody has
//   written: `{ stays: true }` says that they declined. Ctrl-C and a closed terminal reach this
//   script alone, since the application has a process group of its own, and it hands them on as that.
// - An application that ends with the exit code named in VOSTREL_RESTART_EXIT_CODE is started again.
// - What the person at the terminal should read, the application sends as a message `{ line }`. All else
//   that it writes goes to a log file; in development to the terminal, where its developer looks.
// - Why the local cloud service does not start again, the application hears as `{ cloudServiceFailure }`,
//   and null once it runs.
// - With VOSTREL_HAND_OVER_ONLY the application hands its command line to the one that runs already, or
//   asks to be started again when there is none.
// - VOSTREL_START_SCRIPT names this script, so that a link can start the application in the same way.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, existsSync, statSync } from 'node:fs';
import { delimiter, dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { resolveMainEntry } from '../app/scripts/resolve-main-entry.cjs';
import { build, endBundler, outputFolder } from './build.mjs';
import { setUp } from './setup.mjs';
import { keepCloudService } from './start/cloud-service.mjs';
import { leaveNpm } from './start/leave-npm.mjs';
import { openLog, stateFolder } from './start/log-file.mjs';
import { servePage } from './start/page-server.mjs';

const root = dirname(dirname(fileURLToPath(import.meta.url)));
const RESTART_EXIT_CODE = 75;
/** npm passes on signals that the terminal has sent us already. */
const SAME_SIGNAL_MS = 500;

const parameters = process.argv.slice(2);
const isDevelopment = parameters.includes('--dev');
let applicationParameters = parameters.filter((parameter) => parameter !== '--dev');

const { env } = process;
const end = new AbortController();
let application = null;
let askedAt = 0;
let cloudServiceFailure = null;

function quit() {
  const sinceAsked = Date.now() - askedAt;
  if (askedAt > 0 && sinceAsked < SAME_SIGNAL_MS) return;
  if (!application) process.exit(1);
  if (askedAt > 0) {
    console.log('Ending the application at once.');
    process.kill(-application.pid, 'SIGKILL');
    return;
  }
  askedAt = Date.now();
  application.kill('SIGTERM');
}

function tellCloudServiceFailure(failure) {
  cloudServiceFailure = failure;
  // One that is ending needs no answer.
  if (application?.connected) application.send({ cloudServiceFailure }, () => {});
}

/** Answers the code with which the application ended. */
async function run() {
  const log = isDevelopment ? null : openLog(stateFolder('vostrel'), 'application.log');
  const output = log?.file ?? 'inherit';
  application = spawn(
    process.execPath,
    [join(root, 'app', 'scripts', 'load-application.cjs'), ...applicationParameters],
    { stdio: ['inherit', output, output, 'ipc'], detached: true },
  );
  if (log) closeSync(log.file);
  application.on('message', ({ line, stays }) => {
    if (stays) askedAt = 0;
    else if (log) console.log(line);
  });
  if (cloudServiceFailure) tellCloudServiceFailure(cloudServiceFailure);
  // Not "exit": its last message may come after that.
  const [code, signal] = await once(application, 'close');
  application = null;
  if (code !== 0 && code !== RESTART_EXIT_CODE && askedAt === 0) {
    const reason = signal ? `was ended by ${signal}` : `ended with code ${code}`;
    console.error(`The application ${reason}.${log ? ` Its log: ${log.path}` : ''}`);
  }
  return code ?? 1;
}

/** The service that the environment names, else the local one. */
async function connectCloudService() {
  if (env.VOSTREL_API_URL) return;
  const { address, keyFile } = await keepCloudService(
    join(outputFolder, 'local', 'cloud.js'),
    isDevelopment ? 'development' : 'production',
    end.signal,
    tellCloudServiceFailure,
  );
  const websocketAddress = address.replace('http', 'ws');
  env.VOSTREL_API_URL = address;
  env.VOSTREL_CLOUD_KEY_FILE = keyFile;
  // It takes uploads by its other name.
  env.VOSTREL_OBJECT_STORAGE_ORIGIN = address.replace('127.0.0.1', 'localhost');
  env.VOSTREL_CLOUD_LEASE_URL = `${address}/lease?application`;
  env.VOSTREL_WS_URL = websocketAddress;
  env.VOSTREL_CENTRIFUGO_WS_URL = `${websocketAddress}/connection/websocket`;
}

/** The build replaces only files that differ, which updates the modification time of their folder. */
function lastChangeOfBuild() {
  const folders = ['main', 'main/page', 'local', 'renderer'].map((name) =>
    join(outputFolder, name),
  );
  // The development mode needs no built window.
  const stats = folders.map((folder) => statSync(folder, { throwIfNoEntry: false }));
  return Math.max(...stats.map((status) => status?.mtimeMs ?? 0));
}

/** Who clicks a link waits for no build when the application runs already. Answers whether it does. */
async function handLinkOver() {
  const hasLink = applicationParameters.some((parameter) => parameter.includes('://'));
  if (!hasLink || !existsSync(resolveMainEntry())) return false;
  env.VOSTREL_HAND_OVER_ONLY = '1';
  const code = await run();
  delete env.VOSTREL_HAND_OVER_ONLY;
  if (askedAt > 0) process.exit(1);
  return code === 0;
}

async function start() {
  // A desktop that opens a link may know no Node.js, which the tools of the build look for.
  env.PATH = [env.PATH, dirname(process.execPath)].filter(Boolean).join(delimiter);
  env.VOSTREL_START_SCRIPT = fileURLToPath(import.meta.url);
  env.VOSTREL_RESTART_EXIT_CODE = String(RESTART_EXIT_CODE);
  env.VOSTREL_RUN_MODE = isDevelopment ? 'development' : 'production';
  if (await handLinkOver()) return 0;

  setUp();
  leaveNpm(env);
  const tell = (line) => console.log(line);
  tell('Building Vostrel.');
  await build(['proto', 'local'], tell);
  // The service starts while the rest is built.
  const rest = build(isDevelopment ? ['main'] : ['main', 'window'], tell);
  const connection = connectCloudService().catch(async (error) => {
    // Otherwise the build's messages would follow the reason, which would be overlooked.
    await rest;
    throw error;
  });
  await Promise.all([connection, rest]);
  await endBundler();
  env.VOSTREL_BUILT_AT = String(lastChangeOfBuild());
  tell('Starting Vostrel.');

  env.VOSTREL_SIDECAR_PATH ||= join(outputFolder, 'local', 'agent-runtime.js');

  let page = null;
  if (isDevelopment && !env.VOSTREL_DEV_SERVER_URL) {
    page = await servePage(root);
    env.VOSTREL_DEV_SERVER_URL = page.address;
  }
  let code = await run();
  while (code === RESTART_EXIT_CODE && askedAt === 0) {
    // The first run has taken the link that it was opened with.
    applicationParameters = applicationParameters.filter((parameter) => !parameter.includes('://'));
    if (isDevelopment) await build(['main', 'local']).finally(endBundler);
    code = await run();
  }
  await page?.close();
  return code === RESTART_EXIT_CODE ? 0 : code;
}

// Who closes our output, as `| head` does, must not end the application.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, quit);
try {
  process.exitCode = await start();
} catch (error) {
  console.error(error.message);
  process.exitCode = 1;
}
end.abort();
