import { randomUUID } from 'node:crypto';
import { wrapJsonText } from '../json-cache';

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
  /** As they were sent. */
  private publications: string[] = [];
  private size = 0;

  constructor(now: number) {
    this.lastUsed = now;
  }

  get position(): StreamPosition {
    return { offset: this.offset, epoch: this.epoch };
  }

  append(publication: string, now: number): void {
    this.offset += 1;
    this.lastUsed = now;
    this.publications.push(publication);
    this.size += publication.length;
    let dropped = 0;
    while (this.publications.length - dropped > LONGEST || this.size > LARGEST) {
      this.size -= this.publications[dropped]?.length ?? 0;
      dropped += 1;
    }
    if (dropped > 0) this.publications.splice(0, dropped);
  }

  /** Everything published after a position, for `writeJson`, or null when some of it is no longer held. */
  since(position: StreamPosition): object[] | null {
    if (position.epoch !== this.epoch || position.offset > this.offset) return null;
    const missed = this.offset - position.offset;
    if (missed > this.publications.length) return null;
    return missed === 0 ? [] : this.publications.slice(-missed).map(wrapJsonText);
  }

  latest(): object[] {
    return this.publications.map(wrapJsonText);
  }
}
