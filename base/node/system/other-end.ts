import { readFile } from 'node:fs/promises';
import { CONNECTION_TABLES, type Ends, type OtherEnd, otherEndOf } from './connection-table';

export async function otherEnd(
  ends: Ends,
  tables = CONNECTION_TABLES,
  uid = process.getuid?.(),
): Promise<OtherEnd> {
  const findOwner = otherEndOf(ends, uid);
  let end: OtherEnd = 'unknown';
  // Reads each table twice: the system returns a long table in pieces, and a row can be missed between them.
  for (const path of [...tables, ...tables]) {
    const table = await readFile(path, 'latin1').catch(() => null);
    if (table !== null) end = findOwner(table);
    if (end !== 'away' && end !== 'unknown') break;
  }
  return end;
}
