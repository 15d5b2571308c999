import { readFile } from 'node:fs/promises';
import {
  CONNECTION_TABLES,
  type ConnectionAddresses,
  createSearchForConnectionOwner,
  type PeerOwner,
} from './connection-table';

/** Returns who owns the program at the other end of a connection on this computer. */
export async function findUserAtOtherEnd(
  connection: ConnectionAddresses,
  tcpTablePaths = CONNECTION_TABLES,
  currentUserId = process.getuid?.(),
): Promise<PeerOwner> {
  const findOwner = createSearchForConnectionOwner(connection, currentUserId);
  let end: PeerOwner = 'unknown';
  // Reads each table twice. The system returns a long table in several parts, and a row may be missing if the table
  // changes in between.
  for (const path of [...tcpTablePaths, ...tcpTablePaths]) {
    const table = await readFile(path, 'latin1').catch(() => null);
    if (table !== null) end = findOwner(table);
    if (end !== 'away' && end !== 'unknown') break;
  }
  return end;
}
