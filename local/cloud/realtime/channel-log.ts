import { randomUUID } from 'node:crypto';
import { createObjectThatStringifiesTo } from '../json-cache';

export interface StreamPosition {
  offset: number;
  epoch: string;
}

const MAX_MESSAGES = 500;
const MAX_SIZE = 4 * 1024 * 1024;

/** Keeps the latest messages of a channel, so that clients can get missed messages after they reconnect. */
export class ChannelLog {
  readonly epoch = randomUUID();
  offset = 0;
  lastUsed: number;
  /** The messages as JSON texts. */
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
    while (this.publications.length - dropped > MAX_MESSAGES || this.size > MAX_SIZE) {
      this.size -= this.publications[dropped]?.length ?? 0;
      dropped += 1;
    }
    if (dropped > 0) this.publications.splice(0, dropped);
  }

  /** Returns all messages after a position. Returns null if some of them are no longer stored. */
  since(position: StreamPosition): object[] | null {
    if (position.epoch !== this.epoch || position.offset > this.offset) return null;
    const missed = this.offset - position.offset;
    if (missed > this.publications.length) return null;
    return missed === 0 ? [] : this.publications.slice(-missed).map(createObjectThatStringifiesTo);
  }

  latest(): object[] {
    return this.publications.map(createObjectThatStringifiesTo);
  }
}
