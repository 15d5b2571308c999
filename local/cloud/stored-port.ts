import type { AddressInfo, ListenOptions, Server } from 'node:net';
import { join } from 'node:path';
import { createServerForAdditionalAddress } from '../../base/node/additional-server';
import { readFileIfPresent, writePrivateFileAtomically } from '../../base/node/private-file';

// The first of the ports that services use. These ports are below those that operating systems assign to outgoing
// connections, so a service's port is usually free at its next start.
const FIRST_PORT = 21_000;
const PORT_COUNT = 10_000;
const ATTEMPTS = 50;
const PERIOD_MS = 100;
const PERIOD_STEP = 3_779;

function pickPort(attempt: number): number {
  const period = Math.floor(Date.now() / PERIOD_MS);
  return FIRST_PORT + ((period + attempt * PERIOD_STEP) % PORT_COUNT);
}

/** An address, or the file descriptor of a socket that already listens. */
type ListenTarget = ListenOptions | { fd: number };

async function listenAt(server: Server, place: ListenTarget): Promise<void> {
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen({ exclusive: true, ...place }, () => {
      server.off('error', reject);
      resolve();
    });
  });
}

/** The error codes for listening on an IPv6 address if the computer doesn't support IPv6. */
const IPV6_UNSUPPORTED_ERROR_CODES = ['EADDRNOTAVAIL', 'EAFNOSUPPORT', 'EINVAL'];

/**
 * Makes a server also listen at a second address, usually “::1”. Ignores the error if the computer doesn't support
 * IPv6.
 */
async function listenAtSecondAddress(server: Server, place: ListenTarget): Promise<Server> {
  const secondServer = createServerForAdditionalAddress(server);
  await listenAt(secondServer, place).catch((error: NodeJS.ErrnoException) => {
    if (!IPV6_UNSUPPORTED_ERROR_CODES.includes(error.code ?? '')) throw error;
  });
  return secondServer;
}

/** Listens at the first address and, if there is one, at the second. Returns all servers that listen. */
async function listenAtAll(server: Server, [first, second]: ListenTarget[]): Promise<Server[]> {
  const secondServer = second && (await listenAtSecondAddress(server, second));
  try {
    await listenAt(server, first ?? {});
  } catch (error) {
    secondServer?.close();
    throw error;
  }
  if (!secondServer?.listening) return [server];
  server.once('close', () => secondServer.close());
  return [server, secondServer];
}

/** Returns the port that a server of this folder has used since its first start. */
export async function readStoredPort(folder: string, fileName = 'port'): Promise<number | null> {
  const port = Number(await readFileIfPresent(join(folder, fileName)));
  return Number.isInteger(port) && port > 0 && port < 65536 ? port : null;
}

interface StoredPortOptions {
  folder: string;
  name?: string;
  preferredPort?: number;
  /**
   * Whether to listen on both IPv4 and IPv6. Necessary if clients use “localhost” or a name that ends with
   * “.localhost”: browsers try ::1 first, and could reach another program with the same port there.
   */
  listensOnIpv4AndIpv6?: boolean;
  /** The file descriptors of sockets that already listen. */
  inheritedSocketDescriptors?: number[];
}

/** Calls `listen` with different ports until one of them is free. */
async function listenOnFreePort(listen: (port: number) => Promise<Server[]>): Promise<Server[]> {
  for (let attempt = 0; ; attempt += 1) {
    try {
      return await listen(pickPort(attempt));
    } catch (error) {
      const isTaken = (error as NodeJS.ErrnoException).code === 'EADDRINUSE';
      if (!isTaken || attempt === ATTEMPTS) throw error;
    }
  }
}

export async function listenOnStoredPort(
  server: Server,
  {
    folder,
    name = 'port',
    preferredPort,
    listensOnIpv4AndIpv6 = false,
    inheritedSocketDescriptors,
  }: StoredPortOptions,
): Promise<Server[]> {
  if (inheritedSocketDescriptors) {
    const inheritedSockets = inheritedSocketDescriptors.map((fd) => ({ fd }));
    return listenAtAll(server, inheritedSockets);
  }

  const hosts = listensOnIpv4AndIpv6 ? ['127.0.0.1', '::1'] : ['127.0.0.1'];
  const listen = (port: number) => {
    const addresses = hosts.map((host) => ({ host, port }));
    return listenAtAll(server, addresses);
  };
  const knownPort = preferredPort ?? (await readStoredPort(folder, name));
  const servers = knownPort === null ? await listenOnFreePort(listen) : await listen(knownPort);
  const { port } = server.address() as AddressInfo;
  await writePrivateFileAtomically(join(folder, name), String(port));
  return servers;
}
