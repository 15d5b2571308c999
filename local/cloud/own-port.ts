import type { AddressInfo, Server } from 'node:net';
import { join } from 'node:path';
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

async function listen(server: Server, wanted: number): Promise<number> {
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen({ host: '127.0.0.1', port: wanted, exclusive: true }, () => {
      server.off('error', reject);
      resolve();
    });
  });
  return (server.address() as AddressInfo).port;
}

/** The port that a server of this folder has had since its first start. */
export async function storedPort(folder: string, name = 'port'): Promise<number | null> {
  const port = Number(await readFileIfPresent(join(folder, name)));
  return Number.isInteger(port) && port > 0 && port < 65536 ? port : null;
}

/** Opens a server on this computer alone, on the port of earlier starts or on a free one, and keeps that. */
export async function listenOnOwnPort(
  server: Server,
  { folder, name, wanted }: { folder: string; name?: string; wanted?: number },
): Promise<number> {
  const known = wanted ?? (await storedPort(folder, name));
  let port = known === null ? 0 : await listen(server, known);
  for (let attempt = 0; port === 0; attempt += 1) {
    port = await listen(server, pickPort(attempt)).catch((error: NodeJS.ErrnoException) => {
      if (error.code !== 'EADDRINUSE' || attempt === ATTEMPTS) throw error;
      return 0;
    });
  }
  await writePrivateFileAtomically(join(folder, name ?? 'port'), String(port));
  return port;
}
