import { mkdirSync, realpathSync } from 'node:fs';
import { connect, type Server, type Socket } from 'node:net';
import { text } from 'node:stream/consumers';
import { setTimeout as delay } from 'node:timers/promises';
import { SETTING } from '../../../base/common/setting-names';
import { statusAtOnce } from '../../../base/node/status-of';
import { tellStarter } from '../../../base/node/tell-starter';
import type { SecondLaunch } from '../application';
import { claimNameOf, claimSocket } from './claimed-socket';

export interface InstanceLock {
  /**
   * True when no other process works on this folder. Otherwise the one that does has been given this
   * one's command line. Held until the process ends.
   */
  acquire(userDataFolder: string): Promise<boolean>;
  /** This process is about to end: others now wait for that, and keep their command lines. */
  makeWay(): void;
}

const PATIENCE_MS = 10_000;
/** What the holder answers to a launch. */
const TAKEN = 'taken';
const ENDING = 'ending';

const HOW_TO_UPDATE =
  'To get the new version, quit Vostrel, wait a minute, and run npm start again.';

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
function nameOf(folder: string): string {
  // Made first: a folder that is not there yet could not be followed through its links.
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return claimNameOf(realpathSync(folder));
}

export function createInstanceLock(onSecondLaunch: (launch: SecondLaunch) => void): InstanceLock {
  let held: Server | null = null;
  let isEnding = false;

  const receive = (socket: Socket) => {
    let message = '';
    socket.setEncoding('utf8').setTimeout(PATIENCE_MS, () => socket.destroy());
    socket.on('error', () => socket.destroy());
    socket.on('data', (part: string) => {
      message += part;
      if (!message.endsWith('\n')) return;
      try {
        const launch = readLaunch(message);
        socket.end(isEnding ? ENDING : TAKEN);
        if (isEnding) return;
        onSecondLaunch(launch);
      } catch {
        socket.destroy();
      }
    });
  };

  return {
    async acquire(userDataFolder) {
      if (held) return true;
      const name = nameOf(userDataFolder);
      let deadline = Date.now() + PATIENCE_MS;
      do {
        const { address, server } = await claimSocket(name, receive);
        held = server;
        if (held) return true;
        const answer = await tellHolder(address);
        if (answer === TAKEN) {
          const told = 'Vostrel runs already. It has been told of this start.';
          tellStarter(isOlderThanBuild(address) ? `${told} ${HOW_TO_UPDATE}` : told);
          return false;
        }
        if (answer === ENDING) deadline = Date.now() + PATIENCE_MS;
        await delay(100);
      } while (Date.now() < deadline);
      tellStarter('Vostrel runs already, but does not answer.', console.warn);
      return false;
    },
    makeWay() {
      isEnding = true;
    },
  };
}

/**
 * Whether the application that listens on this socket was started before the last build changed something. A
 * socket's file is as old as the process that listens on it; Windows has no such file.
 */
function isOlderThanBuild(address: string): boolean {
  const builtAt = Number(process.env[SETTING.builtAt] ?? 0);
  return builtAt > (statusAtOnce(address)?.mtimeMs ?? Number.POSITIVE_INFINITY);
}

/** The holder's answer; null when it gives none. */
async function tellHolder(address: string): Promise<string | null> {
  const launch: SecondLaunch = { arguments: process.argv.slice(1), workingFolder: process.cwd() };
  const socket = connect(address);
  socket.setTimeout(PATIENCE_MS, () => socket.destroy());
  socket.write(`${JSON.stringify(launch)}\n`);
  return text(socket).catch(() => null);
}
