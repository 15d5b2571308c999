import type { LogLevel } from './raw-log-record';

type Stream = 'stdout' | 'stderr';

const MAX_LINE_BYTES = 262_144;
const LINE_FEED = 0x0a;

const LEVEL_OF_TAG: Record<string, LogLevel> = {
  '[DEBUG]': 'debug',
  '[INFO]': 'info',
  '[WARNING]': 'warn',
  '[WARN]': 'warn',
  '[ERROR]': 'error',
  '[CRITICAL]': 'error',
};
const TAG = /\[(?:DEBUG|INFO|WARNING|WARN|ERROR|CRITICAL)\]/;

const levelOf = (line: string): LogLevel => LEVEL_OF_TAG[TAG.exec(line)?.[0] ?? ''] ?? 'info';

/** Buffers the start of an output line until the rest of the line has arrived. */
class UnfinishedLine {
  private parts: Buffer[] = [];
  private size = 0;
  /** Whether the rest of the line is discarded, up to its line feed. */
  isDiscarding = false;

  add(part: Buffer): void {
    if (part.length === 0) return;
    this.parts.push(part);
    this.size += part.length;
  }

  isTooLong = () => this.size > MAX_LINE_BYTES;
  isEmpty = () => this.size === 0;

  take(): Buffer {
    const [first, ...otherParts] = this.parts;
    const line = first && otherParts.length === 0 ? first : Buffer.concat(this.parts);
    this.parts = [];
    this.size = 0;
    return line;
  }
}

/** Splits the agent runtime's output into lines. Truncates very long lines to limit the memory that they use. */
export class SidecarLogCapture {
  private readonly unfinished = { stdout: new UnfinishedLine(), stderr: new UnfinishedLine() };

  constructor(private readonly write: (stream: Stream, level: LogLevel, message: string) => void) {}

  capture({ stream, chunk }: { stream: Stream; chunk: Buffer }): void {
    const line = this.unfinished[stream];
    let start = 0;
    for (;;) {
      const end = chunk.indexOf(LINE_FEED, start);
      if (end === -1) break;
      if (!line.isDiscarding) {
        line.add(chunk.subarray(start, end));
        this.emit(stream, line.take());
      }
      line.isDiscarding = false;
      start = end + 1;
    }
    if (line.isDiscarding) return;
    line.add(chunk.subarray(start));
    if (!line.isTooLong()) return;
    this.emit(stream, line.take().subarray(0, MAX_LINE_BYTES));
    line.isDiscarding = true;
  }

  /** Discards all incomplete lines. When the rest of such a line arrives, it is discarded, too. */
  discardPending = (): void => {
    for (const line of Object.values(this.unfinished)) {
      if (line.isEmpty()) continue;
      line.take();
      line.isDiscarding = true;
    }
  };

  /** Records the last line, which may have no line feed, after the output has ended. */
  flush = (): void => {
    for (const stream of ['stdout', 'stderr'] as const) {
      const line = this.unfinished[stream];
      line.isDiscarding = false;
      if (!line.isEmpty()) this.emit(stream, line.take());
    }
  };

  private emit(stream: Stream, line: Buffer): void {
    const text = line.toString().replace(/\r$/, '');
    this.write(stream, levelOf(text), text);
  }
}
