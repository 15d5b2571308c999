import type { ChannelTable } from '../channel-table';
import type { GuestContents, PageContents, WebviewRequest } from '../contents';
import type { Unsubscribe } from '../events';
import type { ShellImageDecoder } from '../images';
import type { ShellSession } from '../session';
import type { ShellDialogs, ShellTheme } from '../system';
import type { GuestScript, OverlayView } from '../window';
import type { ReadPageScript } from './page-script';

/** The main process's end of a stream that a script in the page has opened with `openStream`. */
export interface PageStream {
  send(data: Uint8Array | string): void;
  /** The number of bytes that are still waiting to be sent over the network connection. */
  readonly pendingBytes: number;
  onMessage(listener: (data: Uint8Array | string) => void): void;
  /** Calls the listener when the stream has ended, because the page has closed it, was reloaded or is gone. */
  onClose(listener: () => void): void;
  close(): void;
}

/** The page of an application window, with everything that the guest pages in its document need. */
export interface HostPage {
  readonly contents: PageContents;
  /** Asks the window's listeners about a new guest page. Returns true if one of them refuses it. */
  refusesGuest(request: WebviewRequest): boolean;
  announceGuest(guest: GuestContents): void;
  /** Calls `accept` for each stream that the page's scripts open under this name. */
  serveStream(name: string, accept: (stream: PageStream) => void): Unsubscribe;
}

export interface GuestPageServiceOptions {
  /** Returns the path of the browser that runs the guest pages. */
  browserExecutable(): Promise<string>;
  /**
   * Returns the user-data folder. Don't call this while the shell is being created, because the application sets the
   * folder only afterwards. Call it when a guest page's browser starts.
   */
  userDataFolder(): string;
  channels: ChannelTable;
  images: ShellImageDecoder;
  theme: ShellTheme;
  dialogs: Pick<ShellDialogs, 'chooseFiles'>;
  readPageScript: ReadPageScript;
}

/** Manages guest pages, their storage partitions, and the views that the main process shows on top of a window. */
export interface GuestPageService {
  /**
   * Prepares a window whose page may contain guest pages or views. Call it once, before the window loads its first
   * document.
   */
  serve(host: HostPage, script?: GuestScript): void;
  fromPartition(partition: string): ShellSession;
  erase(partition: string): Promise<void>;
  declareScheme(scheme: string): void;
  addView(host: HostPage, session: ShellSession): OverlayView;
  /** Waits until the browsers of the guest pages have saved their cookies, and then closes these browsers. */
  close(): Promise<void>;
}
