import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readdir, readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { vi } from 'vitest';
import { SETTING } from '../base/common/setting-names';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { readDebuggingPort } from './debugging-port';
import { WAIT } from './eventually';
import { killIfAlive } from './find-processes';

const root = join(import.meta.dirname, '..');

/** The application as a user starts it: through the start script, with its own home folder. */
export class StartedApplication {
  output = '';

  private constructor(
    readonly child: ChildProcess,
    readonly home: string,
  ) {
    for (const stream of [child.stdout, child.stderr]) {
      stream?.on('data', (text: Buffer) => {
        this.output += text;
      });
    }
  }

  static async start(
    parameters: string[] = [],
    {
      home,
      env = {},
      command = [process.execPath, join(root, 'scripts/start.mjs')],
    }: { home?: string; env?: Record<string, string>; command?: string[] } = {},
  ): Promise<StartedApplication> {
    const folder = home ?? (await mkdtemp(join(tmpdir(), 'started-application-')));
    const [program = '', ...first] = command;
    const child = spawn(program, [...first, ...parameters], {
      cwd: folder,
      stdio: ['pipe', 'pipe', 'pipe'],
      env: {
        ...process.env,
        // Vitest sets `NODE_ENV` to "test", but the start script must build the normal version of the window.
        NODE_ENV: undefined,
        HOME: folder,
        XDG_CONFIG_HOME: join(folder, 'config'),
        XDG_DATA_HOME: join(folder, 'data'),
        XDG_STATE_HOME: join(folder, 'state'),
        DBUS_SESSION_BUS_ADDRESS: 'disabled:',
        DISPLAY: '',
        WAYLAND_DISPLAY: '',
        [SETTING.userDataPath]: join(folder, 'user-data'),
        VOSTREL_TEST_DEBUGGING_PORT: '0',
        ...env,
      },
    });
    return new StartedApplication(child, folder);
  }

  get userDataFolder(): string {
    return join(this.home, 'user-data');
  }

  async waitForOutput(text: string | RegExp): Promise<void> {
    await vi.waitFor(() => {
      if (!this.output.match(text)) throw new Error(`Not said: ${text}\n${this.output}`);
    }, WAIT);
  }

  /** Waits until the window's page can be controlled, and returns its debugging port. */
  async debuggingPort(): Promise<string> {
    return vi.waitFor(async () => {
      const port = await readDebuggingPort(this.userDataFolder).catch(() => null);
      if (!port) throw new Error(`There is no window.\n${this.output}`);
      return port;
    }, WAIT);
  }

  /** Waits until the application has ended, and returns its exit code. */
  async end(): Promise<number | null> {
    if (this.child.exitCode === null && this.child.signalCode === null) {
      await once(this.child, 'exit');
    }
    return this.child.exitCode;
  }

  /**
   * Returns the command lines of all processes that were started with this home folder, except for the cloud service.
   */
  async processes(): Promise<string[]> {
    return (await this.everyProcess())
      .map(({ command }) => command)
      .filter((command) => !/local\/cloud\.js|VOSTREL_KEPT_SERVICE|nats-server/.test(command));
  }

  async remove(): Promise<void> {
    await vi.waitFor(async () => {
      // Searches again until no process is left, because a process may start another one before it is killed.
      const left = await this.everyProcess();
      for (const { id } of left) killIfAlive(id);
      if (left.length > 0) throw new Error(`Still running: ${left.map(({ command }) => command)}`);
    }, WAIT);
    await removeFolderWithRetries(this.home);
  }

  private async everyProcess(): Promise<{ id: number; command: string }[]> {
    const ids = (await readdir('/proc')).map(Number).filter(Number.isInteger);
    const processes = await Promise.all(
      ids.map(async (id) => {
        const read = (name: string) => readFile(`/proc/${id}/${name}`, 'utf8').catch(() => '');
        const [environment, command] = await Promise.all([read('environ'), read('cmdline')]);
        const isOurs = environment.includes(`HOME=${this.home}\0`) || command.includes(this.home);
        return isOurs && command !== '' ? [{ id, command: command.replaceAll('\0', ' ') }] : [];
      }),
    );
    return processes.flat();
  }
}
