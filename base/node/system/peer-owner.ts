import { readFile } from 'node:fs/promises';
import {
  CONNECTION_TABLES,
  type ConnectionEnds,
  createPeerOwnerFinder,
  type PeerOwner,
} from './connection-table';

export async function findPeerOwner(
  ends: ConnectionEnds,
  tables = CONNECTION_TABLES,
  uid = process.getuid?.(),
): Promise<PeerOwner> {
  const findOwner = createPeerOwnerFinder(ends, uid);
  let end: PeerOwner = 'unknown';
  // Reads each table twice: the system returns a long table in pieces, and a row can be missed between them.
  for (const path of [...tables, ...tables]) {
    const table = await readFile(path, 'latin1').catch(() => null);
    if (table !== null) end = findOwner(table);
    if (end !== 'away' && end !== 'unknown') break;
  }
  return end;
}
