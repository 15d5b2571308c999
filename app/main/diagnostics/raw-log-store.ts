/*
 * Collects formatted records in a memory queue and appends them to one file for each source in
 * batches. `write` queues a record and starts a timer, `flush` lets one drain at a time move the
 * queue to disk, and `flushNow` does the same synchronously at the end of the process. Files are
 * rotated before a record would take them over the size limit. Errors from the disk are passed to
 * a callback once and don't reach those who write records.
 */
import { randomUUID } from 'node:crypto';
import { appendFileSync } from 'node:fs';
import { appendFile } from 'node:fs/promises';
import { PHYSICAL_SOURCES, type PhysicalSource, RawLogFiles } from './raw-log-files';
import { formatRawLogRecord, type WriteLog } from './raw-log-record';

export const MAX_RAW_SEGMENT_BYTES = 5 * 1024 * 1024;
export const MAX_RAW_SEGMENTS_PER_SOURCE = 4;
export const MAX_RAW_SEGMENT_AGE_MS = 7 * 24 * 60 * 60 * 1000;

/**
 * Counts only records still in the queue. A batch being written is no longer included, so memory
 * can hold about twice as much.
 */
const MAX_QUEUED_BYTES = 1024 * 1024;
const FLUSH_DELAY_MS = 100;

export interface RawLogStoreOptions {
  rootDir: string;
  launchId?: string;
  now?: () => number;
  maxSegmentBytes?: number;
  maxSegmentsPerSource?: number;
  maxSegmentAgeMs?: number;
  /** Called when a record couldn't be written. Later failures aren't reported. */
  onWriteFailure?: (error: unknown) => void;
  /**
   * Replaces the asynchronous append used by `flush`. `flushNow` always writes with
   * `appendFileSync`.
   */
  append?: (path: string, text: string) => Promise<void>;
}

interface QueuedRecord {
  source: PhysicalSource;
  text: string;
  /**
   * The length of `text` in UTF-8, which can be larger than its number of characters.
   */
  bytes: number;
}

/**
 * The mode takes effect only if the append creates the file.
 */
const appendPrivately = (path: string, text: string) => appendFile(path, text, { mode: 0o600 });

/**
 * Writes log records to text files, in the order in which they arrive. Callers never wait for the disk and never get an
 * error. If the disk is too slow, records are dropped.
 */
export class RawLogStore {
  readonly launchId: string;
  private readonly files: RawLogFiles;
  private readonly now: () => number;
  private readonly maxSegmentBytes: number;
  private readonly append: NonNullable<RawLogStoreOptions['append']>;
  private isClosed = false;
  private nextRecord = 0;
  private queue: QueuedRecord[] = [];
  private queuedBytes = 0;
  /** Records that were taken from the queue, but may not have reached their file yet. */
  private unwritten: QueuedRecord[] = [];
  private flushTimer: NodeJS.Timeout | undefined;
  private draining: Promise<void> | null = null;
  /**
   * The bytes in each active file as counted by this store. A missing entry means 0, because the
   * setup starts each source with an empty file.
   */
  private readonly sizes = new Map<PhysicalSource, number>();
  private hasReportedFailure = false;

  constructor(private readonly options: RawLogStoreOptions) {
    this.launchId = options.launchId ?? randomUUID();
    this.now = options.now ?? Date.now;
    this.maxSegmentBytes = options.maxSegmentBytes ?? MAX_RAW_SEGMENT_BYTES;
    this.append = options.append ?? appendPrivately;
    this.files = new RawLogFiles(options.rootDir, this.launchId, {
      maxSegmentsPerSource: options.maxSegmentsPerSource ?? MAX_RAW_SEGMENTS_PER_SOURCE,
      maxSegmentAgeMs: options.maxSegmentAgeMs ?? MAX_RAW_SEGMENT_AGE_MS,
    });
    // A failed setup leaves the store usable: records are still accepted, and each append tries
    // the disk again.
    try {
      this.files.initialize(this.now());
    } catch (error) {
      this.reportWriteFailure(error);
    }
    this.write('app', 'none', 'info', 'launch marker');
  }

  get paths() {
    const { rootDir, active } = this.files;
    return {
      rootDir,
      main: active('main'),
      renderer: active('renderer'),
      sidecar: active('sidecar'),
    };
  }

  /** Queues a record. Returns false if the record was dropped. */
  write = (...[source, stream, level, message]: Parameters<WriteLog>): boolean => {
    if (this.isClosed) return false;
    try {
      const time = new Date(this.now());
      const { launchId, nextRecord: number } = this;
      const text = formatRawLogRecord({ time, launchId, number, source, stream, level, message });
      const bytes = Buffer.byteLength(text);
      // For example, with 900,000 bytes queued, a record of 200,000 is dropped, because 1,100,000
      // exceeds 1,048,576. A smaller one may still fit afterwards.
      if (this.queuedBytes + bytes > MAX_QUEUED_BYTES) return false;
      // Only the file changes for "app" records; their header still names "app".
      this.queue.push({ source: source === 'app' ? 'main' : source, text, bytes });
      this.queuedBytes += bytes;
      // Later records don't restart a running timer, so steady logging can't postpone the flush.
      // The timer doesn't keep the process alive, so pending records need `flushNow` at exit.
      this.flushTimer ??= setTimeout(() => void this.flush(), FLUSH_DELAY_MS).unref();
      // Counted only after the record was queued, so dropped records leave no gap in the numbers.
      this.nextRecord += 1;
      return true;
    } catch (error) {
      this.reportWriteFailure(error);
      return false;
    }
  };

  async flush(): Promise<void> {
    this.disarm();
    // Checks again after waiting, because another waiting caller may have started the next drain
    // in the meantime. Two drains at once would mix up the order and the sizes.
    while (this.draining) await this.draining;
    if (this.queue.length === 0) return;
    this.draining = this.drain().finally(() => {
      this.draining = null;
    });
    await this.draining;
  }

  /**
   * Writes all pending records synchronously, for a process that is about to end. Records that were just being written
   * may appear twice, with the same record number.
   */
  flushNow(): void {
    this.disarm();
    // Records in flight are older than queued ones, so they come first.
    const records = [...this.unwritten, ...this.queue];
    // Also keeps a drain that is still running from writing the sources it hasn't reached yet a
    // second time.
    this.unwritten = [];
    this.queue = [];
    this.queuedBytes = 0;
    for (const source of PHYSICAL_SOURCES) {
      const text = records.flatMap((record) => (record.source === source ? [record.text] : []));
      if (text.length === 0) continue;
      try {
        appendFileSync(this.files.active(source), text.join(''), { mode: 0o600 });
      } catch (error) {
        this.reportWriteFailure(error);
      }
    }
  }

  async close(discard = false): Promise<void> {
    // Set before the flush, so that no record can be added while it waits.
    this.isClosed = true;
    // Affects only the queue. A batch that is already being written is still completed by the
    // flush below.
    if (discard) {
      this.queue = [];
      this.queuedBytes = 0;
    }
    await this.flush();
  }

  private disarm(): void {
    clearTimeout(this.flushTimer);
    // Must be cleared, since `write` starts a timer only if none is set.
    this.flushTimer = undefined;
  }

  private async drain(): Promise<void> {
    // Also picks up records that arrive while a batch is being written.
    while (this.queue.length > 0) {
      this.unwritten = this.queue;
      this.queue = [];
      this.queuedBytes = 0;
      for (const source of PHYSICAL_SOURCES) {
        const records = this.unwritten.filter((record) => record.source === source);
        // A failure costs only the records of this source. They aren't tried again, and the other
        // sources are still written.
        try {
          await this.appendRecords(source, records);
        } catch (error) {
          this.reportWriteFailure(error);
        }
        this.unwritten = this.unwritten.filter((record) => record.source !== source);
      }
    }
  }

  private async appendRecords(source: PhysicalSource, records: QueuedRecord[]): Promise<void> {
    let pendingTexts: string[] = [];
    let size = this.sizes.get(source) ?? 0;
    // Joins many records into one append. The size is stored only once the append has succeeded.
    const appendPendingTexts = async () => {
      if (pendingTexts.length === 0) return;
      await this.append(this.files.active(source), pendingTexts.join(''));
      pendingTexts = [];
      this.sizes.set(source, size);
    };
    for (const { text, bytes } of records) {
      // With a limit of 300, a file of 138 bytes and a record of 278, the sum of 416 starts a new
      // file. Records are never split, so one above the limit is written whole.
      if (size + bytes > this.maxSegmentBytes) {
        // These texts were counted for the old file, so they must reach it before it is renamed.
        await appendPendingTexts();
        size = 0;
        this.sizes.set(source, size);
        // Keeps logging even if a log file that has reached its maximum size can't be renamed, for example because it
        // was deleted.
        await this.files.rotate(source).catch((error) => this.reportWriteFailure(error));
      }
      pendingTexts.push(text);
      size += bytes;
    }
    await appendPendingTexts();
  }

  private reportWriteFailure(error: unknown): void {
    if (this.hasReportedFailure) return;
    // Set before the callback runs, so a callback that itself causes a failure isn't called again.
    // It is never reset, even if writing works later.
    this.hasReportedFailure = true;
    this.options.onWriteFailure?.(error);
  }
}
