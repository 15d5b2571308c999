/**
 * The desktop shell as main-process code sees it: life cycle, windows, pages, channels and the
 * services of the operating system. `createChromiumShell` runs it on the installed browser,
 * `createMemoryShell` inside a unit test.
 */
import type { ShellApplication } from './application';
import type { ChannelRegistry } from './channel-registry';
import type { ShellImages } from './images';
import type { ShellSessions } from './session';
import type {
  ShellDialogs,
  ShellDisplays,
  ShellOpener,
  ShellPower,
  ShellSecrets,
  ShellTheme,
} from './system';
import type { ShellUpdates } from './updates';
import type { ShellWindows } from './window';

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
  readonly displays: ShellDisplays;
  readonly power: ShellPower;
  readonly updates: ShellUpdates;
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
