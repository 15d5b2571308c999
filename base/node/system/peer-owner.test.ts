/*
 * Runs the search for a connection's owner on made-up connection tables in a temporary folder,
 * with 1000 as the current user's ID. Each expectation asks about another client address or port,
 * and so about another row.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { findUserAtOtherEnd } from './peer-owner';

const US = '0100007F:5208';
const US_6 = '00000000000000000000000001000000:5208';
const US_MAPPED = '0000000000000000FFFF00000100007F:5208';
const row = (local: string, remote: string, owner: number, inode = 4711) =>
  `   7: ${local} ${remote} 01 00000000:00000000 00:00000000 00000000  ${owner}        0 ${inode} 1 0`;

it('findUserAtOtherEnd returns which user owns the other end of a connection, for IPv4 and IPv6 addresses', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'tables-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [tcp, tcp6] = [join(folder, 'tcp'), join(folder, 'tcp6')];
  // The first row is the server's own end of the connection. The client's end, which decides the
  // result, has the server's address in second place.
  const rows = [
    row(US, '0100007F:C350', 1000),
    row('0100007F:C350', US, 1000),
    row('0200007F:C350', US, 1001),
    row('0100007F:C351', US, 0),
    row('0100007F:C352', US, 0, 0),
  ];
  writeFileSync(tcp, ['  sl  local_address rem_address   st', ...rows, ''].join('\n'));
  const rows6 = [
    row('00000000000000000000000001000000:C350', US_6, 1001),
    row('0000000000000000FFFF00000100007F:C353', US_MAPPED, 1000),
  ];
  writeFileSync(tcp6, rows6.join('\n'));

  const at = (remoteAddress: string, remotePort: number, tables = [tcp, tcp6]) =>
    findUserAtOtherEnd(
      {
        remoteAddress,
        remotePort,
        localAddress: remoteAddress === '::1' ? '::1' : '127.0.0.1',
        localPort: 21000,
      },
      tables,
      1000,
    );
  expect(await at('127.0.0.1', 50000)).toBe('self');
  expect(await at('127.0.0.2', 50000)).toBe('other-user');
  expect(await at('::1', 50000)).toBe('other-user');
  // Port 50001 (C351) belongs to user 0, who counts as the current user.
  expect(await at('127.0.0.1', 50001)).toBe('self');
  // This row also names user 0, but its inode 0 means that no user owns the socket any more.
  expect(await at('127.0.0.1', 50002)).toBe('nobody');
  expect(await at('127.0.0.1', 50003)).toBe('self');
  expect(await at('127.0.0.3', 50000)).toBe('away');
  expect(await at('127.0.0.1', 50000, [tcp, join(folder, 'missing')])).toBe('self');
  // Without a single readable table, the result stays "unknown" instead of "away".
  expect(await at('127.0.0.2', 50000, [join(folder, 'missing')])).toBe('unknown');
});
