// Sees that the local cloud service runs for as long as the application does.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, mkdirSync, openSync, readFileSync, statSync } from 'node:fs';
import { get } from 'node:http';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

const START_WITHIN_MS = 30_000;
const LARGEST_LOG = 4 * 1024 * 1024;

function openLog() {
  const folder = join(
    process.env.XDG_STATE_HOME || join(homedir(), '.local', 'state'),
    'vostrel-cloud',
  );
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const path = join(folder, 'service.log');
  const isLarge = (statSync(path, { throwIfNoEntry: false })?.size ?? 0) > LARGEST_LOG;
  // Appended to, since a service that runs already may be writing into it.
  const file = openSync(path, isLarge ? 'w' : 'a', 0o600);
  const { size } = statSync(path);
  return { path, file, newText: () => readFileSync(path).subarray(size).toString() };
}

/** Its address: of the service that runs already, or of one started now. */
async function start(program) {
  const log = openLog();
  // The start script serves both run modes with one service, so it also hears the pages that Vite
  // serves. It outlives this process for the next start, hence a log and a process group of its own.
  const service = spawn(process.execPath, [program, '--linger', '--mode', 'development'], {
    detached: true,
    stdio: ['ignore', log.file, log.file],
  });
  closeSync(log.file);
  service.unref();
  const ended = once(service, 'exit').catch((error) => [error.message]);
  const deadline = Date.now() + START_WITHIN_MS;
  while (Date.now() < deadline) {
    const end = await Promise.race([ended, delay(30)]);
    const ready = /^\{"address":"([^"]+)".*\}$/m.exec(log.newText());
    if (ready) return ready[1];
    if (end) break;
  }
  const said = log.newText().trim();
  throw new Error(`The local cloud service does not start. ${said || `See ${log.path}.`}`);
}

/**
 * Tells the service that it is needed until the signal aborts. Answers when it knows; `ended`
 * settles when the connection does.
 */
async function lease(address, signal) {
  const [answer] = await once(get(`${address}/lease`, { signal, agent: false }), 'response');
  if (answer.statusCode !== 200) throw new Error(`The service answers ${answer.statusCode}.`);
  await once(answer, 'data');
  answer.resume();
  const ended = new Promise((resolve) => {
    answer.once('error', resolve);
    answer.once('close', resolve);
  });
  return { address, ended };
}

async function startAndLease(program, signal) {
  for (let attempt = 1; ; attempt++) {
    const address = await start(program);
    try {
      return await lease(address, signal);
    } catch (error) {
      // It may have ended, as it does when nobody needs it, just before we asked.
      if (attempt === 3 || signal.aborted) throw error;
    }
  }
}

/** Answers the service's address, which stays the same when it has to be started again. */
export async function keepCloudService(program, signal) {
  const first = await startAndLease(program, signal);
  const keep = async ({ ended }) => {
    await ended;
    if (signal.aborted) return;
    console.log('The local cloud service has ended. Starting it again.');
    await delay(1000, undefined, { signal });
    await keep(await startAndLease(program, signal));
  };
  keep(first).catch((error) => {
    if (!signal.aborted) console.error(error.message);
  });
  return first.address;
}
