import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import { setImmediate as turnOfTheLoop } from 'node:timers/promises';
import { succeeds } from '../../../../../../base/common/succeeds';
import { isFolder } from '../../../../../../base/node/is-folder';
import { createNodeOptionsToBlockOtherUsers } from '../../../../../../base/node/visitor-guard';
import type { PreviewConfig } from '../../../contract/previews';
import { insertPortIntoArguments } from './port-variable';
import { LogStream } from './preview-logs';

/**
 * How long to read the remaining output after a server's exit. The output may never end if the server has left another
 * process running.
 */
const SILENCE_AFTER_EXIT_MS = 250;

/**
 * Returns those environment variables of the application that a project's server may receive. All others are withheld.
 */
export function createPreviewEnvironment({
  PATH,
  HOME,
}: NodeJS.ProcessEnv): Record<string, string> {
  return { ...(PATH && { PATH }), ...(HOME && { HOME }) };
}

/**
 * Starts the configured command as the leader of a new process group, so that its child processes can be ended
 * together with it.
 */
function spawnPreviewProcess(
  { cwd, command, args, env, shell }: PreviewConfig,
  base: Readonly<Record<string, string>>,
): ChildProcessWithoutNullStreams {
  const shellCommand = (shell?.enabled && shell.command) || '';
  if (shellCommand && shell?.approval?.approvedBy !== 'main') {
    throw new Error('Preview shell command must be approved before it can run.');
  }
  // Checks the folder first, because the operating system reports a missing folder as a missing program.
  if (!isFolder(cwd)) throw new Error(`The preview's folder does not exist: ${cwd}`);
  const isWindows = process.platform === 'win32';
  const variables = { ...base, ...env };
  const { NODE_OPTIONS: inheritedOptions } = variables;
  // `nodeOptions` is empty if the project's environment file sets NODE_OPTIONS, so that we don't override it.
  const nodeOptions =
    inheritedOptions === '' ? '' : createNodeOptionsToBlockOtherUsers(inheritedOptions);
  const options = {
    cwd,
    env: { ...variables, NODE_OPTIONS: nodeOptions || undefined },
    detached: !isWindows,
    windowsHide: true,
  };
  if (!shellCommand) return spawn(command, insertPortIntoArguments(args, variables.PORT), options);
  if (!isWindows) return spawn('/bin/sh', ['-lc', shellCommand], options);
  // `cmd.exe` needs the command unchanged, because it doesn't understand the usual escapes of quotation marks.
  const commandArguments = ['/d', '/s', '/c', `"${shellCommand}"`];
  return spawn('cmd.exe', commandArguments, { ...options, windowsVerbatimArguments: true });
}

/** The way in which a server ended. */
export interface PreviewExit {
  /** The exit code. Null if the server was killed or couldn't be started. */
  code: number | null;
  /** The error if the server couldn't be started. */
  startError?: Error;
}

interface LogReader {
  longestSecret(): number;
  onLines(lines: string[]): void;
}

/** The process of a project's server. Passes the lines of its output to the `reader`. */
export class PreviewProcess {
  readonly child: ChildProcessWithoutNullStreams;
  /** Resolves when the process has ended and all its output has been passed to the reader. */
  readonly ended: Promise<PreviewExit>;
  private readonly streams = [new LogStream(), new LogStream()] as const;
  private readonly waiting: string[] = [];

  /** Throws an error if the configured command can't be started at all. */
  constructor(
    config: PreviewConfig,
    base: Readonly<Record<string, string>>,
    private readonly reader: LogReader,
  ) {
    const child = spawnPreviewProcess(config, base);
    this.child = child;
    // Without this listener, a server that closes its standard input would cause an uncaught error.
    child.stdin.on('error', () => {});
    [child.stdout, child.stderr].forEach((output, index) => {
      output.on('data', (chunk: Buffer) =>
        this.collectLines(this.streams[index]?.push(chunk, reader.longestSecret()) ?? []),
      );
    });
    this.ended = new Promise((resolve) => {
      child.once('error', (startError) => resolve({ code: null, startError }));
      child.once('exit', async (code) => {
        const signal = AbortSignal.timeout(SILENCE_AFTER_EXIT_MS);
        await succeeds(once(child, 'close', { signal }));
        // Waits for the last output. If this process was busy, it may notice the server's exit before it has read
        // everything.
        await turnOfTheLoop();
        this.flush();
        resolve({ code });
      });
    });
  }

  /** Passes the remaining output to the reader and ends the log. */
  flush(): void {
    this.collectLines(this.streams.flatMap((stream) => stream.end(this.reader.longestSecret())));
    this.passOnLines();
  }

  /**
   * Collects lines and passes them to the reader together, because a server may print its output in many small pieces.
   */
  private collectLines(lines: string[]): void {
    if (lines.length > 0 && this.waiting.length === 0) setImmediate(this.passOnLines);
    for (const line of lines) this.waiting.push(line);
  }

  private passOnLines = (): void => {
    const lines = this.waiting.splice(0);
    if (lines.length > 0) this.reader.onLines(lines);
  };
}
