import { randomUUID } from 'node:crypto';

export interface Publication {
  offset: number;
  data: Record<string, unknown>;
}

export interface StreamPosition {
  offset: number;
  epoch: string;
}

const LONGEST = 500;
const LARGEST = 4 * 1024 * 1024;

/**
 * The latest publications of one channel, for subscribers that come back after a gap. A log that was
 * forgotten starts anew under another epoch, so nobody takes its offsets for the old ones.
 */
export class ChannelLog {
  readonly epoch = randomUUID();
  offset = 0;
  lastUsed: number;
  private entries: { publication: Publication; size: number }[] = [];
  private size = 0;

  constructor(now: number) {
    this.lastUsed = now;
  }

  get position(): StreamPosition {
    return { offset: this.offset, epoch: this.epoch };
  }

  append(publication: Publication, size: number, now: number): void {
    this.offset = publication.offset;
    this.lastUsed = now;
    this.entries.push({ publication, size });
    this.size += size;
    let dropped = 0;
    while (this.entries.length - dropped > LONGEST || this.size > LARGEST) {
      this.size -= this.entries[dropped]?.size ?? 0;
      dropped += 1;
    }
    if (dropped > 0) this.entries.splice(0, dropped);
  }

  /** Everything published after a position, or null when some of it is no longer held. */
  since(position: StreamPosition): Publication[] | null {
    if (position.epoch !== this.epoch || position.offset > this.offset) return null;
    const missed = this.offset - position.offset;
    if (missed > this.entries.length) return null;
    return missed === 0 ? [] : this.entries.slice(-missed).map((entry) => entry.publication);
  }

  latest(): Publication[] {
    return this.entries.map((entry) => entry.publication);
  }
}
