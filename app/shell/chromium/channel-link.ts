/*
 * Translates between the JSON text exchanged with a page and calls to the channel table. Incoming
 * text goes through `receive` and `accept`, which unpack the arguments and pass them to the
 * handlers; results and errors return through `answer` with the request's id. Byte arrays travel
 * beside the JSON as attachments: small ones inline as base64, larger ones through `road`.
 */
import { getErrorMessage } from '../../../base/common/message-of';
import type { EventChannel } from '../../shared/channels/channel';
import { toIpcFailure } from '../../shared/ipc-failure';
import type { Sender } from '../channel-registry';
import type { ChannelTable } from '../channel-table';
import {
  MAX_INLINE_BYTES,
  type MessageFromPage,
  type MessageToPage,
  type PageNotice,
  type TransferredValue,
} from '../page-messages';
import { MAX_MESSAGE_BYTES, packValueIntoJsonAndBytes, unpackValue } from '../value-serialization';
import type { PageEndpoint } from './loopback-server';

export interface ChannelLinkOptions {
  channels: ChannelTable;
  road: PageEndpoint;
  /**
   * Called again for each message or request, so the sender can change during the life of the
   * link.
   */
  sender: () => Sender;
  /**
   * Sends a message to the page's current document. Messages arrive in the order in which they were sent. Returns false
   * if there is no document.
   */
  deliver: (text: string) => boolean;
  onNotice: (notice: PageNotice) => void;
}

/** The main process's side of its communication channels with one page. */
export class ChannelLink {
  constructor(private readonly options: ChannelLinkOptions) {}

  /**
   * Throws a `RangeError` if the byte arrays are too large together, whereas a missing document
   * just gives `false`.
   */
  send<Args extends readonly unknown[]>(channel: EventChannel<Args>, ...args: Args): boolean {
    return this.post({ kind: 'event', channel: channel.name, args: this.pack(args) });
  }

  /** Handles a message from the page. Logs a warning about a malformed message instead of throwing an error. */
  receive(text: string): void {
    try {
      // The cast checks nothing, so `accept` has to test the fields that it relies on.
      this.accept(JSON.parse(text) as MessageFromPage);
    } catch {
      this.options.channels.warnOnce(
        'Refused a malformed message from a window to the main process.',
      );
    }
  }

  private accept(frame: MessageFromPage): void {
    const { channels, sender, onNotice } = this.options;
    if (frame.kind === 'notice') {
      onNotice(frame.notice);
      return;
    }
    const { channel, args: carried } = frame;
    if (typeof channel !== 'string') throw new TypeError('The message has no channel.');
    const args = this.unpack(carried);
    if (!Array.isArray(args))
      throw new TypeError(`The IPC message on the channel ${channel} has no list of arguments.`);
    if (frame.kind === 'message') {
      channels.message(sender(), channel, args);
    } else if (frame.kind === 'request' && typeof frame.id === 'number') {
      // Not awaited, so a slow handler doesn't hold up later messages. Answers can therefore leave
      // in a different order than their requests came.
      void this.answer(frame.id, channels.request(sender(), channel, args));
    } else {
      throw new TypeError('The message has an unknown kind.');
    }
  }

  private async answer(id: number, answer: Promise<unknown>): Promise<void> {
    try {
      // Packing happens inside the `try`, so that an answer that is too large reaches the page as
      // a failure instead of leaving its request open.
      this.post({ kind: 'answer', id, value: this.pack(await answer) });
    } catch (error) {
      const message = toIpcFailure(error, getErrorMessage(error)).error;
      this.post({ kind: 'failure', id, message });
    }
  }

  private post(frame: MessageToPage): boolean {
    return this.options.deliver(JSON.stringify(frame));
  }

  private pack(value: unknown): TransferredValue {
    const { packed, bytes } = packValueIntoJsonAndBytes(value);
    if (bytes.length === 0) return packed;
    // Checked before anything is stored in `road`, so a refused message leaves no bytes there.
    if (bytes.reduce((sum, { length }) => sum + length, 0) > MAX_MESSAGE_BYTES) {
      throw new RangeError('The message is larger than 128 MiB.');
    }
    // Keeps the order of the arrays, which `unpack` relies on. The offset and length matter
    // because an array may cover just a part of its buffer.
    const attachments = bytes.map((each) =>
      each.length <= MAX_INLINE_BYTES
        ? Buffer.from(each.buffer, each.byteOffset, each.length).toString('base64')
        : this.options.road.storeForDownload(each),
    );
    return { ...packed, attachments };
  }

  private unpack({ attachments = [], ...packed }: TransferredValue): unknown {
    // The type tells the two ways apart: a string holds the bytes themselves, anything else is
    // handed to `road` to fetch them.
    const bytes = attachments.map((each) =>
      typeof each === 'string'
        ? new Uint8Array(Buffer.from(each, 'base64'))
        : this.options.road.takeUploadedBytes(each),
    );
    return unpackValue(packed, bytes);
  }
}
