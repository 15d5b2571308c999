import { readFile } from 'node:fs/promises';
import { CONNECTION_TABLES, type Ends, type OtherEnd, otherEndOf } from './connection-table';

export async function otherEnd(
  ends: Ends,
  tables = CONNECTION_TABLES,
  uid = process.getuid?.(),
): Promise<OtherEnd> {
  const lookInto = otherEndOf(ends, uid);
  let end: OtherEnd = 'unknown';
  // The system writes a long table in pieces, between which a row can slip through.
  for (const path of [...tables, ...tables]) {
    const table = await readFile(path, 'latin1').catch(() => null);
    if (table !== null) end = lookInto(table);
    if (end !== 'away' && end !== 'unknown') break;
  }
  return end;
}
