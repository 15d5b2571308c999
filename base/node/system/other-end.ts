import { readFile } from 'node:fs/promises';
import { type Socket, SocketAddress } from 'node:net';

/** Linux keeps a table for each family; a program may reach 127.0.0.1 with a socket of either. */
const TABLES = ['/proc/net/tcp', '/proc/net/tcp6'];

/**
 * Who has the other end of a connection on this computer: `self` is the own user, or root, who may do
 * everything anyway, and on some systems stands between two programs. `nobody` has closed it, or not taken
 * it yet. It is `away` where the table lists no such end, as with a container's. `unknown` stands for
 * systems without a table.
 */
export type OtherEnd = 'self' | 'other-user' | 'nobody' | 'away' | 'unknown';

type Ends = Pick<Socket, 'remoteAddress' | 'remotePort' | 'localAddress' | 'localPort'>;

/** The kernel writes addresses in words of four bytes, each backwards. */
export function procAddress(hex: string): string {
  const bytes = (hex.match(/.{8}/g) ?? []).flatMap((word) => (word.match(/../g) ?? []).reverse());
  if (bytes.length === 4) return bytes.map((byte) => Number.parseInt(byte, 16)).join('.');
  const groups = bytes.join('').match(/.{4}/g) ?? [];
  return groups.map((group) => Number.parseInt(group, 16).toString(16)).join(':');
}

/** An IPv4 address in the clothes of IPv6 is the IPv4 address. */
function plainAddress(address: string): string {
  const family = address.includes(':') ? 'ipv6' : 'ipv4';
  return new SocketAddress({ address, family }).address.replace(/^::ffff:(?=\d+\.)/, '');
}

function isAt(entry: string, address: string, port: number): boolean {
  const [hexAddress = '', hexPort = ''] = entry.split(':');
  return Number.parseInt(hexPort, 16) === port && plainAddress(procAddress(hexAddress)) === address;
}

/** Null where none of the tables can be read. */
async function readRows(tables: string[]): Promise<string[] | null> {
  const texts = await Promise.all(tables.map((path) => readFile(path, 'latin1').catch(() => null)));
  return texts.every((text) => text === null) ? null : texts.join('\n').split('\n');
}

export async function otherEnd(
  { remoteAddress, remotePort, localAddress, localPort }: Ends,
  tables = TABLES,
  uid = process.getuid?.(),
): Promise<OtherEnd> {
  // The system writes a long table in pieces, between which a row can slip through.
  for (let look = 1; look <= 2; look += 1) {
    const rows = await readRows(tables);
    if (!rows) return 'unknown';
    if (!remoteAddress || !remotePort || !localAddress || !localPort) return 'nobody';
    const [there, here] = [plainAddress(remoteAddress), plainAddress(localAddress)];
    for (const row of rows) {
      const [, local = '', remote = '', , , , , owner, , inode] = row.trim().split(/\s+/);
      if (!isAt(local, there, remotePort) || !isAt(remote, here, localPort)) continue;
      // It writes root's number where no program holds the socket.
      if (inode === '0') return 'nobody';
      return owner === '0' || Number(owner) === uid ? 'self' : 'other-user';
    }
  }
  return 'away';
}
