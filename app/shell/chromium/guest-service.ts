import type { ChannelTable } from '../channel-table';
import type { GuestContents, GuestRequest, PageContents } from '../contents';
import type { Unsubscribe } from '../events';
import type { ShellImages } from '../images';
import type { ShellSession } from '../session';
import type { ShellDialogs, ShellTheme } from '../system';
import type { GuestScript, OverlayView } from '../window';
import type { ReadPageScript } from './page-script';

/** The main process's end of a road that page code opened with `openStream`. */
export interface PageStream {
  send(data: Uint8Array | string): void;
  /** Sent and not yet taken by the page: a newer picture is worth more than a queue of old ones. */
  readonly pendingBytes: number;
  onMessage(listener: (data: Uint8Array | string) => void): void;
  /** The page closed it, was reloaded or is gone. */
  onClose(listener: () => void): void;
  close(): void;
}

/** An application window's page, as the guests in its document see it. */
export interface HostPage {
  readonly contents: PageContents;
  /** Asks the window's guards; true when they refuse the guest. */
  refusesGuest(request: GuestRequest): boolean;
  announceGuest(guest: GuestContents): void;
  /** Hears of each road that the page's scripts open under this name. */
  serveStream(name: string, accept: (stream: PageStream) => void): Unsubscribe;
}

export interface GuestServiceOptions {
  /** The browser to start for guests. */
  browserExecutable(): Promise<string>;
  /** Read when a guest's browser starts: the application settles it after the shell is made. */
  userDataFolder(): string;
  /** Calls of guest pages go to its `request`, `synchronous` and `message`. */
  channels: ChannelTable;
  images: ShellImages;
  theme: ShellTheme;
  dialogs: Pick<ShellDialogs, 'chooseFiles'>;
  readPageScript: ReadPageScript;
}

/** Guests, their partitions, and the views that the main process lays over a window. */
export interface GuestService {
  /** Called once for each window whose page may hold guests or views, before its first document. */
  serve(host: HostPage, script?: GuestScript): void;
  fromPartition(partition: string): ShellSession;
  erase(partition: string): Promise<void>;
  declareScheme(scheme: string): void;
  addView(host: HostPage, session: ShellSession): OverlayView;
  /** Closes the guests' browsers politely, so that they keep their cookies. */
  close(): Promise<void>;
}
