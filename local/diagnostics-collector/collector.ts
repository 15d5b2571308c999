import { join } from 'node:path';
import { readFileIfPresent, writePrivateFileAtomically } from '../../base/node/private-file';
import { type LogFile, listLogFiles, type Positions, readLogFile } from './log-files';
import { type LogRecord, parseLogRecord, splitLogRecords } from './log-records';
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
  /** The batch of log records that is being sent, in Base64. */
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

function truncate(text: string, maxBytes: number): string {
  if (Buffer.byteLength(text) <= maxBytes) return text;
  const decoded = new TextDecoder().decode(Buffer.from(text).subarray(0, maxBytes));
  // Removes the replacement character at the end, which stands for a character that was cut in half.
  return decoded.replace(/\uFFFD$/, '');
}

/** The log records that are sent to the cloud service in one request. */
class BatchRecords {
  readonly records: LogRecord[] = [];
  #remainingBytes = BATCH_BYTES;

  get isFull(): boolean {
    return this.#remainingBytes <= 0;
  }

  /** Adds a record. If the record doesn't fit, returns false, and the batch counts as full from then on. */
  add(record: LogRecord): boolean {
    const bytes = Buffer.byteLength(record.message) + BYTES_AROUND_MESSAGE;
    // Accepts the first record even if it is slightly larger than the limit. Otherwise, it could never be sent.
    if (bytes > this.#remainingBytes && this.records.length > 0) {
      this.#remainingBytes = 0;
      return false;
    }
    this.records.push(record);
    this.#remainingBytes -= bytes;
    return true;
  }
}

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
    const countUnreadBytes = ({ id, size }: LogFile) => Math.max(0, size - (positions[id] ?? 0));
    const unreadBytes = files.reduce((sum, file) => sum + countUnreadBytes(file), 0);
    if (unreadBytes === 0) {
      this.waitingSince = null;
      return null;
    }
    this.waitingSince ??= this.now();
    const hasWaited = this.now() - this.waitingSince >= this.options.flushMs;
    if (unreadBytes < BATCH_BYTES && !hasWaited) return null;

    const batch = new BatchRecords();
    const newPositions: Positions = {};
    for (const file of files) {
      const position = positions[file.id] ?? 0;
      const mustRead = countUnreadBytes(file) > 0 && !batch.isFull;
      newPositions[file.id] = mustRead ? await this.addRecords(batch, file, position) : position;
    }
    const isUnchanged = files.every(({ id }) => newPositions[id] === (positions[id] ?? 0));
    if (isUnchanged) return null;
    this.waitingSince = null;
    if (batch.records.length === 0) return { positions: newPositions, batch: null };
    // Loads the encoder only when it is needed, because there is usually nothing to encode.
    const { encodeLogBatch } = await import('./encode-batch');
    const bytes = encodeLogBatch(batch.records);
    return { positions: newPositions, batch: Buffer.from(bytes).toString('base64') };
  }

  /** Adds records from a file until the batch is full. Returns the new reading position in the file. */
  private async addRecords(
    batch: BatchRecords,
    file: LogFile,
    startPosition: number,
  ): Promise<number> {
    let position = startPosition;
    for (;;) {
      const slice = await readLogFile(file, position, SLICE_BYTES);
      const isAtEnd = slice.length === 0 || position + slice.length >= file.size;
      const hasSettled = isAtEnd && this.now() - file.modifiedAt >= SETTLED_MS;
      let texts = splitLogRecords(slice, hasSettled);
      if (texts.length === 0 && !isAtEnd) texts = [slice];
      for (const text of texts) {
        const record = parseLogRecord(text.toString());
        if (record) {
          const message = truncate(redactLog(record.message, this.options.homeFolder), BATCH_BYTES);
          const isAdded = batch.add({ ...record, message });
          if (!isAdded) return position;
        }
        position += text.length;
      }
      if (isAtEnd || texts.length === 0) return position;
    }
  }
}
