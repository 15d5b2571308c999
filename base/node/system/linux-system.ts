/*
 * Finds listening sockets and describes processes on Linux by reading `/proc`. `previewListeners`
 * takes the sockets from the connection tables, then looks for their inodes among the open files
 * of the processes. The holders found are kept for later calls and checked again before they are
 * reused. Processes can end between two reads, so failed reads of a process give an empty value
 * instead of an error.
 */
import { readdirSync, readlinkSync } from 'node:fs';
import { readFile, realpath } from 'node:fs/promises';
import { type PausableWork, runWithoutBlockingEventLoop } from '../../common/pausable-work';
import { readLinuxStat } from '../processes';
import { procAddress } from './connection-table';
import type { PreviewListener, PreviewProcessManager } from './operating-system';
import { createUnixProcessManager } from './unix-processes';

const LISTENING = '0A';

interface Socket {
  inode: string;
  address: string;
  port: number;
}

/**
 * Returns the listening sockets in a connection table of Linux. If a port is given, returns only those on this port.
 */
export function parseSocketTable(table: string, port?: number): Socket[] {
  return table
    .split('\n')
    .slice(1)
    .flatMap((row) => {
      const columns = row.trim().split(/\s+/);
      const [localEnd = '', state, inode] = [columns[1], columns[3], columns[9]];
      const [address = '', hexPort = ''] = localEnd.split(':');
      const localPort = Number.parseInt(hexPort, 16);
      const isRequestedPort = port === undefined || localPort === port;
      // Also drops the empty row after the last line break, which has no state.
      if (state !== LISTENING || !inode || !isRequestedPort) return [];
      return { inode, address: procAddress(address), port: localPort };
    });
}

/** A process that has a socket open, with the path of the descriptor, such as `/proc/12/fd/3`. */
interface Holder {
  pid: number;
  file: string;
}

const inodeOf = (file: string): string | undefined => {
  try {
    // The link of a socket reads like `socket:[4711]`, which gives "4711". Other open files don't
    // match and give undefined.
    return /^socket:\[(\d+)\]$/.exec(readlinkSync(file))?.[1];
  } catch {
    return undefined;
  }
};

const namesIn = (folder: string): string[] => {
  try {
    return readdirSync(folder);
  } catch {
    // Ignores the error, because the process has ended or belongs to another user.
    return [];
  }
};

function* findHolders(inodes: ReadonlySet<string>): PausableWork<Map<string, Holder[]>> {
  // Each requested inode gets an entry, which stays empty if no holder is found. Inodes that
  // weren't requested are ignored below.
  const holders = new Map([...inodes].map((inode) => [inode, [] as Holder[]]));
  for (const pid of namesIn('/proc').filter((name) => /^\d+$/.test(name))) {
    // Pauses are possible only here, between two processes, because the file calls are
    // synchronous.
    yield;
    const openSockets = new Set<string>();
    for (const name of namesIn(`/proc/${pid}/fd`)) {
      const file = `/proc/${pid}/fd/${name}`;
      const inode = inodeOf(file);
      // A process can have several descriptors for one socket. Only the first is recorded, so that
      // the process is listed once per socket.
      if (inode === undefined || openSockets.has(inode)) continue;
      openSockets.add(inode);
      holders.get(inode)?.push({ pid: Number(pid), file });
    }
  }
  return holders;
}

const readStatIfRunning = (pid: number) => {
  try {
    return readLinuxStat(pid);
  } catch {
    return null;
  }
};

const readTable = (name: string): Promise<string> => readFile(`/proc/net/${name}`, 'utf8');

export function createLinuxProcessManager(): PreviewProcessManager {
  // The processes that had each socket open during the last search. They are remembered, because `previewListeners` is
  // called frequently while a server starts, and searching the open files of all processes takes long.
  let knownHolders = new Map<string, Holder[]>();
  const isKnown = ({ inode }: Socket) => {
    const holders = knownHolders.get(inode) ?? [];
    // Reading the links again detects descriptors that were closed or now lead to something else.
    // A socket without holders never counts as known, so it causes a new search each time.
    return holders.length > 0 && holders.every(({ file }) => inodeOf(file) === inode);
  };

  return {
    ...createUnixProcessManager(async (pid) => readStatIfRunning(pid)?.parent ?? 0),

    async previewListeners(port) {
      const tables = await Promise.all([
        readTable('tcp'),
        readTable('tcp6').catch((error: NodeJS.ErrnoException) => {
          // A system without IPv6 may lack this table, which then counts as empty. Other errors
          // reject the call.
          if (error.code === 'ENOENT') return '';
          throw error;
        }),
      ]);
      const sockets = tables.flatMap((table) => parseSocketTable(table, port));
      // One unknown socket is enough to search again for all sockets of this call. The result
      // replaces the old map, so inodes of closed sockets don't accumulate. Without any sockets,
      // nothing is searched.
      if (!sockets.every(isKnown)) {
        knownHolders = await runWithoutBlockingEventLoop(
          findHolders(new Set(sockets.map(({ inode }) => inode))),
        );
      }
      return sockets.flatMap(({ inode, address, port }): PreviewListener[] => {
        const holders = knownHolders.get(inode) ?? [];
        // The port is still reported as taken if its holder can't be found, for example because it
        // belongs to another user.
        if (holders.length === 0) return [{ pid: 0, group: 0, address, port }];
        // Processes can share a socket, for example after a fork, so one socket can give several
        // listeners.
        return holders.map(({ pid }) => ({
          pid,
          group: readStatIfRunning(pid)?.group ?? 0,
          address,
          port,
        }));
      });
    },

    async previewProcess(pid) {
      const stat = readStatIfRunning(pid);
      if (!stat) return null;
      try {
        const [cwd, command] = await Promise.all([
          realpath(`/proc/${pid}/cwd`),
          readFile(`/proc/${pid}/cmdline`, 'utf8'),
        ]);
        // The arguments in `cmdline` end with NUL characters: `node\0server.js\0` becomes `node
        // server.js`.
        return {
          pid,
          parent: stat.parent,
          started: stat.startTicks,
          cwd,
          command: command.replaceAll('\0', ' ').trim(),
        };
      } catch {
        return null;
      }
    },
  };
}
