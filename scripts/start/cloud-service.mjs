// Sees that the local cloud service runs for as long as the application does.
import { spawn } from 'node:child_process';
import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { closeSync, existsSync, fstatSync, readFileSync, writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { openLog, stateFolder } from './log-file.mjs';

const USUAL_START_MS = 15_000;
/** Before it is started again, and between tries that fail. */
const FIRST_PAUSE_MS = 1000;
const PAUSE_MS = 3000;
const ENDED_EARLY = 'It ended while it was starting.';

/** What the service writes, and which build of it runs. */
function openState() {
  const folder = stateFolder('vostrel-cloud');
  const { path, file } = openLog(folder, 'service.log');
  const { size } = fstatSync(file);
  return {
    log: path,
    file,
    newText: () => readFileSync(path).subarray(size).toString(),
    build: join(folder, 'build'),
  };
}

/** An earlier build may serve on, in which a contributor would look for the last change in vain. */
function compareBuild(program, file, isRunningAlready) {
  const build = createHash('sha256').update(readFileSync(program)).digest('hex');
  if (!isRunningAlready) writeFileSync(file, build);
  else if (existsSync(file) && readFileSync(file, 'utf8') !== build) {
    console.log(
      'The local cloud service still runs in an earlier build. ' +
        'It ends a minute after the last application; the next start brings the new one.',
    );
  }
}

/** Of the service that runs already, or of one started now: its address, and the file of its key. */
async function start(program, runMode, signal) {
  const state = openState();
  // It outlives this process for the next start, hence a log and a process group of its own.
  const service = spawn(process.execPath, [program, '--linger', '--mode', runMode], {
    detached: true,
    stdio: ['ignore', state.file, state.file],
  });
  closeSync(state.file);
  service.unref();
  const ended = once(service, 'exit').catch((error) => [error.message]);
  const slow = setTimeout(() => {
    console.log(
      'The local cloud service is still starting. A new version can need minutes to bring many chats forward.',
    );
  }, USUAL_START_MS).unref();
  for (;;) {
    const end = await Promise.race([ended, delay(30, undefined, { signal })]);
    const [line] = /^\{"address":.*\}$/m.exec(state.newText()) ?? [];
    if (line) {
      clearTimeout(slow);
      const answer = JSON.parse(line);
      compareBuild(program, state.build, answer.already_running);
      return { address: answer.address, keyFile: answer.key_file };
    }
    if (end) break;
  }
  clearTimeout(slow);
  const said = state.newText().trim();
  const error = new Error(
    ['The local cloud service does not start.', said, `Its log: ${state.log}`]
      .filter(Boolean)
      .join(' '),
  );
  throw Object.assign(error, { reason: said });
}

/**
 * Tells the service that it is needed until the signal aborts. Answers when it knows; `ended`
 * settles when the connection does, by which a service that ends is noticed. The application holds a
 * lease of its own, since it may outlive this script.
 */
async function lease({ address, keyFile }, signal) {
  const [answer] = await once(get(`${address}/lease`, { signal, agent: false }), 'response');
  if (answer.statusCode !== 200) throw new Error(`The service answers ${answer.statusCode}.`);
  await once(answer, 'data');
  answer.resume();
  const ended = new Promise((resolve) => {
    answer.once('error', resolve);
    answer.once('close', resolve);
  });
  return { address, keyFile, ended };
}

async function startAndLease(program, runMode, signal) {
  for (let attempt = 1; ; attempt++) {
    const service = await start(program, runMode, signal);
    try {
      return await lease(service, signal);
    } catch (error) {
      // It may have ended, as it does when nobody needs it, just before we asked.
      if (attempt === 3 || signal.aborted) throw error;
    }
  }
}

/** Tries for as long as it takes: whatever is in the way may be gone the next time. */
async function startAgain(program, runMode, signal, tellFailure) {
  let told = null;
  for (let pauseMs = FIRST_PAUSE_MS; ; pauseMs = PAUSE_MS) {
    await delay(pauseMs, undefined, { signal });
    try {
      const held = await startAndLease(program, runMode, signal);
      tellFailure(null);
      return held;
    } catch (error) {
      signal.throwIfAborted();
      if (error.message !== told) console.error(error.message);
      told = error.message;
      tellFailure(error.reason || ENDED_EARLY);
    }
  }
}

/**
 * Answers where the service is, which stays the same when it has to be started again. `tellFailure`
 * hears why that fails, and null once it runs.
 */
export async function keepCloudService(program, runMode, signal, tellFailure) {
  const first = await startAndLease(program, runMode, signal);
  const keep = async () => {
    for (let held = first; ; held = await startAgain(program, runMode, signal, tellFailure)) {
      await held.ended;
      signal.throwIfAborted();
      console.log('The local cloud service has ended. Starting it again.');
    }
  };
  keep().catch((error) => {
    if (!signal.aborted) console.error(error.message);
  });
  return first;
}
