import {
  chmodSync,
  closeSync,
  existsSync,
  mkdirSync,
  openSync,
  readdirSync,
  renameSync,
  rmSync,
  statSync,
} from 'node:fs';
import { readdir, rename, rm, stat, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { LogSource } from './raw-log-record';

/** The log sources with a log file of their own. Records of the source "app" are written to the main process's file. */
export type PhysicalSource = Exclude<LogSource, 'app'>;
export const PHYSICAL_SOURCES: readonly PhysicalSource[] = ['main', 'renderer', 'sidecar'];

export interface RawLogLimits {
  maxSegmentsPerSource: number;
  maxSegmentAgeMs: number;
}

interface Segment {
  path: string;
  modifiedAt: number;
}

const isSegmentOf = (source: PhysicalSource, name: string) =>
  name.startsWith(`${source}.`) && /^[a-z]+\.[0-9a-f-]{36}\.\d+\.log$/.test(name);

/**
 * Returns the oldest log files, which are deleted so that at most `maxSegmentsPerSource` files remain. This limit
 * includes the file that is still being written.
 */
function findSurplusSegments(segments: Segment[], maxSegmentsPerSource: number): Segment[] {
  const count = Math.max(0, segments.length - (maxSegmentsPerSource - 1));
  return segments.sort((a, b) => a.modifiedAt - b.modifiedAt).slice(0, count);
}

/** The log files of one store: an active one for each source, and rotated ones. */
export class RawLogFiles {
  private readonly rotations = new Map<PhysicalSource, number>();

  constructor(
    readonly rootDir: string,
    private readonly launchId: string,
    private readonly limits: RawLogLimits,
  ) {}

  active = (source: PhysicalSource): string => join(this.rootDir, `${source}.log`);

  /** Rotates the log files of the previous launch, removes old ones, and creates an empty file for each source. */
  initialize(now: number): void {
    mkdirSync(this.rootDir, { recursive: true, mode: 0o700 });
    chmodSync(this.rootDir, 0o700);
    for (const source of PHYSICAL_SOURCES) {
      if (existsSync(this.active(source))) this.rotateActiveSegment(source);
    }
    this.cleanupExpiredSegments(now);
    for (const source of PHYSICAL_SOURCES) {
      this.trimSourceSegments(source);
      closeSync(openSync(this.active(source), 'a', 0o600));
      chmodSync(this.active(source), 0o600);
    }
  }

  /** Renames the active file, creates an empty one in its place, and removes surplus files. */
  async rotate(source: PhysicalSource): Promise<void> {
    await rename(this.active(source), this.nextSegment(source));
    await writeFile(this.active(source), '', { mode: 0o600 });
    const names = (await readdir(this.rootDir)).filter((name) => isSegmentOf(source, name));
    const segments = await Promise.all(
      names.map(async (name) => {
        const path = join(this.rootDir, name);
        return { path, modifiedAt: (await stat(path)).mtimeMs };
      }),
    );
    for (const { path } of findSurplusSegments(segments, this.limits.maxSegmentsPerSource))
      await rm(path);
  }

  private nextSegment(source: PhysicalSource): string {
    const index = this.rotations.get(source) ?? 0;
    this.rotations.set(source, index + 1);
    return join(this.rootDir, `${source}.${this.launchId}.${index}.log`);
  }

  private rotateActiveSegment(source: PhysicalSource): void {
    let segment = this.nextSegment(source);
    while (existsSync(segment)) segment = this.nextSegment(source);
    renameSync(this.active(source), segment);
    chmodSync(segment, 0o600);
  }

  private cleanupExpiredSegments(now: number): void {
    for (const entry of readdirSync(this.rootDir, { withFileTypes: true })) {
      const path = join(this.rootDir, entry.name);
      const isExpired = () => statSync(path).mtimeMs < now - this.limits.maxSegmentAgeMs;
      if (entry.isFile() && isExpired()) rmSync(path);
    }
  }

  private trimSourceSegments(source: PhysicalSource): void {
    const segments = readdirSync(this.rootDir)
      .filter((name) => isSegmentOf(source, name))
      .map((name) => join(this.rootDir, name))
      .map((path) => ({ path, modifiedAt: statSync(path).mtimeMs }));
    for (const { path } of findSurplusSegments(segments, this.limits.maxSegmentsPerSource))
      rmSync(path);
  }
}
