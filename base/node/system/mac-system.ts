/*
 * Gets its facts about processes and TCP sockets by running `lsof` and `ps` and parsing their
 * text. Listeners take two steps: `lsof` supplies process IDs, addresses and ports, then `ps` adds
 * the process group of each ID. The calls use a neutral locale, since the parsing depends on the
 * form of the output, and a time limit.
 */
import { realpath } from 'node:fs/promises';
import { removeIpv6Brackets } from '../../common/ipv6-brackets';
import { getNeutralLocaleEnvironment } from '../processes';
import { runProgram } from '../run-program';
import type { ConnectionAddresses } from './connection-table';
import type { PreviewListener, PreviewProcessManager } from './operating-system';
import { createUnixProcessManager } from './unix-processes';

const TIMEOUT_MS = 2000;
const PS = '/bin/ps';
const LSOF = '/usr/sbin/lsof';

/**
 * Parses the output of `lsof -F`. The first letter of each line says what follows: "p" a process ID, "t" the type of
 * the addresses, and "n" an address with its port.
 */
function parseListeners(text: string): Omit<PreviewListener, 'group'>[] {
  const listeners: Omit<PreviewListener, 'group'>[] = [];
  let pid = 0;
  let family = '';
  for (const line of text.split('\n')) {
    const value = line.slice(1);
    if (line.startsWith('p')) pid = Number(value);
    else if (line.startsWith('t')) family = value;
    else if (line.startsWith('n')) {
      // The greedy first group splits at the last colon, so "[::1]:3000" gives "[::1]" and "3000".
      // Names without a numeric port don't match and are skipped.
      const [, host, port] = /^(.*):(\d+)$/.exec(value) ?? [];
      if (host === undefined) continue;
      const everywhere = family === 'IPv6' ? '::' : '0.0.0.0';
      const address = host === '*' ? everywhere : removeIpv6Brackets(host);
      listeners.push({ pid, address, port: Number(port) });
    }
  }
  return listeners;
}

/** Returns whether the program at the other end of a local connection belongs to the current user. */
export async function isConnectedProgramOwnedByCurrentUser(
  { remoteAddress = '', remotePort, localAddress = '', localPort }: ConnectionAddresses,
  run = runProgram,
): Promise<boolean> {
  const at = (address: string) => (address.includes(':') ? `[${address}]` : address);
  // `-a` requires both conditions to hold. Without it, `lsof` would list sockets that meet either
  // one.
  const lsofArguments = ['-a', '-u', String(process.getuid?.()), `-iTCP:${remotePort}`];
  const options = { env: getNeutralLocaleEnvironment(), timeoutMs: TIMEOUT_MS };
  const { stdout } = await run(LSOF, ['-nP', ...lsofArguments, '-Fn'], options);
  const expectedLine = `n${at(remoteAddress)}:${remotePort}->${at(localAddress)}:${localPort}`;
  return stdout.toString().split('\n').includes(expectedLine);
}

/**
 * Creates the functions that find and end processes on macOS. They also work on other systems that have `ps` and
 * `lsof`.
 */
export function createMacProcessManager(run: typeof runProgram): PreviewProcessManager {
  const read = async (program: string, args: string[], isEmptyFine = false): Promise<string> => {
    const { code, stdout, stderr, failure } = await run(program, args, {
      env: getNeutralLocaleEnvironment(),
      timeoutMs: TIMEOUT_MS,
    });
    const isEmpty = code === 1 && stdout.length === 0;
    if (code === 0 || (isEmptyFine && isEmpty)) return stdout.toString();
    throw new Error(`${program} failed: ${stderr.trim() || failure || code}`);
  };

  return {
    ...createUnixProcessManager(async (pid) => {
      // A failed call gives an empty string and so the parent 0, which ends the search through the
      // ancestors.
      const parent = await read(PS, ['-p', String(pid), '-o', 'ppid=']).catch(() => '');
      return Number(parent) || 0;
    }),

    async previewListeners(port) {
      const address = port === undefined ? '-iTCP' : `-iTCP:${port}`;
      const open = await read(LSOF, ['-nP', address, '-sTCP:LISTEN', '-Fptn'], true);
      const listeners = parseListeners(open);
      if (listeners.length === 0) return [];
      const pids = [...new Set(listeners.map(({ pid }) => pid))].join(',');
      const rows = await read(PS, ['-o', 'pid=,pgid=', '-p', pids], true);
      // A row such as "  42   40" becomes the pair [42, 40]. A process that has ended in the
      // meantime has no row, and its listeners get the group 0.
      const groups = new Map(
        rows.split('\n').map((row) => row.trim().split(/\s+/).map(Number) as [number, number]),
      );
      return listeners.map((listener) => ({ ...listener, group: groups.get(listener.pid) ?? 0 }));
    },

    async previewProcess(pid) {
      try {
        const [row, folder] = await Promise.all([
          read(PS, ['-p', String(pid), '-o', 'ppid=,lstart=,command=']),
          read(LSOF, ['-a', '-p', String(pid), '-d', 'cwd', '-Fn']),
        ]);
        // `lstart` consists of five words: weekday, month, day, time and year. The command starts
        // at the sixth, and runs of spaces in it shrink to one.
        const [parent, ...words] = row.trim().split(/\s+/);
        const cwd = /^n(.+)$/m.exec(folder)?.[1];
        if (!cwd || words.length < 6) return null;
        return {
          pid,
          parent: Number(parent),
          started: words.slice(0, 5).join(' '),
          cwd: await realpath(cwd),
          command: words.slice(5).join(' '),
        };
      } catch {
        return null;
      }
    },
  };
}
