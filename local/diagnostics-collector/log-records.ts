/** One record of a log file. */
export interface LogRecord {
  time: Date;
  launchId: string;
  number: string;
  source: string;
  stream: string;
  level: string;
  message: string;
}

const HEADER =
  /^\[([^\]]+)\] \[launch=([^\]]+)\] \[record=(\d+)\] \[source=(\w+)\] \[stream=(\w+)\] \[level=(\w+)\] /;

/** Null for what is no record, as after a full disk. */
export function parseRecord(text: string): LogRecord | null {
  const header = HEADER.exec(text);
  if (!header) return null;
  const [start, time = '', launchId = '', number = '', source = '', stream = '', level = ''] =
    header;
  const message = text.slice(start.length).replaceAll('\n  ', '\n').trimEnd();
  return { time: new Date(time), launchId, number, source, stream, level, message };
}

/**
 * Cuts the bytes where a new record begins: each further line of a record is indented. The last one
 * may still be in the writing, and counts only when the file has settled.
 */
export function splitRecords(bytes: Buffer, hasSettled: boolean): Buffer[] {
  const records: Buffer[] = [];
  let start = 0;
  for (;;) {
    const next = bytes.indexOf('\n[', start);
    if (next === -1) break;
    records.push(bytes.subarray(start, next + 1));
    start = next + 1;
  }
  if (hasSettled && start < bytes.length) records.push(bytes.subarray(start));
  return records;
}
