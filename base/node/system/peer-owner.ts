import { readFile } from 'node:fs/promises';
import {
  CONNECTION_TABLES,
  type ConnectionEnds,
  createPeerOwnerFinder,
  type PeerOwner,
} from './connection-table';

/** Returns who owns the program at the other end of a connection on this computer. */
export async function findPeerOwner(
  connection: ConnectionEnds,
  tables = CONNECTION_TABLES,
  userId = process.getuid?.(),
): Promise<PeerOwner> {
  const findOwner = createPeerOwnerFinder(connection, userId);
  let end: PeerOwner = 'unknown';
  // Reads each table twice. The system returns a long table in several parts, and a row may be missing if the table
  // changes in between.
  for (const path of [...tables, ...tables]) {
    const table = await readFile(path, 'latin1').catch(() => null);
    if (table !== null) end = findOwner(table);
    if (end !== 'away' && end !== 'unknown') break;
  }
  return end;
}
