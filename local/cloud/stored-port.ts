import type { AddressInfo, ListenOptions, Server } from 'node:net';
import { join } from 'node:path';
import { createAdditionalServer } from '../../base/node/additional-server';
import { readFileIfPresent, writePrivateFileAtomically } from '../../base/node/private-file';

// Below the ports that systems hand out for outgoing connections, so that it is free at the next start.
const FIRST_PORT = 21_000;
const PORT_COUNT = 10_000;
const ATTEMPTS = 50;
/** Each moment has a port of its own: nobody gets that of a service which is just being started anew. */
const MOMENT_MS = 100;
/** From a port that is taken to that of a moment far off. */
const LEAP = 3_779;

function pickPort(attempt: number): number {
  const moment = Math.floor(Date.now() / MOMENT_MS);
  return FIRST_PORT + ((moment + attempt * LEAP) % PORT_COUNT);
}

/** An address, or a socket that listens already, by its number. */
type Place = ListenOptions | { fd: number };

async function listenAt(server: Server, place: Place): Promise<void> {
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen({ exclusive: true, ...place }, () => {
      server.off('error', reject);
      resolve();
    });
  });
}

/** What a computer says that has no IPv6, or not for itself. */
const WITHOUT_IPV6 = ['EADDRNOTAVAIL', 'EAFNOSUPPORT', 'EINVAL'];

/** Has a server heard at a second place as well, for as long as it listens. */
async function listenBeside(server: Server, place: Place): Promise<Server> {
  const other = createAdditionalServer(server);
  await listenAt(other, place).catch((error: NodeJS.ErrnoException) => {
    if (!WITHOUT_IPV6.includes(error.code ?? '')) throw error;
  });
  return other;
}

/** At the first place, and at the second if there is one. Answers all that listen. */
async function listenAtAll(server: Server, [first, second]: Place[]): Promise<Server[]> {
  const other = second && (await listenBeside(server, second));
  try {
    await listenAt(server, first ?? {});
  } catch (error) {
    other?.close();
    throw error;
  }
  if (!other?.listening) return [server];
  server.once('close', () => other.close());
  return [server, other];
}

/** The port that a server of this folder has had since its first start. */
export async function readStoredPort(folder: string, name = 'port'): Promise<number | null> {
  const port = Number(await readFileIfPresent(join(folder, name)));
  return Number.isInteger(port) && port > 0 && port < 65536 ? port : null;
}

interface OwnPort {
  folder: string;
  name?: string;
  wanted?: number;
  /**
   * Whether it is also reached as "localhost". Browsers look for that, and for all names that end with it,
   * at the computer's other address first: whoever has the port there gets what is meant for the server.
   */
  hasName?: boolean;
  /** Sockets that listen already, by their numbers. */
  inherited?: number[];
}

/**
 * Opens a server on this computer alone, on the port of earlier starts or on a free one, and keeps that.
 * Answers whatever listens for it.
 */
export async function listenOnStoredPort(
  server: Server,
  { folder, name = 'port', wanted, hasName = false, inherited }: OwnPort,
): Promise<Server[]> {
  if (inherited)
    return listenAtAll(
      server,
      inherited.map((fd) => ({ fd })),
    );
  const hosts = hasName ? ['127.0.0.1', '::1'] : ['127.0.0.1'];
  const open = (port: number) =>
    listenAtAll(
      server,
      hosts.map((host) => ({ host, port })),
    );
  const known = wanted ?? (await readStoredPort(folder, name));
  let opened = known === null ? null : await open(known);
  for (let attempt = 0; opened === null; attempt += 1) {
    opened = await open(pickPort(attempt)).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EADDRINUSE' || attempt === ATTEMPTS) throw error;
      return null;
    });
  }
  const { port } = server.address() as AddressInfo;
  await writePrivateFileAtomically(join(folder, name), String(port));
  return opened;
}
