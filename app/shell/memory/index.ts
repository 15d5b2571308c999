/**
 * A fake of the desktop shell for unit tests. It opens no windows or dialogs, but records all calls in memory.
 * Its parts have additional members with which a test simulates the user, the pages and the operating system.
 * `emit` and `isHeldBack` emit any event.
 */
import type {
  MessageChannel,
  RequestChannel,
  SynchronousChannel,
} from '../../shared/channels/channel';
import { carryValue } from '../carried-values';
import type { Sender } from '../channel-registry';
import { ChannelTable } from '../channel-table';
import type { DesktopShell } from '../index';
import { updates } from '../system/updates';
import { MemoryApplication, type MemoryApplicationFacts } from './application';
import { MemoryImages } from './images';
import { MemorySessions } from './session';
import { MemoryDialogs, MemoryOpener, MemoryPower, MemorySecrets, MemoryTheme } from './system';
import { MemoryWindows } from './window';

type Contents = Sender['contents'];
type Callable<Args extends readonly unknown[], Answer> =
  RequestChannel<Args, Answer> | SynchronousChannel<Args, Answer>;

export interface MemoryShell extends DesktopShell {
  readonly application: MemoryApplication;
  readonly windows: MemoryWindows;
  readonly channels: ChannelTable;
  readonly sessions: MemorySessions;
  readonly dialogs: MemoryDialogs;
  readonly opener: MemoryOpener;
  readonly secrets: MemorySecrets;
  readonly images: MemoryImages;
  readonly theme: MemoryTheme;
  readonly power: MemoryPower;

  /** Sends a request from the page of the newest window. For requests from guest pages, use `callFrom`. */
  call<Args extends readonly unknown[], Answer>(
    channel: RequestChannel<Args, Answer>,
    ...args: Args
  ): Promise<Answer>;
  callFrom<Args extends readonly unknown[], Answer>(
    contents: Contents,
    channel: Callable<Args, Answer>,
    ...args: Args
  ): Promise<Answer>;
  /** Sends a message, which has no response, from the page of the newest window. */
  tell<Args extends readonly unknown[]>(channel: MessageChannel<Args>, ...args: Args): void;
  tellFrom<Args extends readonly unknown[]>(
    contents: Contents,
    channel: MessageChannel<Args>,
    ...args: Args
  ): void;
}

export function createMemoryShell(facts: Partial<MemoryApplicationFacts> = {}): MemoryShell {
  const application = new MemoryApplication(facts);
  const sessions = new MemorySessions();
  const windows = new MemoryWindows(sessions, () => application.emit('window-all-closed'));
  const channels = new ChannelTable();

  /** Returns the page of the newest open window. Creates a window if there is none, so that tests needn't do it. */
  const page = (): Contents =>
    (
      windows.created.findLast((window) => !window.isDestroyed()) ??
      windows.create({ title: 'test', width: 1200, height: 800 })
    ).contents;
  const senderOf = (contents: Contents): Sender => ({ contents, url: contents.url() });

  async function callFrom<Args extends readonly unknown[], Answer>(
    contents: Contents,
    channel: Callable<Args, Answer>,
    ...args: Args
  ): Promise<Answer> {
    const carriedArgs = carryValue([...args]);
    const answer =
      channel.kind === 'request'
        ? await channels.request(senderOf(contents), channel.name, carriedArgs)
        : channels.synchronous(senderOf(contents), channel.name, carriedArgs);
    return carryValue(answer) as Answer;
  }

  function tellFrom<Args extends readonly unknown[]>(
    contents: Contents,
    channel: MessageChannel<Args>,
    ...args: Args
  ): void {
    channels.message(senderOf(contents), channel.name, carryValue([...args]));
  }

  return {
    application,
    windows,
    channels,
    sessions,
    dialogs: new MemoryDialogs(),
    opener: new MemoryOpener(),
    secrets: new MemorySecrets(),
    images: new MemoryImages(),
    theme: new MemoryTheme(),
    power: new MemoryPower(),
    // This is the real implementation, because it needs only an update feed, which a test can provide.
    updates,
    call: (channel, ...args) => callFrom(page(), channel, ...args),
    callFrom,
    tell: (channel, ...args) => tellFrom(page(), channel, ...args),
    tellFrom,
  };
}
