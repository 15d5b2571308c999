import { readFile } from 'node:fs/promises';
import { CONNECTION_TABLES, type Ends, type OtherEnd, otherEndIn } from './connection-table';

export async function otherEnd(
  ends: Ends,
  tables = CONNECTION_TABLES,
  uid = process.getuid?.(),
): Promise<OtherEnd> {
  let end: OtherEnd = 'unknown';
  // The system writes a long table in pieces, between which a row can slip through.
  for (const path of [...tables, ...tables]) {
    const table = await readFile(path, 'latin1').catch(() => null);
    if (table !== null) end = otherEndIn(table, ends, uid);
    if (end !== 'away' && end !== 'unknown') break;
  }
  return end;
}
