/**
 * A fake desktop shell for unit tests. It opens no windows or dialogs, but records all calls. Its parts have additional
 * members with which a test simulates the user, the pages and the operating system. To simulate any other event, call
 * `emit`, or `isPreventedByListener` for events that listeners can prevent.
 */
import type {
  MessageChannel,
  RequestChannel,
  SynchronousChannel,
} from '../../shared/channels/channel';
import type { DesktopShell } from '..';
import type { Sender } from '../channel-registry';
import { ChannelTable } from '../channel-table';
import { updates } from '../system/updates';
import { copyAsIfSentToProcess } from '../value-serialization';
import { FakeApplication, type FakeApplicationOptions } from './application';
import { FakeImages } from './images';
import { FakeSessions } from './session';
import { FakeDialogs, FakeOpener, FakePowerMonitor, FakeSecrets, FakeTheme } from './system';
import { FakeWindows } from './window';

type Contents = Sender['contents'];
type Callable<Args extends readonly unknown[], Answer> =
  RequestChannel<Args, Answer> | SynchronousChannel<Args, Answer>;

export interface FakeDesktopShell extends DesktopShell {
  readonly application: FakeApplication;
  readonly windows: FakeWindows;
  readonly channels: ChannelTable;
  readonly sessions: FakeSessions;
  readonly dialogs: FakeDialogs;
  readonly opener: FakeOpener;
  readonly secrets: FakeSecrets;
  readonly images: FakeImages;
  readonly theme: FakeTheme;
  readonly power: FakePowerMonitor;

  /** Simulates a request from the newest window's page to the main process. */
  call<Args extends readonly unknown[], Answer>(
    channel: RequestChannel<Args, Answer>,
    ...args: Args
  ): Promise<Answer>;
  callFrom<Args extends readonly unknown[], Answer>(
    contents: Contents,
    channel: Callable<Args, Answer>,
    ...args: Args
  ): Promise<Answer>;
  /** Simulates a message from the newest window's page to the main process. */
  tell<Args extends readonly unknown[]>(channel: MessageChannel<Args>, ...args: Args): void;
  tellFrom<Args extends readonly unknown[]>(
    contents: Contents,
    channel: MessageChannel<Args>,
    ...args: Args
  ): void;
}

export function createFakeDesktopShell(
  options: Partial<FakeApplicationOptions> = {},
): FakeDesktopShell {
  const application = new FakeApplication(options);
  const sessions = new FakeSessions();
  const windows = new FakeWindows(sessions, () => application.emit('window-all-closed'));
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
    const carriedArgs = copyAsIfSentToProcess([...args]);
    const answer =
      channel.kind === 'request'
        ? await channels.request(senderOf(contents), channel.name, carriedArgs)
        : channels.synchronous(senderOf(contents), channel.name, carriedArgs);
    return copyAsIfSentToProcess(answer) as Answer;
  }

  function tellFrom<Args extends readonly unknown[]>(
    contents: Contents,
    channel: MessageChannel<Args>,
    ...args: Args
  ): void {
    channels.message(senderOf(contents), channel.name, copyAsIfSentToProcess([...args]));
  }

  return {
    application,
    windows,
    channels,
    sessions,
    dialogs: new FakeDialogs(),
    opener: new FakeOpener(),
    secrets: new FakeSecrets(),
    images: new FakeImages(),
    theme: new FakeTheme(),
    power: new FakePowerMonitor(),
    updates,
    call: (channel, ...args) => callFrom(page(), channel, ...args),
    callFrom,
    tell: (channel, ...args) => tellFrom(page(), channel, ...args),
    tellFrom,
  };
}
