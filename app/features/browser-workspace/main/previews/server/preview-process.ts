import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process';
import { once } from 'node:events';
import { setImmediate as turnOfTheLoop } from 'node:timers/promises';
import { succeeds } from '../../../../../../base/common/succeeds';
import { isFolder } from '../../../../../../base/node/is-folder';
import { getGuardedNodeOptions } from '../../../../../../base/node/visitor-guard';
import type { PreviewConfig } from '../../../contract/previews';
import { expandPort } from './port-variable';
import { LogStream } from './preview-logs';

/** What a server left running may hold its output open for ever. */
const SILENCE_AFTER_EXIT_MS = 250;

/** Nothing else of the application's environment reaches the project's server. */
export function previewEnvironment({ PATH, HOME }: NodeJS.ProcessEnv): Record<string, string> {
  return { ...(PATH && { PATH }), ...(HOME && { HOME }) };
}

/** Starts the recipe's command as the leader of a process group, so that all of it can be ended. */
function spawnPreviewProcess(
  { cwd, command, args, env, shell }: PreviewConfig,
  base: Readonly<Record<string, string>>,
): ChildProcessWithoutNullStreams {
  const shellCommand = (shell?.enabled && shell.command) || '';
  if (shellCommand && shell?.approval?.approvedBy !== 'main') {
    throw new Error('Preview shell command must be approved before it can run.');
  }
  // The system would name the program as what is missing.
  if (!isFolder(cwd)) throw new Error(`The folder of the preview is not there: ${cwd}`);
  const isWindows = process.platform === 'win32';
  const variables = { ...base, ...env };
  const { NODE_OPTIONS: own } = variables;
  // Also an empty one would hide what the server's files say.
  const nodeOptions = own === '' ? own : getGuardedNodeOptions(own);
  const options = {
    cwd,
    env: { ...variables, NODE_OPTIONS: nodeOptions || undefined },
    detached: !isWindows,
    windowsHide: true,
  };
  if (!shellCommand) return spawn(command, expandPort(args, variables.PORT), options);
  if (!isWindows) return spawn('/bin/sh', ['-lc', shellCommand], options);
  // This shell takes the line as it stands; the usual escapes of quotes mean nothing to it.
  const words = ['/d', '/s', '/c', `"${shellCommand}"`];
  return spawn('cmd.exe', words, { ...options, windowsVerbatimArguments: true });
}

/** How a server came to its end. */
export interface PreviewEnd {
  /** Null when it was killed. */
  code: number | null;
  /** It was never there. */
  startError?: Error;
}

interface LogReader {
  longestSecret(): number;
  onLines(lines: string[]): void;
}

/** A project's server, with what it prints. */
export class PreviewProcess {
  readonly child: ChildProcessWithoutNullStreams;
  /** All that it printed has been told. */
  readonly ended: Promise<PreviewEnd>;
  private readonly streams = [new LogStream(), new LogStream()] as const;
  private readonly waiting: string[] = [];

  /** Fails where the recipe can't be run at all. */
  constructor(
    recipe: PreviewConfig,
    base: Readonly<Record<string, string>>,
    private readonly reader: LogReader,
  ) {
    const child = spawnPreviewProcess(recipe, base);
    this.child = child;
    // It need not read what it is given, which is nothing.
    child.stdin.on('error', () => {});
    [child.stdout, child.stderr].forEach((output, place) => {
      output.on('data', (chunk: Buffer) =>
        this.tell(this.streams[place]?.push(chunk, reader.longestSecret()) ?? []),
      );
    });
    this.ended = new Promise((resolve) => {
      child.once('error', (startError) => resolve({ code: null, startError }));
      child.once('exit', async (code) => {
        const signal = AbortSignal.timeout(SILENCE_AFTER_EXIT_MS);
        await succeeds(once(child, 'close', { signal }));
        // A busy process may come here before it has read what the server printed: that comes first.
        await turnOfTheLoop();
        this.flush();
        resolve({ code });
      });
    });
  }

  /** Nothing more is told after this. */
  flush(): void {
    this.tell(this.streams.flatMap((stream) => stream.end(this.reader.longestSecret())));
    this.deliver();
  }

  /** Of a server that prints a lot, many pieces come at once: they are looked through together. */
  private tell(lines: string[]): void {
    if (lines.length > 0 && this.waiting.length === 0) setImmediate(this.deliver);
    for (const line of lines) this.waiting.push(line);
  }

  private deliver = (): void => {
    const lines = this.waiting.splice(0);
    if (lines.length > 0) this.reader.onLines(lines);
  };
}
