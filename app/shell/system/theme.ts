import { runProgram } from '../../../base/node/run-program';
import { Emitter } from '../emitter';
import type { ShellTheme, ThemeSource } from '../system';
import { afterStart } from './after-start';
import { openMessageBus } from './message-bus';

const PORTAL = {
  destination: 'org.freedesktop.portal.Desktop',
  path: '/org/freedesktop/portal/desktop',
  interface: 'org.freedesktop.portal.Settings',
};
const SCHEME = ['org.freedesktop.appearance', 'color-scheme'] as const;
const DARK = 1;

/** Asked once where the desktop does not tell of changes. */
const PROGRAMS: Partial<Record<NodeJS.Platform, [program: string, ...parameters: string[]]>> = {
  linux: ['gsettings', 'get', 'org.gnome.desktop.interface', 'color-scheme'],
  darwin: ['defaults', 'read', '-g', 'AppleInterfaceStyle'],
};

export class SystemTheme extends Emitter<{ changed: [] }> implements ShellTheme {
  private chosen: ThemeSource = 'system';
  private systemIsDark = false;
  hasSystemChanged = false;
  /** Else only the browser notices when the desktop changes from light to dark, or back. */
  isToldOfChanges = false;

  constructor() {
    super();
    // The first window asks the browser itself.
    afterStart()
      .then(() => this.followPortal())
      .catch(() => this.askOnce())
      .catch(() => {});
  }

  get source(): ThemeSource {
    return this.chosen;
  }

  /** Pages follow the source itself, so each choice is a change, even when nothing looks different. */
  set source(source: ThemeSource) {
    if (source === this.chosen) return;
    this.chosen = source;
    this.emit('changed');
  }

  prefersDark = () => (this.chosen === 'system' ? this.systemIsDark : this.chosen === 'dark');

  /** What the desktop looks like, or did when it was last asked. */
  learn(isDark: boolean): void {
    if (isDark === this.systemIsDark) return;
    this.systemIsDark = isDark;
    if (this.chosen === 'system') this.emit('changed');
  }

  /** What it looks like now that it tells of changes. */
  follow(isDark: boolean): void {
    this.isToldOfChanges = true;
    if (isDark !== this.systemIsDark) this.learn(isDark);
    // It began as dark as the last run ended, which only now holds for the next one, too.
    else if (isDark) this.emit('changed');
  }

  private async followPortal(): Promise<void> {
    const bus = await openMessageBus('session');
    const { destination: sender, path, interface: name } = PORTAL;
    await bus.onSignal(
      { sender, path, interface: name, member: 'SettingChanged' },
      ([namespace, key, value]) => {
        if (namespace !== SCHEME[0] || key !== SCHEME[1]) return;
        this.hasSystemChanged = true;
        this.learn(innermost(value) === DARK);
      },
    );
    const value = await bus.call({ ...PORTAL, member: 'Read', signature: 'ss', body: [...SCHEME] });
    this.follow(innermost(value) === DARK);
  }

  private async askOnce(): Promise<void> {
    const [program, ...parameters] = PROGRAMS[process.platform] ?? [];
    if (!program) return;
    const { stdout } = await runProgram(program, parameters, { timeoutMs: 5000 });
    this.learn(/dark/i.test(stdout.toString()));
  }
}

/** The bus wraps a value of any type in its type, some desktops twice. */
function innermost(value: unknown): unknown {
  let inner = value;
  while (Array.isArray(inner)) inner = inner.at(-1);
  return inner;
}

export const createTheme = () => new SystemTheme();
