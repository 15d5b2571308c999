export type LogSource = 'app' | 'main' | 'renderer' | 'sidecar';
export type LogStream = 'none' | 'stdout' | 'stderr';
export type LogLevel = 'debug' | 'info' | 'warn' | 'error';

/** Takes one record; whoever writes never waits for the disk. */
export type WriteLog = (
  source: LogSource,
  stream: LogStream,
  level: LogLevel,
  message: string,
) => unknown;

/** Of header and message together. */
export const MAX_RAW_RECORD_BYTES = 262_144;

export interface RawLogRecord {
  time: Date;
  launchId: string;
  number: number;
  source: LogSource;
  stream: LogStream;
  level: LogLevel;
  message: string;
}

/** The beginning of the text that fits, without half a character at its end. */
export function clampUtf8(text: string, mostBytes: number): string {
  // No character of a text takes more than three bytes, so most need no counting.
  if (text.length * 3 <= mostBytes || Buffer.byteLength(text) <= mostBytes) return text;
  const bytes = Buffer.from(text);
  let end = mostBytes;
  while (end > 0 && ((bytes[end] ?? 0) & 0xc0) === 0x80) end -= 1;
  return bytes.toString('utf8', 0, end);
}

/** One line, and two spaces before each further one: a line that begins with "[" begins a record. */
export function formatRawLogRecord(record: RawLogRecord): string {
  const { time, launchId, number, source, stream, level } = record;
  const header = `[${time.toISOString()}] [launch=${launchId}] [record=${number}] [source=${source}] [stream=${stream}] [level=${level}]`;
  const room = Math.max(0, MAX_RAW_RECORD_BYTES - header.length - 1);
  const message = clampUtf8(record.message, room);
  const lines = message.includes('\n') ? message.replace(/\r?\n/g, '\n  ') : message;
  return `${header} ${lines}\n`;
}
