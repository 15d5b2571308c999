// Keeps the local cloud service running while the application runs.
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { closeSync, existsSync, fstatSync, readFileSync, writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { getXdgStateFolder, openLogFile } from './log-file.mjs';

const USUAL_START_MS = 15_000;
/** How long to wait before the first attempt to restart the service. */
const FIRST_PAUSE_MS = 1000;
/** How long to wait before each further attempt to restart the service. */
const PAUSE_MS = 3000;
const ENDED_EARLY =
  'Vostrel’s cloud service, which runs on this computer, stopped while it was starting.';

function openState() {
  const folder = getXdgStateFolder('vostrel-cloud');
  const { path, file } = openLogFile(folder, 'service.log');
  const { size } = fstatSync(file);
  return {
    log: path,
    file,
    newText: () => readFileSync(path).subarray(size).toString(),
    build: join(folder, 'build'),
  };
}

/**
 * Prints a message if the service that is already running comes from an earlier build, because a developer's latest
 * changes have no effect then.
 */
function reportOutdatedBuild(program, file, isRunningAlready) {
  const build = createHash('sha256').update(readFileSync(program)).digest('hex');
  if (!isRunningAlready) writeFileSync(file, build);
  else if (existsSync(file) && readFileSync(file, 'utf8') !== build) {
    console.log(
      'Vostrel’s local service is still using an earlier build. ' +
        'To start the new build, quit Vostrel, wait a minute, and start Vostrel again.',
    );
  }
}

/** Starts the service, or finds the one that is already running. Returns its address and the path of its key file. */
async function start(program, runMode, signal) {
  const state = openState();
  // Starts the service with its own log file and process group, because it may run longer than this process.
  const service = spawn(process.execPath, [program, '--linger', '--mode', runMode], {
    detached: true,
    stdio: ['ignore', state.file, state.file],
  });
  closeSync(state.file);
  service.unref();
  const slowStartTimer = setTimeout(() => {
    console.log(
      'Vostrel’s local service is still starting. After an update, this can take a few minutes.',
    );
  }, USUAL_START_MS).unref();
  const response = await waitForAddress(service, state, signal).finally(() =>
    clearTimeout(slowStartTimer),
  );
  if (response) {
    reportOutdatedBuild(program, state.build, response.already_running);
    return { address: response.address, keyFile: response.key_file };
  }
  const output = state.newText().trim();
  const message = [
    'Vostrel could not start its local service.',
    output,
    `See the log: ${state.log}`,
  ]
    .filter(Boolean)
    .join(' ');
  throw Object.assign(new Error(message), { reason: output });
}

/** Waits until the service has written its address to the log. Returns null if the service ends before that. */
async function waitForAddress(service, state, signal) {
  let hasEnded = false;
  const ended = once(service, 'exit')
    .catch(() => {})
    .then(() => {
      hasEnded = true;
    });
  for (;;) {
    await Promise.race([ended, delay(30, undefined, { signal })]);
    // Reads the log before checking `hasEnded`, because a process that has ended may have logged an address. For
    // example, if another service is already running, the process logs the address of that service and ends.
    const line = /^\{"address":.*\}$/m.exec(state.newText())?.[0];
    if (line) return JSON.parse(line);
    if (hasEnded) return null;
  }
}

/**
 * Keeps the service running until the signal aborts, by holding a connection to it open. `ended` resolves when the
 * connection closes, which means that the service has ended.
 */
async function holdLease({ address, keyFile }, signal) {
  const [response] = await once(get(`${address}/lease`, { signal, agent: false }), 'response');
  if (response.statusCode !== 200)
    throw new Error(`Vostrel’s local service returned HTTP status ${response.statusCode}.`);
  await once(response, 'data');
  response.resume();
  const ended = new Promise((resolve) => {
    response.once('error', resolve);
    response.once('close', resolve);
  });
  return { address, keyFile, ended };
}

async function startAndLease(program, runMode, signal) {
  for (let attempt = 1; ; attempt++) {
    const service = await start(program, runMode, signal);
    try {
      return await holdLease(service, signal);
    } catch (error) {
      // An unused service ends by itself, possibly just before the request arrives, so a failed request is repeated.
      if (attempt === 3 || signal.aborted) throw error;
    }
  }
}

/** Starts the service again. Repeats this until it succeeds, because the cause of a failure may be temporary. */
async function startAgain(program, runMode, signal, reportFailure) {
  let lastMessage = null;
  let pauseMs = FIRST_PAUSE_MS;
  for (;;) {
    await delay(pauseMs, undefined, { signal });
    pauseMs = PAUSE_MS;
    try {
      const lease = await startAndLease(program, runMode, signal);
      reportFailure(null);
      return lease;
    } catch (error) {
      signal.throwIfAborted();
      if (error.message !== lastMessage) console.error(error.message);
      lastMessage = error.message;
      reportFailure(error.reason || ENDED_EARLY);
    }
  }
}

/**
 * Starts the service, and restarts it whenever it ends. Returns its address, which stays the same. Calls
 * `reportFailure` with the reason when a restart fails, and with null when the service is running again.
 */
export async function startCloudServiceAndRestartWhenItEnds(
  serviceScriptPath,
  runMode,
  signal,
  reportFailure,
) {
  const firstLease = await startAndLease(serviceScriptPath, runMode, signal);
  const restartWheneverEnded = async () => {
    let lease = firstLease;
    for (;;) {
      await lease.ended;
      signal.throwIfAborted();
      console.log('Vostrel’s local service has stopped. Restarting it.');
      lease = await startAgain(serviceScriptPath, runMode, signal, reportFailure);
    }
  };
  restartWheneverEnded().catch((error) => {
    if (!signal.aborted) console.error(error.message);
  });
  return firstLease;
}
