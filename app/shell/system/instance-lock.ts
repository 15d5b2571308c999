import { mkdirSync, realpathSync } from 'node:fs';
import { connect, type Server, type Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { SETTING } from '../../../base/common/setting-names';
import { readFileStatusSync } from '../../../base/node/file-status';
import { writeToLogAndTerminal } from '../../../base/node/start-script-messages';
import type { SecondLaunch } from '../application';
import { getLockNameForPath, tryToAcquireSocketLock } from './socket-lock';

export interface InstanceLock {
  /**
   * Tries to lock the folder for this process until it ends, and returns whether that succeeded. If another process
   * holds the lock, sends it the command line of this process.
   */
  acquire(userDataFolder: string): Promise<boolean>;
  /**
   * Announces that this process is about to exit, so that new processes wait for its lock instead of exiting
   * themselves.
   */
  markAsEnding(): void;
}

const ANSWER_TIMEOUT_MS = 10_000;
const COMMAND_LINE_RECEIVED = 'taken';
const ENDING = 'ending';

const HOW_TO_UPDATE =
  'To get the new version, quit Vostrel, wait a minute, and run npm start again.';

const isText = (value: unknown) => typeof value === 'string';

/**
 * Parses the message of another process. Doesn't use a validation library, because loading one would delay
 * every start of the application.
 */
function readLaunch(message: string): SecondLaunch {
  const { arguments: parameters, workingFolder }: Partial<SecondLaunch> = JSON.parse(message);
  if (!Array.isArray(parameters) || !parameters.every(isText) || !isText(workingFolder)) {
    throw new Error('The other instance of Vostrel did not send valid command-line arguments.');
  }
  return { arguments: parameters, workingFolder: workingFolder as string };
}

/**
 * Returns the name of the lock for a folder. All paths to the folder give the same name, because symbolic links are
 * resolved first.
 */
function lockNameFor(folder: string): string {
  // Creates the folder first, because symbolic links can only be resolved if the folder exists.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return getLockNameForPath(realpathSync(folder));
}

export function createInstanceLock(onSecondLaunch: (launch: SecondLaunch) => void): InstanceLock {
  let lockServer: Server | null = null;
  let isEnding = false;

  const receive = (socket: Socket) => {
    let message = '';
    socket.setEncoding('utf8').setTimeout(ANSWER_TIMEOUT_MS, () => socket.destroy());
    socket.on('error', () => socket.destroy());
    socket.on('data', (chunk: string) => {
      message += chunk;
      if (!message.endsWith('\n')) return;
      try {
        const launch = readLaunch(message);
        socket.end(isEnding ? ENDING : COMMAND_LINE_RECEIVED);
        if (isEnding) return;
        onSecondLaunch(launch);
      } catch {
        socket.destroy();
      }
    });
  };

  return {
    async acquire(userDataFolder) {
      if (lockServer) return true;
      const name = lockNameFor(userDataFolder);
      let deadline = Date.now() + ANSWER_TIMEOUT_MS;
      do {
        const { address, server } = await tryToAcquireSocketLock(name, receive);
        lockServer = server;
        if (lockServer) return true;
        const holderAnswer = await tellHolder(address);
        if (holderAnswer === COMMAND_LINE_RECEIVED) {
          const notice = 'Vostrel is already running. Switching to its window.';
          writeToLogAndTerminal(isOlderThanBuild(address) ? `${notice} ${HOW_TO_UPDATE}` : notice);
          return false;
        }
        if (holderAnswer === ENDING) deadline = Date.now() + ANSWER_TIMEOUT_MS;
        await delay(100);
      } while (Date.now() < deadline);
      writeToLogAndTerminal(
        'Vostrel is already running, but does not respond. End its process, then start Vostrel again.',
        console.warn,
      );
      return false;
    },
    markAsEnding() {
      isEnding = true;
    },
  };
}

/**
 * Returns whether the running application was started before the latest build. The creation time of its socket file is
 * used as its start time.
 */
function isOlderThanBuild(address: string): boolean {
  const builtAt = Number(process.env[SETTING.builtAt] ?? 0);
  return builtAt > (readFileStatusSync(address)?.mtimeMs ?? Number.POSITIVE_INFINITY);
}

/**
 * Sends this process's command line to the process that holds the lock. Returns its answer, or null if there is none.
 */
async function tellHolder(address: string): Promise<string | null> {
  const launch: SecondLaunch = { arguments: process.argv.slice(1), workingFolder: process.cwd() };
  const socket = connect(address);
  socket.setTimeout(ANSWER_TIMEOUT_MS, () => socket.destroy());
  socket.write(`${JSON.stringify(launch)}\n`);
  return text(socket).catch(() => null);
}
