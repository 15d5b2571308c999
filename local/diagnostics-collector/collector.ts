import { join } from 'node:path';
import { readFileIfPresent, writePrivateFileAtomically } from '../../base/node/private-file';
import { type LogFile, listLogFiles, type Positions, readLogFile } from './log-files';
import { type LogRecord, parseRecord, splitRecords } from './log-records';
import { redactLog } from './redact-log';

export interface CollectorOptions {
  logFolder: string;
  storageFolder: string;
  homeFolder?: string;
  /** How long a record waits for company. */
  flushMs: number;
  /** The status of the answer; a failure stands for none. */
  upload: (batch: Uint8Array) => Promise<number>;
  now?: () => number;
}

interface CollectorState {
  positions: Positions;
  /** Cleaned, encoded and on its way, in Base64. */
  batch: string | null;
}

/** Of messages; with what surrounds them a batch stays under the 262,144 bytes that are taken. */
const BATCH_BYTES = 240_000;
const BYTES_AROUND_MESSAGE = 300;
const SLICE_BYTES = 1024 * 1024;
/** A file that was left alone so long has no half record at its end. */
const SETTLED_MS = 1000;
/** No later attempt makes such a batch better. */
const REFUSED_FOR_GOOD = [400, 413, 415, 422];

const cut = (text: string, mostBytes: number) =>
  Buffer.byteLength(text) <= mostBytes
    ? text
    : new TextDecoder().decode(Buffer.from(text).subarray(0, mostBytes)).replace(/\uFFFD$/, '');

/**
 * Follows the log files, and sends what is new in batches. A batch is written down together with the
 * positions behind it before it leaves: an interrupted one goes out again byte for byte.
 */
export class Collector {
  private readonly stateFile: string;
  private state: CollectorState | null = null;
  private waitingSince: number | null = null;
  private readonly now: () => number;

  constructor(private readonly options: CollectorOptions) {
    this.stateFile = join(options.storageFolder, 'state.json');
    this.now = options.now ?? Date.now;
  }

  /** True when there may be more to do at once. */
  async turn(): Promise<boolean> {
    this.state ??= await this.readState();
    if (this.state.batch === null) {
      const next = await this.createNextBatch(this.state.positions);
      if (!next) return false;
      await this.save(next);
    }
    const { positions, batch } = this.state;
    if (batch !== null) {
      const status = await this.options.upload(Buffer.from(batch, 'base64'));
      const isTaken = status >= 200 && status < 300;
      if (!isTaken && !REFUSED_FOR_GOOD.includes(status)) {
        throw new Error(`The batch was answered with ${status}.`);
      }
      await this.save({ positions, batch: null });
    }
    return true;
  }

  private async readState(): Promise<CollectorState> {
    const text = await readFileIfPresent(this.stateFile);
    return text === null ? { positions: {}, batch: null } : JSON.parse(text);
  }

  private async save(state: CollectorState): Promise<void> {
    await writePrivateFileAtomically(this.stateFile, JSON.stringify(state));
    this.state = state;
  }

  /** The next batch, once there is enough for one or something has waited for long. */
  private async createNextBatch(positions: Positions): Promise<CollectorState | null> {
    const files = await listLogFiles(this.options.logFolder);
    const isUnread = ({ id, size }: LogFile) => size > (positions[id] ?? 0);
    const unread = files.filter(isUnread);
    const bytes = unread.reduce((sum, { id, size }) => sum + size - (positions[id] ?? 0), 0);
    if (bytes === 0) {
      this.waitingSince = null;
      return null;
    }
    this.waitingSince ??= this.now();
    if (bytes < BATCH_BYTES && this.now() - this.waitingSince < this.options.flushMs) return null;

    // Of files that are gone nothing need be remembered.
    const next: Positions = Object.fromEntries(files.map(({ id }) => [id, positions[id] ?? 0]));
    const records: LogRecord[] = [];
    let room = BATCH_BYTES;
    for (const file of unread) {
      if (room <= 0) break;
      room = await this.addRecords(records, file, next, room);
    }
    const isUnchanged = unread.every(({ id }) => next[id] === (positions[id] ?? 0));
    if (isUnchanged) return null;
    this.waitingSince = null;
    if (records.length === 0) return { positions: next, batch: null };
    // Most turns have nothing to encode.
    const { encodeBatch } = await import('./encode-batch');
    return { positions: next, batch: Buffer.from(encodeBatch(records)).toString('base64') };
  }

  /** Answers the room that is left; none when the file has more than there was room for. */
  private async addRecords(
    records: LogRecord[],
    file: LogFile,
    positions: Positions,
    roomAtFirst: number,
  ): Promise<number> {
    let room = roomAtFirst;
    for (;;) {
      const position = positions[file.id] ?? 0;
      const slice = await readLogFile(file, position, SLICE_BYTES);
      const isAtEnd = position + slice.length >= file.size;
      const hasSettled = isAtEnd && this.now() - file.modifiedAt >= SETTLED_MS;
      let texts = splitRecords(slice, hasSettled);
      // A record that no slice can hold is taken as far as it was read.
      if (texts.length === 0 && !isAtEnd) texts = [slice];
      for (const text of texts) {
        const record = parseRecord(text.toString());
        if (record) {
          const message = cut(redactLog(record.message, this.options.homeFolder), BATCH_BYTES);
          const bytes = Buffer.byteLength(message) + BYTES_AROUND_MESSAGE;
          if (bytes > room && records.length > 0) return 0;
          records.push({ ...record, message });
          room -= bytes;
        }
        positions[file.id] = (positions[file.id] ?? 0) + text.length;
      }
      if (isAtEnd || texts.length === 0) return room;
    }
  }
}
