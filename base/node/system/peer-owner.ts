import { readFile } from 'node:fs/promises';
import {
  CONNECTION_TABLES,
  type ConnectedProgramOwner,
  type ConnectionAddresses,
  createOwnerLookupForConnectedProgram,
} from './connection-table';

/** Returns who owns the program at the other end of a connection on this computer. */
export async function findOwnerOfConnectedProgram(
  connection: ConnectionAddresses,
  connectionTablePaths = CONNECTION_TABLES,
  currentUserId = process.getuid?.(),
): Promise<ConnectedProgramOwner> {
  const findOwner = createOwnerLookupForConnectedProgram(connection, currentUserId);
  let end: ConnectedProgramOwner = 'unknown';
  // Reads each table twice. The system returns a long table in several parts, and a row may be missing if the table
  // changes in between.
  for (const path of [...connectionTablePaths, ...connectionTablePaths]) {
    const table = await readFile(path, 'latin1').catch(() => null);
    if (table !== null) end = findOwner(table);
    if (end !== 'away' && end !== 'unknown') break;
  }
  return end;
}
