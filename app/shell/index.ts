/**
 * The desktop shell as main-process code sees it: life cycle, windows, pages, channels and the
 * services of the operating system. `createChromiumShell` runs it on the installed browser,
 * `createMemoryShell` inside a unit test.
 */
import type { ShellApplication } from './application';
import type { ChannelRegistry } from './channel-registry';
import type { ShellImages } from './images';
import type { ShellSessions } from './session';
import type { ShellDialogs, ShellOpener, ShellPower, ShellSecrets, ShellTheme } from './system';
import type { ShellUpdates } from './updates';
import type { ShellWindows, WindowOptions } from './window';

export interface DesktopShell {
  readonly application: ShellApplication;
  readonly windows: ShellWindows;
  readonly channels: ChannelRegistry;
  readonly sessions: ShellSessions;
  readonly dialogs: ShellDialogs;
  readonly opener: ShellOpener;
  readonly secrets: ShellSecrets;
  readonly images: ShellImages;
  readonly theme: ShellTheme;
  readonly power: ShellPower;
  readonly updates: ShellUpdates;
}

/**
 * The beginning of a shell. The program that shows the window needs longest of all, so it is started
 * before the rest of the shell has even been read.
 */
export interface ShellStart {
  readonly application: ShellApplication;
  /** Opens the window that `windows` creates first. Settles once its program runs, or can't. */
  openFirstWindow(options: WindowOptions): Promise<void>;
}

export type * from './application';
export type * from './channel-registry';
export type * from './contents';
export type * from './events';
export type * from './images';
export type * from './session';
export type * from './system';
export type * from './updates';
export type * from './window';
