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
import { makeKeyPressesWait } from './patient-keys';

const root = join(import.meta.dirname, '..');
/** Maps the address of each cloud service to the path of its key file. */
const keyFiles = new Map<string, string>();

async function end(child: ChildProcess, signal: NodeJS.Signals): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  const ended = once(child, 'exit');
  child.kill(signal);
  await ended;
}

/** A local cloud service with its own data folder. Its address stays the same after a restart. */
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

  /** Kills the NATS server, through which the cloud service sends requests to the desktop application. */
  async killMessageServer(): Promise<void> {
    const ids = await findProcesses(`nats-server\0--config\0${this.folder}`);
    for (const id of ids) killIfAlive(id);
  }

  async stop(): Promise<void> {
    await this.interrupt();
    await removeFolderWithRetries(this.folder);
  }

  async addFault(fault: Fault): Promise<void> {
    const answer = await fetch(`${this.address}/test/faults`, {
      method: 'POST',
      body: JSON.stringify(fault),
    });
    expect(answer.status).toBe(200);
  }

  async clearFaults(): Promise<void> {
    await fetch(`${this.address}/test/faults`, { method: 'DELETE' });
  }

  /** Signs in as a user does in the browser: opens the page and selects a profile. Returns the page that follows. */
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
 * Creates a home folder, so that tests neither read nor change the user's data. Addresses that the application opens
 * are written to a file there.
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

/** The built application, controlled through its window. It keeps its folders when it is restarted. */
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
    if (TestRunner.getCurrentTest()) application.logOutputOnFailure();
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
        // Without a display, the application runs with an invisible window.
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

  /** Waits for the window's page and returns it. */
  async page(): Promise<Page> {
    return vi.waitFor(async () => {
      this.driver ??= await this.connect();
      const page = this.driver.contexts()[0]?.pages()[0];
      if (!page) throw new Error(`The window is missing.\n${this.output}`);
      makeKeyPressesWait(page);
      return page;
    }, WAIT);
  }

  private async connect(): Promise<Browser> {
    expect(this.child?.exitCode, this.output).toBeNull();
    const port = await readDebuggingPort(this.userDataFolder);
    const driver = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
    for (const context of driver.contexts()) {
      context.setDefaultTimeout(WAIT.timeout);
      // Without this empty listener, Playwright would answer the page's dialogs, but the shell has to display them.
      context.on('dialog', () => {});
    }
    return driver;
  }

  /** Returns the next address that the application opens in the user's browser. */
  async openedAddress(): Promise<string> {
    const file = join(this.home, 'opened');
    return vi.waitFor(async () => {
      const address = (await readFile(file, 'utf8')).trim();
      // Waits until the file contains the address: for a moment after its creation, it is empty.
      expect(address).not.toBe('');
      await rm(file);
      return address;
    }, WAIT);
  }

  /** Kills the main process. */
  async kill(): Promise<void> {
    if (this.child) await end(this.child, 'SIGKILL');
    await this.forgetWindow();
  }

  /**
   * Simulates a power failure: kills all processes at the same time, so that none of them can save anything for another
   * one.
   */
  async simulatePowerFailure(): Promise<void> {
    await vi.waitFor(async () => {
      const left = await this.processes();
      for (const id of left) killIfAlive(id);
      expect(left).toEqual([]);
    }, WAIT);
    await this.forgetWindow();
  }

  /** Returns the processes of the application, its browser and its agent runtime. */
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

  /**
   * Returns the processes with this command line that the application has started. Other tests may run the same
   * command.
   */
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

  logOutputOnFailure = () =>
    onTestFailed(async () => {
      await this.recordVisibleText();
      console.log(this.output);
    });

  /** Adds the text of the window to the output, so that a failed test shows where it stopped. */
  async recordVisibleText(): Promise<void> {
    const page = this.driver?.contexts()[0]?.pages()[0];
    const text = await page?.innerText('body', { timeout: 2000 }).catch(() => undefined);
    if (text) this.output += `\nThe window showed:\n${text}\n`;
  }

  async remove(): Promise<void> {
    await this.recordVisibleText();
    // Kills all processes of the application, including those that are still shutting down after a restart.
    await this.simulatePowerFailure();
    await removeFolderWithRetries(this.home);
  }

  /** Returns the content of all files in the home folder by their paths. */
  async files(): Promise<Map<string, Buffer>> {
    // Retries, because `readdir` fails if the running application deletes a folder at the same time.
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
