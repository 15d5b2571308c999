import { createHash, randomUUID } from 'node:crypto';
import { linkSync, mkdirSync, readdirSync, rmSync } from 'node:fs';
import { connect, createServer, type Server, type Socket } from 'node:net';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { claimPrivateFolderIn } from '../../../base/node/private-file';

/**
 * Who is alone on something, across processes: whoever listens on its socket. The system closes the
 * socket of a process that ends, however it ends, so nobody has to guess whether a holder lives.
 *
 * The socket is bound under the very name by which others reach it. Cleaners of old temporary files
 * look a socket up by that name, and take away what they do not find.
 *
 * The file of a dead socket stays behind. Taking it away and binding anew would let two starts at
 * once take away each other's, so only one process at a time may do it: the one inside the gate.
 */
export interface ClaimedSocket {
  /** Where others reach the holder. */
  address: string;
  /** The listening server when the claim succeeded; otherwise somebody else holds or claims it. */
  server: Server | null;
}

const isWindows = process.platform === 'win32';

/** The same for every session of this user, whatever its environment says. */
const privateFolder = () => claimPrivateFolderIn('/tmp', `vostrel-${process.getuid?.()}`);

export function isAnswering(address: string): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address);
    socket.once('connect', () => {
      socket.destroy();
      resolve(true);
    });
    // A full queue or a refused permission is an answer too: somebody listens.
    socket.once('error', ({ code }: NodeJS.ErrnoException) =>
      resolve(code !== 'ECONNREFUSED' && code !== 'ENOENT'),
    );
  });
}

async function listen(address: string, onConnection: (socket: Socket) => void): Promise<Server> {
  const server = createServer(onConnection);
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(address, resolve);
  });
  // The holder lives for its own reasons.
  return server.unref();
}

/** The name for what is claimed of a file or folder. */
export const claimNameOf = (path: string): string =>
  createHash('sha256').update(path).digest('hex').slice(0, 32);

/** `name` is a few letters and digits. */
export async function claimSocket(
  name: string,
  onConnection: (socket: Socket) => void,
): Promise<ClaimedSocket> {
  if (isWindows) return claimPipe(`\\\\.\\pipe\\vostrel-${name}`, onConnection);

  const folder = privateFolder();
  const address = join(folder, name);
  if (await isAnswering(address)) return { address, server: null };
  const gate = await enterGate(join(folder, `gate-${name}`));
  if (!gate) return { address, server: null };
  try {
    if (await isAnswering(address)) return { address, server: null };
    rmSync(address, { force: true });
    return { address, server: await listen(address, onConnection) };
  } finally {
    gate.close();
  }
}

/** Runs the work while no other process runs work of this name. */
export async function aloneOn<Result>(name: string, work: () => Promise<Result>): Promise<Result> {
  for (;;) {
    const { server } = await claimSocket(name, (socket) => socket.destroy());
    if (!server) {
      await delay(50);
      continue;
    }
    try {
      return await work();
    } finally {
      server.close();
    }
  }
}

/**
 * Lets one process in until it closes the gate or ends; null when another is inside. Each entry is a
 * new file, numbered one above the last, and made by linking a socket that listens already: linking
 * fails for all but the first, and nobody finds a living gate that does not answer yet. The files stay,
 * so each name has a folder of its own: to look through those of all others would hold up the start.
 */
async function enterGate(folder: string): Promise<Server | null> {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  const entries = () =>
    readdirSync(folder)
      .map(Number)
      .filter(Number.isInteger)
      .sort((one, other) => one - other);
  const fileOf = (entry: number) => join(folder, String(entry));

  const own = join(folder, `new-${randomUUID().slice(0, 8)}`);
  const gate = await listen(own, (socket) => socket.destroy());
  let isInside = false;
  try {
    for (;;) {
      const last = entries().at(-1) ?? 0;
      if (last > 0 && (await isAnswering(fileOf(last)))) return null;
      const entry = last + 1;
      try {
        linkSync(own, fileOf(entry));
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'EEXIST') continue;
        throw error;
      }
      const all = entries();
      if (all.at(-1) === entry) {
        for (const dead of all.slice(0, -1)) rmSync(fileOf(dead), { force: true });
        isInside = true;
        return gate;
      }
      // We were so slow that others came, went and took our number's file away.
      rmSync(fileOf(entry), { force: true });
    }
  } finally {
    rmSync(own, { force: true });
    if (!isInside) gate.close();
  }
}

/** Windows takes a pipe away with its process, and lets one server alone create it. */
async function claimPipe(
  address: string,
  onConnection: (socket: Socket) => void,
): Promise<ClaimedSocket> {
  try {
    return { address, server: await listen(address, onConnection) };
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
    return { address, server: null };
  }
}
