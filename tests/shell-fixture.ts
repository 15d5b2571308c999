import { type ChildProcess, fork } from 'node:child_process';
import { once } from 'node:events';
import { mkdtemp, readdir, readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium } from 'playwright-core';
import { expect } from 'vitest';
import { removeFolderWithRetries } from '../base/node/remove-folder-fixture';
import { readDebuggingPort } from './debugging-port';
import { eventually } from './eventually';
import type { Command, Report } from './shell-program/main';
import { buildTestProgram } from './test-program';

const root = join(import.meta.dirname, '..');
const source = (path: string) => join(root, path);

export const buildShellProgram = () =>
  buildTestProgram({
    main: 'tests/shell-program/main.ts',
    pageScripts: {
      bridge: 'tests/shell-program/bridge.ts',
      'page/window': 'app/shell/page/window.ts',
    },
  });

export interface ShellProgramOptions {
  /** The folder in `tests` with the pages that the window displays. */
  interfaceFolder?: string;
  /** The user data folder of an earlier run, if it should be reused. */
  userDataFolder?: string;
  env?: Record<string, string>;
}

/** A test program that runs in a child process and opens a window. */
export class ShellProgram {
  readonly events: { name: string; detail?: unknown }[] = [];
  output = '';
  private nextId = 1;
  private readonly answers = new Map<number, (report: Report & { kind: 'answer' }) => void>();

  private constructor(
    readonly child: ChildProcess,
    readonly userDataFolder: string,
  ) {
    child.on('message', (report: Report) => {
      if (report.kind === 'event') this.events.push(report);
      else this.answers.get(report.id)?.(report);
    });
    child.on('disconnect', () => {
      for (const [id, answer] of this.answers) {
        answer({ kind: 'answer', id, error: `The program has ended.\n${this.output}` });
      }
    });
    for (const stream of [child.stdout, child.stderr]) {
      stream?.on('data', (text: Buffer) => {
        this.output += text;
      });
    }
  }

  static async start(
    folder: string,
    { interfaceFolder = 'shell-program', userDataFolder, env = {} }: ShellProgramOptions = {},
  ): Promise<ShellProgram> {
    const data = userDataFolder ?? (await mkdtemp(join(tmpdir(), 'shell-program-')));
    const pages = source(`tests/${interfaceFolder}/interface`);
    const child = fork(join(folder, 'main.js'), [pages, data], {
      // Clears the display variables, so that the browser runs without a visible window.
      env: { ...process.env, HOME: data, DISPLAY: '', WAYLAND_DISPLAY: '', ...env },
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
      serialization: 'advanced',
    });
    return new ShellProgram(child, data);
  }

  async runCommand<Result = unknown>(command: Command | { script: string }): Promise<Result> {
    if (!this.child.connected) throw new Error(`The program has ended.\n${this.output}`);
    const id = this.nextId++;
    const answer = new Promise<Report & { kind: 'answer' }>((resolve) =>
      this.answers.set(id, resolve),
    );
    this.child.send({ id, command });
    const { value, error } = await answer;
    if (error !== undefined) throw new Error(error);
    return value as Result;
  }

  evaluate<Result = unknown>(script: string): Promise<Result> {
    return this.runCommand({ name: 'evaluate', script });
  }

  /** Returns the next event with this name that no earlier call has returned. */
  async next(name: string): Promise<unknown> {
    return eventually(() => {
      const index = this.events.findIndex((event) => event.name === name);
      expect(index, `${name} in ${JSON.stringify(this.events)}\n${this.output}`).not.toBe(-1);
      return this.events.splice(index, 1)[0]?.detail;
    });
  }

  /** Connects to the window through its debugging port, like an external tool. */
  async connectPlaywright(): Promise<Browser> {
    const port = await eventually(() => readDebuggingPort(this.userDataFolder));
    return chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  }

  async browsers(): Promise<number[]> {
    return [...(await this.browserCommands()).keys()];
  }

  /**
   * Kills the main process of the window's browser. Killing one of its helpers would have no effect, because the
   * browser would restart it.
   */
  async killBrowser(): Promise<void> {
    const commands = [...(await this.browserCommands())];
    const [id] = commands.find(([, command]) => !/--type=|crashpad/.test(command)) ?? [];
    if (id === undefined) throw new Error('The program has no browser.');
    process.kill(id, 'SIGKILL');
  }

  private async browserCommands(): Promise<Map<number, string>> {
    const ids = (await readdir('/proc')).map(Number).filter(Number.isInteger);
    const commands = await Promise.all(
      ids.map(
        async (id) => [id, await readFile(`/proc/${id}/cmdline`, 'utf8').catch(() => '')] as const,
      ),
    );
    return new Map(
      commands.filter(
        ([id, command]) => id !== this.child.pid && command.includes(this.userDataFolder),
      ),
    );
  }

  /** Ends the program like its user would, and keeps its folder. */
  async end(): Promise<void> {
    if (this.child.exitCode !== null || this.child.signalCode !== null) return;
    const ended = once(this.child, 'exit');
    if (this.child.connected) this.child.disconnect();
    await ended;
  }

  async stop(): Promise<void> {
    await this.end();
    await removeFolderWithRetries(this.userDataFolder);
  }
}
