import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { createInterface } from 'node:readline';
import { type Browser, chromium, type Page } from 'playwright-core';
import { expect, onTestFailed, TestRunner, vi } from 'vitest';
import { SETTING } from '../base/common/setting-names';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import type { Fault } from '../local/cloud/injected-faults';
import { debuggingPortFile, readDebuggingPort } from './debugging-port';
import { eventually, WAIT } from './eventually';
import { findProcesses, killIfAlive } from './find-processes';
import { letKeysWait } from './patient-keys';

const root = join(import.meta.dirname, '..');
/** Where the key of each service is, by its address. */
const keyFiles = new Map<string, string>();

async function end(child: ChildProcess, signal: NodeJS.Signals): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  const ended = once(child, 'exit');
  child.kill(signal);
  await ended;
}

/** The local cloud service on a data folder of its own; it keeps its address over a restart. */
export class TestCloud {
  address = '';
  keyFile = '';
  private child: ChildProcess | null = null;

  private constructor(
    readonly folder: string,
    private readonly env: Record<string, string>,
  ) {}

  static async start(env: Record<string, string> = {}): Promise<TestCloud> {
    const cloud = new TestCloud(await mkdtemp(join(tmpdir(), 'application-cloud-')), env);
    await cloud.resume();
    return cloud;
  }

  async resume(): Promise<void> {
    const program = join(root, 'dist/release/local/cloud.js');
    const options = ['--data', this.folder, '--mode', 'test', '--faults'];
    this.child = spawn(process.execPath, [program, ...options], {
      stdio: ['ignore', 'pipe', 'inherit'],
      env: { ...process.env, ...this.env },
    });
    if (!this.child.stdout) throw new Error('The service has no output.');
    const [line] = await once(createInterface(this.child.stdout), 'line');
    const { address, key_file } = JSON.parse(line);
    this.address = address;
    this.keyFile = key_file;
    keyFiles.set(address, key_file);
  }

  async interrupt(): Promise<void> {
    if (this.child) await end(this.child, 'SIGKILL');
  }

  /** Ends the server by which the service reaches desktops. */
  async killMessageServer(): Promise<void> {
    const ids = await findProcesses(`nats-server\0--config\0${this.folder}`);
    for (const id of ids) killIfAlive(id);
  }

  async stop(): Promise<void> {
    await this.interrupt();
    await removeFolderWithRetries(this.folder);
  }

  async fault(fault: Fault): Promise<void> {
    const answer = await fetch(`${this.address}/test/faults`, {
      method: 'POST',
      body: JSON.stringify(fault),
    });
    expect(answer.status).toBe(200);
  }

  async clearFaults(): Promise<void> {
    await fetch(`${this.address}/test/faults`, { method: 'DELETE' });
  }

  /** What a person does in the browser: choose a profile, and go where the service sends them. */
  async signInAt(url: string, profile: 'host' | 'collaborator' | ''): Promise<string> {
    expect((await fetch(url)).status).toBe(200);
    const answer = await fetch(url, {
      method: 'POST',
      headers: { Origin: this.address },
      body: new URLSearchParams({ profile }),
    });
    return answer.text();
  }
}

const OPENER = `#!/bin/sh
printf '%s\\n' "$1" >> "$HOME/opened"
`;

/**
 * A home folder of its own, so that nothing of the user's desktop is read or changed: addresses
 * that the application opens in the browser are written down instead.
 */
async function createHome(): Promise<string> {
  const home = await mkdtemp(join(tmpdir(), 'application-'));
  await mkdir(join(home, 'programs'));
  for (const [name, script] of [
    ['xdg-open', OPENER],
    ['xdg-mime', '#!/bin/sh\n'],
  ] as const) {
    const file = join(home, 'programs', name);
    await writeFile(file, script);
    await chmod(file, 0o755);
  }
  return home;
}

/** The built application, driven from outside; it keeps its folders over a restart. */
export class TestApplication {
  output = '';
  private child: ChildProcess | null = null;
  private driver: Browser | null = null;

  private constructor(
    readonly home: string,
    private readonly apiUrl: string,
    private readonly env: Record<string, string>,
  ) {}

  static async start(apiUrl: string, env: Record<string, string> = {}): Promise<TestApplication> {
    const application = new TestApplication(await createHome(), apiUrl, env);
    if (TestRunner.getCurrentTest()) application.tellWhenTestFails();
    await application.resume();
    return application;
  }

  get userDataFolder(): string {
    return join(this.home, 'user-data');
  }

  async resume(): Promise<void> {
    const websocketUrl = this.apiUrl.replace('http', 'ws');
    this.child = spawn(process.execPath, [join(root, 'app/scripts/load-application.cjs')], {
      stdio: ['ignore', 'pipe', 'pipe'],
      env: {
        ...process.env,
        HOME: this.home,
        XDG_CONFIG_HOME: join(this.home, 'config'),
        XDG_DATA_HOME: join(this.home, 'data'),
        PATH: join(this.home, 'programs') + delimiter + process.env.PATH,
        DBUS_SESSION_BUS_ADDRESS: 'disabled:',
        // No display: the same window, only not visible.
        DISPLAY: '',
        WAYLAND_DISPLAY: '',
        VOSTREL_SIDECAR_PATH: join(root, 'dist/release/local/agent-runtime.js'),
        [SETTING.userDataPath]: this.userDataFolder,
        [SETTING.apiUrl]: this.apiUrl,
        [SETTING.cloudKeyFile]: keyFiles.get(this.apiUrl),
        [SETTING.objectStorageOrigin]: this.apiUrl.replace('127.0.0.1', 'localhost'),
        [SETTING.websocketUrl]: websocketUrl,
        [SETTING.centrifugoWebsocketUrl]: `${websocketUrl}/connection/websocket`,
        VOSTREL_TEST_DEBUGGING_PORT: '0',
        ...this.env,
      },
    });
    for (const stream of [this.child.stdout, this.child.stderr]) {
      stream?.on('data', (text: Buffer) => {
        this.output += text;
      });
    }
  }

  /** The window's page, once there is one. */
  async page(): Promise<Page> {
    return vi.waitFor(async () => {
      this.driver ??= await this.connect();
      const page = this.driver.contexts()[0]?.pages()[0];
      if (!page) throw new Error(`The window is missing.\n${this.output}`);
      letKeysWait(page);
      return page;
    }, WAIT);
  }

  private async connect(): Promise<Browser> {
    expect(this.child?.exitCode, this.output).toBeNull();
    const port = await readDebuggingPort(this.userDataFolder);
    const driver = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
    for (const context of driver.contexts()) {
      context.setDefaultTimeout(WAIT.timeout);
      // Without a listener the driver answers the page's questions, which the shell has to.
      context.on('dialog', () => {});
    }
    return driver;
  }

  /** The next address that the application gives to the user's browser. */
  async openedAddress(): Promise<string> {
    const file = join(this.home, 'opened');
    return vi.waitFor(async () => {
      const address = (await readFile(file, 'utf8')).trim();
      // The file is there a moment before its text.
      expect(address).not.toBe('');
      await rm(file);
      return address;
    }, WAIT);
  }

  /** Ends it at once, as a lost machine would. */
  async kill(): Promise<void> {
    if (this.child) await end(this.child, 'SIGKILL');
    await this.forgetWindow();
  }

  /** Ends all its processes in the same moment: no one of them can still save for another. */
  async lose(): Promise<void> {
    await vi.waitFor(async () => {
      // Each may have just started another.
      const left = await this.processes();
      for (const id of left) killIfAlive(id);
      expect(left).toEqual([]);
    }, WAIT);
    await this.forgetWindow();
  }

  /** The application's own, its window's browser and its agent runtime. */
  async processes(): Promise<number[]> {
    const ids = (await readdir('/proc')).filter((name) => /^\d+$/.test(name));
    const isOurs = async (id: string) => {
      const read = (name: string) => readFile(`/proc/${id}/${name}`, 'utf8').catch(() => '');
      const [environment, command] = await Promise.all([read('environ'), read('cmdline')]);
      const isAlive = command !== '';
      return isAlive && `${environment}${command}`.includes(this.userDataFolder);
    };
    const ours = await Promise.all(ids.map(isOurs));
    return ids.filter((_, index) => ours[index]).map(Number);
  }

  /** Those of its commands that are called so: another test may run the same. */
  async running(command: string): Promise<number[]> {
    const ours = await findProcesses(`HOME=${this.home}\0`, 'environ');
    const called = await findProcesses(command.replaceAll(' ', '\0'));
    return called.filter((id) => ours.includes(id));
  }

  private async forgetWindow(): Promise<void> {
    await this.driver?.close().catch(() => {});
    this.driver = null;
    await rm(debuggingPortFile(this.userDataFolder), { force: true });
  }

  async stop(): Promise<void> {
    if (this.child) await end(this.child, 'SIGTERM');
    await this.forgetWindow();
  }

  tellWhenTestFails = () =>
    onTestFailed(async () => {
      await this.noteWhatShows();
      console.log(this.output);
    });

  /** Whoever reads the output of a failed test learns at what it stood. */
  async noteWhatShows(): Promise<void> {
    const page = this.driver?.contexts()[0]?.pages()[0];
    const text = await page?.innerText('body', { timeout: 2000 }).catch(() => undefined);
    if (text) this.output += `\nThe window showed:\n${text}\n`;
  }

  async remove(): Promise<void> {
    await this.noteWhatShows();
    // Also one that it has started itself, or that was still ending when it was started again.
    await this.lose();
    await removeFolderWithRetries(this.home);
  }

  /** Everything that lies on the disk, by the file's name. */
  async files(): Promise<Map<string, Buffer>> {
    // A running application removes folders while they are read.
    const entries = await eventually(() =>
      readdir(this.home, { recursive: true, withFileTypes: true }),
    );
    const files = entries.filter((entry) => entry.isFile());
    return new Map(
      await Promise.all(
        files.map(async (entry) => {
          const path = join(entry.parentPath, entry.name);
          return [path, await readFile(path).catch(() => Buffer.alloc(0))] as const;
        }),
      ),
    );
  }
}
