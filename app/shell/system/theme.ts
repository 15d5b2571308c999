/*
 * Tracks whether the application should look dark, based on the user's choice and the last known
 * state of the system. Once the first window has loaded, the constructor subscribes to the desktop
 * portal and then reads its current value; if a step fails, a command is run once instead. Both
 * routes record their result through `updateSystemDark`, and `changed` tells listeners to look
 * again.
 */
import { runProgram } from '../../../base/node/run-program';
import { Emitter } from '../emitter';
import type { ShellTheme, ThemeSource } from '../system';
import { connectToMessageBus } from './dbus';
import { waitUntilFirstWindowLoaded } from './startup-progress';

const PORTAL = {
  destination: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.Settings',
};
const COLOR_SCHEME_SETTING = ['org.freedesktop.appearance', 'color-scheme'] as const;
const DARK = 1;

const COLOR_SCHEME_COMMANDS: Partial<
  Record<NodeJS.Platform, [program: string, ...parameters: string[]]>
> = {
  linux: ['gsettings', 'get', 'org.gnome.desktop.interface', 'color-scheme'],
  darwin: ['defaults', 'read', '-g', 'AppleInterfaceStyle'],
};

export class SystemTheme extends Emitter<{ changed: [] }> implements ShellTheme {
  private chosen: ThemeSource = 'system';
  private systemIsDark = false;
  /**
   * Becomes true only when a change signal arrives, whereas `receivesSystemChanges` is set as soon
   * as the first read has succeeded.
   */
  hasSystemChanged = false;
  receivesSystemChanges = false;

  constructor() {
    super();
    // The first `catch` also covers a failed read after a successful subscription. If the command
    // fails too, the recorded value stays in force.
    waitUntilFirstWindowLoaded()
      .then(() => this.followPortal())
      .catch(() => this.askOnce())
      .catch(() => {});
  }

  get source(): ThemeSource {
    return this.chosen;
  }

  set source(source: ThemeSource) {
    if (source === this.chosen) return;
    this.chosen = source;
    this.emit('changed');
  }

  /**
   * An arrow function keeps `this` when the method is passed on as a callback.
   */
  prefersDark = () => (this.chosen === 'system' ? this.systemIsDark : this.chosen === 'dark');

  /**
   * Records whether the operating system uses a dark theme. The value was reported by the operating system, or was
   * saved when the application last ran.
   */
  updateSystemDark(isDark: boolean): void {
    if (isDark === this.systemIsDark) return;
    this.systemIsDark = isDark;
    // The value is recorded even under a fixed choice, so that a return to `system` uses the
    // current state.
    if (this.chosen === 'system') this.emit('changed');
  }

  follow(isDark: boolean): void {
    // Set before any event is emitted, so that listeners already see it.
    this.receivesSystemChanges = true;
    if (isDark !== this.systemIsDark) this.updateSystemDark(isDark);
    else if (isDark) this.emit('changed');
  }

  private async followPortal(): Promise<void> {
    const bus = await connectToMessageBus('session');
    const { destination: sender, path, interface: name } = PORTAL;
    // Subscribes before reading the value, because a change between the two steps would otherwise
    // be missed.
    await bus.onSignal(
      { sender, path, interface: name, member: 'SettingChanged' },
      ([namespace, key, value]) => {
        if (namespace !== COLOR_SCHEME_SETTING[0] || key !== COLOR_SCHEME_SETTING[1]) return;
        this.hasSystemChanged = true;
        this.updateSystemDark(unwrapVariant(value) === DARK);
      },
    );
    const value = await bus.call({
      ...PORTAL,
      member: 'Read',
      signature: 'ss',
      body: [...COLOR_SCHEME_SETTING],
    });
    this.follow(unwrapVariant(value) === DARK);
  }

  private async askOnce(): Promise<void> {
    // Platforms without an entry yield no program and keep the recorded value.
    const [program, ...parameters] = COLOR_SCHEME_COMMANDS[process.platform] ?? [];
    if (!program) return;
    const { stdout } = await runProgram(program, parameters, { timeoutMs: 5000 });
    // Matches `'prefer-dark'` as well as `Dark`, but not `'default'`.
    this.updateSystemDark(/dark/i.test(stdout.toString()));
  }
}

/** Unwraps a D-Bus variant, which contains its type and its value. Some desktops wrap the value twice. */
function unwrapVariant(value: unknown): unknown {
  let inner = value;
  // The value is the last element at each level: `['v', ['u', 1]]` becomes `['u', 1]`, then 1. An
  // empty array gives undefined, which counts as not dark.
  while (Array.isArray(inner)) inner = inner.at(-1);
  return inner;
}

export const createThemeThatFollowsSystem = () => new SystemTheme();
