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
  /^\[(?<time>[^\]]+)\] \[launch=(?<launchId>[^\]]+)\] \[record=(?<number>\d+)\] \[source=(?<source>\w+)\] \[stream=(?<stream>\w+)\] \[level=(?<level>\w+)\] /;

export function parseLogRecord(text: string): LogRecord | null {
  const header = HEADER.exec(text);
  if (!header?.groups) return null;
  const {
    time = '',
    launchId = '',
    number = '',
    source = '',
    stream = '',
    level = '',
  } = header.groups;
  const message = text.slice(header[0].length).replaceAll('\n  ', '\n').trimEnd();
  return { time: new Date(time), launchId, number, source, stream, level, message };
}

/**
 * Splits the content of a log file into records. Each unindented line begins a new record. The last record may still be
 * incomplete, so it is left out unless `isFileComplete` is true.
 */
export function splitLogRecords(bytes: Buffer, isFileComplete: boolean): Buffer[] {
  const records: Buffer[] = [];
  let start = 0;
  for (;;) {
    const nextStart = bytes.indexOf('\n[', start);
    if (nextStart === -1) break;
    records.push(bytes.subarray(start, nextStart + 1));
    start = nextStart + 1;
  }
  if (isFileComplete && start < bytes.length) records.push(bytes.subarray(start));
  return records;
}
