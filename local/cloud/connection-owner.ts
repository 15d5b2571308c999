import { readFile } from 'node:fs/promises';
import type { Socket } from 'node:net';

/** Linux keeps a table for each family; a program may reach 127.0.0.1 with a socket of either. */
const TABLES = ['/proc/net/tcp', '/proc/net/tcp6'];
const LOOPBACK = '0100007F';

const inHexadecimal = (port: number) => port.toString(16).toUpperCase().padStart(4, '0');

/** The user whose program holds the other end of a loopback connection; null where the system does not tell. */
export async function connectionOwner({ remotePort, localPort }: Socket): Promise<number | null> {
  if (process.platform !== 'linux' || !remotePort || !localPort) return null;
  const here = `${LOOPBACK}:${inHexadecimal(remotePort)}`;
  const there = `${LOOPBACK}:${inHexadecimal(localPort)}`;
  for (const path of TABLES) {
    const table = await readFile(path, 'latin1').catch(() => '');
    for (const line of table.split('\n')) {
      const [, local, remote, , , , , owner] = line.trim().split(/\s+/);
      if (local?.endsWith(here) && remote?.endsWith(there)) return Number(owner);
    }
  }
  return null;
}
