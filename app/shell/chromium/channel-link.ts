import { messageOf } from '../../../base/common/message-of';
import type { EventChannel } from '../../shared/channels/channel';
import { failureOf } from '../../shared/ipc-failure';
import { LARGEST_MESSAGE, packValue, unpackValue } from '../carried-values';
import type { Sender } from '../channel-registry';
import type { ChannelTable } from '../channel-table';
import {
  type CarriedValue,
  LONGEST_INLINE_BYTES,
  type MainFrame,
  type PageFrame,
  type PageNotice,
} from '../page-frames';
import type { PageRoad } from './byte-road';

export interface ChannelLinkOptions {
  channels: ChannelTable;
  road: PageRoad;
  sender: () => Sender;
  /** Sends a text to the page's current document, in order. Returns false if there is no document. */
  deliver: (text: string) => boolean;
  onNotice: (notice: PageNotice) => void;
}

/** The main process's end of the channels between it and one page. */
export class ChannelLink {
  constructor(private readonly options: ChannelLinkOptions) {}

  send<Args extends readonly unknown[]>(channel: EventChannel<Args>, ...args: Args): boolean {
    return this.post({ kind: 'event', channel: channel.name, args: this.pack(args) });
  }

  /** Handles a message from the page. A malformed one is reported, and has no other effect. */
  receive(text: string): void {
    try {
      this.accept(JSON.parse(text) as PageFrame);
    } catch {
      this.options.channels.complain('Refused a malformed message.');
    }
  }

  private accept(frame: PageFrame): void {
    const { channels, sender, onNotice } = this.options;
    if (frame.kind === 'notice') {
      onNotice(frame.notice);
      return;
    }
    const { channel, args: carried } = frame;
    if (typeof channel !== 'string') throw new TypeError('A message without a channel.');
    const args = this.unpack(carried);
    if (!Array.isArray(args)) throw new TypeError('A message without arguments.');
    if (frame.kind === 'message') {
      channels.message(sender(), channel, args);
    } else if (frame.kind === 'request' && typeof frame.id === 'number') {
      void this.answer(frame.id, channels.request(sender(), channel, args));
    } else {
      throw new TypeError('A message of no known kind.');
    }
  }

  private async answer(id: number, answer: Promise<unknown>): Promise<void> {
    try {
      this.post({ kind: 'answer', id, value: this.pack(await answer) });
    } catch (error) {
      const message = failureOf(error, messageOf(error)).error;
      this.post({ kind: 'failure', id, message });
    }
  }

  private post(frame: MainFrame): boolean {
    return this.options.deliver(JSON.stringify(frame));
  }

  private pack(value: unknown): CarriedValue {
    const { packed, bytes } = packValue(value);
    if (bytes.length === 0) return packed;
    if (bytes.reduce((sum, { length }) => sum + length, 0) > LARGEST_MESSAGE) {
      throw new RangeError('The message is larger than 128 MiB.');
    }
    const attachments = bytes.map((each) =>
      each.length <= LONGEST_INLINE_BYTES
        ? Buffer.from(each.buffer, each.byteOffset, each.length).toString('base64')
        : this.options.road.offer(each),
    );
    return { ...packed, attachments };
  }

  private unpack({ attachments = [], ...packed }: CarriedValue): unknown {
    const bytes = attachments.map((each) =>
      typeof each === 'string'
        ? new Uint8Array(Buffer.from(each, 'base64'))
        : this.options.road.take(each),
    );
    return unpackValue(packed, bytes);
  }
}
