import { createHash } from 'node:crypto';
import { mkdir, realpath } from 'node:fs/promises';
import { connect, type Server, type Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import type { SecondLaunch } from '../application';
import { claimSocket } from './claimed-socket';

export interface InstanceLock {
  /**
   * True when no other process works on this folder. Otherwise the one that does has been given this
   * one's command line. Held until the process ends.
   */
  acquire(userDataFolder: string): Promise<boolean>;
}

const PATIENCE_MS = 10_000;
const LONGEST_LAUNCH = 1024 * 1024;
const TAKEN = 'taken';

const isText = (value: unknown) => typeof value === 'string';

/** Checked by hand: the lock comes first in every start, before any library has been read. */
function readLaunch(message: string): SecondLaunch {
  const { arguments: parameters, workingFolder }: Partial<SecondLaunch> = JSON.parse(message);
  if (!Array.isArray(parameters) || !parameters.every(isText) || !isText(workingFolder)) {
    throw new Error('This is no launch.');
  }
  return { arguments: parameters, workingFolder: workingFolder as string };
}

/** One folder has one name, through whatever link it is reached. */
async function nameOf(folder: string): Promise<string> {
  // Made first: a folder that is not there yet could not be followed through its links.
  await mkdir(folder, { recursive: true, mode: 0o700 });
  const path = await realpath(folder);
  return createHash('sha256').update(path).digest('hex').slice(0, 32);
}

export function createInstanceLock(onSecondLaunch: (launch: SecondLaunch) => void): InstanceLock {
  let held: Server | null = null;

  const receive = (socket: Socket) => {
    let message = '';
    socket.setEncoding('utf8').setTimeout(PATIENCE_MS, () => socket.destroy());
    socket.on('error', () => socket.destroy());
    socket.on('data', (part: string) => {
      message += part;
      if (message.length > LONGEST_LAUNCH) socket.destroy();
      if (!message.endsWith('\n')) return;
      try {
        const launch = readLaunch(message);
        socket.end(TAKEN);
        onSecondLaunch(launch);
      } catch {
        socket.destroy();
      }
    });
  };

  return {
    async acquire(userDataFolder) {
      if (held) return true;
      const name = await nameOf(userDataFolder);
      const deadline = Date.now() + PATIENCE_MS;
      do {
        const { address, server } = await claimSocket(name, receive);
        held = server;
        if (held) return true;
        if (await tellHolder(address)) {
          console.info('[shell] The application runs already. It has been told of this start.');
          return false;
        }
        // The other process may be at its end, and the folder free in a moment.
        await delay(100);
      } while (Date.now() < deadline);
      console.warn('[shell] The application that is running does not answer.');
      return false;
    },
  };
}

async function tellHolder(address: string): Promise<boolean> {
  const launch: SecondLaunch = { arguments: process.argv.slice(1), workingFolder: process.cwd() };
  const socket = connect(address);
  socket.setTimeout(PATIENCE_MS, () => socket.destroy());
  socket.write(`${JSON.stringify(launch)}\n`);
  return text(socket).then(
    (answer) => answer === TAKEN,
    () => false,
  );
}
