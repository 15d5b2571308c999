/**
 * The interface of the desktop shell for the main process: the application's life cycle, windows, pages,
 * channels and services of the operating system. `createChromiumShell` implements it with the installed
 * browser, and `createFakeDesktopShell` for unit tests.
 */
import type { ShellApplication } from './application';
import type { ChannelRegistry } from './channel-registry';
import type { ShellImageDecoder } from './images';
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
  readonly images: ShellImageDecoder;
  readonly theme: ShellTheme;
  readonly power: ShellPower;
  readonly updates: ShellUpdates;
}

/**
 * The part of the shell that is available first. It can start the window's browser, which takes the longest,
 * before the rest of the shell's code is loaded.
 */
export interface ShellStart {
  readonly application: ShellApplication;
  /**
   * Opens the window that the first call of `windows.create` will return. Resolves when its browser is
   * running, or could not be started.
   */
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
