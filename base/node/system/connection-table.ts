import type { Socket } from 'node:net';

/** Linux keeps a table for each family; a program may reach 127.0.0.1 with a socket of either. */
export const CONNECTION_TABLES = ['/proc/net/tcp', '/proc/net/tcp6'];

/**
 * Who has the other end of a connection on this computer: `self` is the own user, or root, who may do
 * everything anyway, and on some systems stands between two programs. `nobody` has closed it, or not taken
 * it yet. It is `away` where the table lists no such end, as with a container's. `unknown` stands for
 * systems without a table.
 */
export type OtherEnd = 'self' | 'other-user' | 'nobody' | 'away' | 'unknown';

export type Ends = Pick<Socket, 'remoteAddress' | 'remotePort' | 'localAddress' | 'localPort'>;

/** Before an IPv4 address in the clothes of IPv6. */
const CLOTHES = '0000000000000000FFFF0000';

/** The kernel writes addresses in words of four bytes, each backwards. */
const inWords = (bytes: string): string =>
  (bytes.match(/.{1,8}/g) ?? [])
    .map((word) => (word.match(/../g) ?? []).reverse().join(''))
    .join('');

export function procAddress(hex: string): string {
  const bytes = inWords(hex);
  if (bytes.length === 8) {
    return (bytes.match(/../g) ?? []).map((byte) => Number.parseInt(byte, 16)).join('.');
  }
  const groups = bytes.match(/.{4}/g) ?? [];
  return groups.map((group) => Number.parseInt(group, 16).toString(16)).join(':');
}

const hexOf = (number: number, length: number): string =>
  number.toString(16).padStart(length, '0').toUpperCase();

function entryOf(address: string, port: number): string {
  const plain = address.replace(/^::ffff:(?=\d+\.)|%.*/g, '');
  const [start = [], end = []] = plain.split('::').map((half) => half.split(':').filter(Boolean));
  const zeros = Array.from({ length: 8 - start.length - end.length }, () => '0');
  const bytes = plain.includes(':')
    ? [...start, ...zeros, ...end].map((group) => hexOf(Number.parseInt(group, 16), 4))
    : plain.split('.').map((byte) => hexOf(Number(byte), 2));
  return `${inWords(bytes.join(''))}:${hexOf(port, 4)}`;
}

/**
 * Tells what a table, or a piece of one, says of them. Every connection to a server may ask: only its own row
 * is taken apart.
 */
export function otherEndOf(
  { remoteAddress, remotePort, localAddress, localPort }: Ends,
  uid: number | undefined,
): (table: string) => OtherEnd {
  if (!remoteAddress || !remotePort || !localAddress || !localPort) return () => 'nobody';
  const [there, here] = [entryOf(remoteAddress, remotePort), entryOf(localAddress, localPort)];
  const ends = ['', CLOTHES].map((worn) => ` ${worn}${there} ${worn}${here} `);
  return (table) => {
    const place = Math.max(...ends.map((text) => table.indexOf(text)));
    if (place < 0) return 'away';
    const [row = ''] = table.slice(place + 1).split('\n', 1);
    const [, , , , , , owner, , inode] = row.split(/\s+/);
    // It writes root's number where no program holds the socket.
    if (inode === '0') return 'nobody';
    return owner === '0' || Number(owner) === uid ? 'self' : 'other-user';
  };
}
