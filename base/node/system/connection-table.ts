import type { Socket } from 'node:net';

/**
 * The tables of TCP connections on Linux, one for IPv4 and one for IPv6. A connection to 127.0.0.1 may be in either
 * of them.
 */
export const CONNECTION_TABLES = ['/proc/net/tcp', '/proc/net/tcp6'];

/**
 * Who owns the program at the other end of a connection on this computer, according to the system's connection tables.
 *
 * - `self`: the current user, or root, who can access everything anyway.
 * - `other-user`: another user of this computer.
 * - `nobody`: the program has closed the connection, or hasn't accepted it yet.
 * - `away`: the connection tables don't contain the other end, for example because it is in a container.
 * - `unknown`: the system has no connection tables.
 */
export type PeerOwner = 'self' | 'other-user' | 'nobody' | 'away' | 'unknown';

export type ConnectionAddresses = Pick<
  Socket,
  'remoteAddress' | 'remotePort' | 'localAddress' | 'localPort'
>;

const IPV4_PREFIX = '0000000000000000FFFF0000';

/**
 * Reverses the bytes of each 32-bit word in a hexadecimal address. This converts between network byte order and the
 * byte order of the system's connection tables.
 */
const reverseWords = (bytes: string): string =>
  (bytes.match(/.{1,8}/g) ?? [])
    .map((word) => (word.match(/../g) ?? []).reverse().join(''))
    .join('');

export function procAddress(hex: string): string {
  const bytes = reverseWords(hex);
  if (bytes.length === 8) {
    return (bytes.match(/../g) ?? []).map((byte) => Number.parseInt(byte, 16)).join('.');
  }
  const groups = bytes.match(/.{4}/g) ?? [];
  return groups.map((group) => Number.parseInt(group, 16).toString(16)).join(':');
}

const toHex = (number: number, length: number): string =>
  number.toString(16).padStart(length, '0').toUpperCase();

function formatEntry(address: string, port: number): string {
  const plain = address.replace(/^::ffff:(?=\d+\.)|%.*/g, '');
  const [start = [], end = []] = plain.split('::').map((half) => half.split(':').filter(Boolean));
  const zeros = Array.from({ length: 8 - start.length - end.length }, () => '0');
  const bytes = plain.includes(':')
    ? [...start, ...zeros, ...end].map((group) => toHex(Number.parseInt(group, 16), 4))
    : plain.split('.').map((byte) => toHex(Number(byte), 2));
  return `${reverseWords(bytes.join(''))}:${toHex(port, 4)}`;
}

/**
 * Returns a function that determines who owns the program at the other end of a connection. The function searches the
 * text of a connection table, or a part of this text. To be fast enough to run for every connection, it parses only the
 * matching row.
 */
export function createSearchForConnectionOwner(
  { remoteAddress, remotePort, localAddress, localPort }: ConnectionAddresses,
  currentUserId: number | undefined,
): (tcpTable: string) => PeerOwner {
  if (!remoteAddress || !remotePort || !localAddress || !localPort) return () => 'nobody';
  const remoteEntry = formatEntry(remoteAddress, remotePort);
  const localEntry = formatEntry(localAddress, localPort);
  // Finds the row of the program at the other end of the connection. Each row of the connection table contains the
  // address of its own program first. The table for IPv6 also contains IPv4 addresses, with a prefix.
  const possibleColumns = ['', IPV4_PREFIX].map(
    (prefix) => ` ${prefix}${remoteEntry} ${prefix}${localEntry} `,
  );
  return (table) => {
    const position = Math.max(...possibleColumns.map((text) => table.indexOf(text)));
    // `table` contains no row for the program at the other end of the connection.
    if (position < 0) return 'away';
    const [rowFromAddresses = ''] = table.slice(position + 1).split('\n', 1);
    const columns = rowFromAddresses.split(/\s+/);
    const [owner, inode] = [columns[6], columns[8]];
    // If the inode is 0, no program uses the socket, and the listed owner is wrong.
    if (inode === '0') return 'nobody';
    return owner === '0' || Number(owner) === currentUserId ? 'self' : 'other-user';
  };
}
