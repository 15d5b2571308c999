import { join } from 'node:path';
import { readFileIfPresent, writePrivateFileAtomically } from '../../base/node/private-file';
import { type LogFile, listLogFiles, type Positions, readLogFile } from './log-files';
import { type LogRecord, parseRecord, splitRecords } from './log-records';
import { redactLog } from './redact-log';

export interface CollectorOptions {
  logFolder: string;
  storageFolder: string;
  homeFolder?: string;
  /** The longest time for which records are held back until there are enough of them for a batch. */
  flushMs: number;
  /** Sends a batch and returns the status of the response. Throws an error if there is no response. */
  upload: (batch: Uint8Array) => Promise<number>;
  now?: () => number;
}

interface CollectorState {
  positions: Positions;
  /** The batch that is being sent, in Base64. */
  batch: string | null;
}

/**
 * The maximum size of the messages in a batch. Together with its metadata, a batch then stays below the limit of
 * 262,144 bytes.
 */
const BATCH_BYTES = 240_000;
const BYTES_AROUND_MESSAGE = 300;
const SLICE_BYTES = 1024 * 1024;
/** If a file hasn't changed for this long, its last record is complete. */
const SETTLED_MS = 1000;
/** The status codes that mean that sending the same batch again would be useless. */
const REFUSED_FOR_GOOD = [400, 413, 415, 422];

const truncate = (text: string, mostBytes: number) =>
  Buffer.byteLength(text) <= mostBytes
    ? text
    : new TextDecoder().decode(Buffer.from(text).subarray(0, mostBytes)).replace(/\uFFFD$/, '');

/**
 * Reads new records from the log files, and sends them in batches. Before a batch is sent, it is saved together with
 * the new reading positions. After an interruption, exactly the same batch is sent again.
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

  /**
   * Sends the next batch, if there is one. Returns whether to call this again immediately, because there may be more.
   */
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
        throw new Error(`The cloud service refused the log batch (status ${status}).`);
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

  /** Creates the next batch if there are enough records, or if one has waited for long enough. */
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

    // The positions in deleted files are no longer needed.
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
    // This is loaded only when it is needed, because there is usually nothing to encode.
    const { encodeBatch } = await import('./encode-batch');
    return { positions: next, batch: Buffer.from(encodeBatch(records)).toString('base64') };
  }

  /**
   * Adds records from a file until the batch is full. Returns the remaining room in the batch, or 0 if the next record
   * doesn't fit.
   */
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
      // Cuts off a record that is longer than the part of the file that is read at once.
      if (texts.length === 0 && !isAtEnd) texts = [slice];
      for (const text of texts) {
        const record = parseRecord(text.toString());
        if (record) {
          const message = truncate(redactLog(record.message, this.options.homeFolder), BATCH_BYTES);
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
