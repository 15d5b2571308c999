import type { ChildProcess } from 'node:child_process';
import { tmpdir } from 'node:os';
import { describe, expect, it } from 'vitest';
import type { RunResult, runProgram } from '../../../../../../base/node/run-program';
import { parseSocketTable } from '../../../../../../base/node/system/linux-system';
import {
  createMacProcessManager,
  isConnectedProgramOwnedByCurrentUser,
} from '../../../../../../base/node/system/mac-system';
import type { PreviewListener } from '../../../../../../base/node/system/operating-system';
import { createWindowsProcessManager } from '../../../../../../base/node/system/windows-system';
import { listenersAtAddress, normalizeIpAddress } from './preview-listener-ownership';

const recorded =
  (answers: [call: RegExp, stdout: string, code?: number][]): typeof runProgram =>
  async (program, args) => {
    const call = [program, ...args].join(' ');
    const [, stdout = '', code = 0] = answers.find(([form]) => form.test(call)) ?? [];
    return {
      code,
      stdout: Buffer.from(stdout),
      stderr: '',
      failure: null,
      reason: null,
    } as RunResult;
  };

const listener = (address: string, pid = 1): PreviewListener => ({
  pid,
  group: pid,
  address,
  port: 80,
});

it('parseSocketTable returns the listening sockets from Linux’s tables', () => {
  const rows = [
    '  sl  local_address rem_address   st tx_queue rx_queue tr tm->when retrnsmt   uid  timeout inode',
    '   0: 0100007F:1435 00000000:0000 0A 00000000:00000000 00:00000000 00000000  1000        0 111 1',
    '   1: 0100007F:1435 0100007F:9999 01 00000000:00000000 00:00000000 00000000  1000        0 112 1',
    '   2: 00000000000000000000000001000000:1435 0:0 0A 0:0 00:0 0 1000 0 113 1',
    '   3: 0000000000000000FFFF00000100007F:0050 0:0 0A 0:0 00:0 0 1000 0 114 1',
  ].join('\n');
  expect(parseSocketTable(rows, 5173).map(({ inode }) => inode)).toEqual(['111', '113']);
  expect(parseSocketTable(rows).map(({ address }) => normalizeIpAddress(address))).toEqual([
    '127.0.0.1',
    '::1',
    '127.0.0.1',
  ]);
});

it.each([
  ['127.0.0.1', ['127.0.0.1', '0.0.0.0', '::'], '127.0.0.1'],
  ['127.0.0.1', ['0.0.0.0', '::', '::1'], '0.0.0.0'],
  ['127.0.0.1', ['::', '::1'], '::'],
  ['::1', ['0.0.0.0'], undefined],
  ['::1', ['0.0.0.0', '::'], '::'],
])(
  'listenersAtAddress finds the server that accepts connections to %s among servers that listen on %j: %s',
  (address, addresses, chosen) => {
    const found = listenersAtAddress(
      addresses.map((each) => listener(each)),
      address,
    );
    expect(found[0]?.address).toBe(chosen);
  },
);

describe('macOS', () => {
  const system = createMacProcessManager(
    recorded([
      [
        /lsof -nP -iTCP:5173 -sTCP:LISTEN -Fptn/,
        'p812\nf23\ntIPv6\nn*:5173\nf24\ntIPv4\nn127.0.0.1:5173\np900\nf3\ntIPv6\nn[::1]:5173\n',
      ],
      [/lsof -nP -iTCP:1 /, '', 1],
      [/ps -o pid=,pgid= -p 812,900/, '  812   800\n  900   900\n'],
      [/ps -p 812 -o ppid=,lstart=,command=/, ' 801 Thu Dec 24 17:01:44 2026 node  server.js\n'],
      [/lsof -a -p 812 -d cwd -Fn/, `p812\nfcwd\nn${tmpdir()}\n`],
      [/ps -p 812 -o ppid=$/, '  801\n'],
      [/ps -p 801 -o ppid=$/, '    1\n'],
    ]),
  );

  it('finds the processes that listen on a port, and their process groups', async () => {
    const listeners = await system.previewListeners(5173);
    expect(listeners).toEqual([
      { pid: 812, group: 800, address: '::', port: 5173 },
      { pid: 812, group: 800, address: '127.0.0.1', port: 5173 },
      { pid: 900, group: 900, address: '::1', port: 5173 },
    ]);
    const own = listeners.slice(0, 2);
    expect(await system.previewListeners(1)).toEqual([]);
    expect(await Promise.all([800, 801, 812].map((pid) => system.ownsListeners(pid, own)))).toEqual(
      [true, true, true],
    );
    expect(await system.ownsListeners(801, listeners)).toBe(false);
    expect(await system.previewProcess(812)).toMatchObject({
      parent: 801,
      started: 'Thu Dec 24 17:01:44 2026',
      command: 'node server.js',
    });
    expect(await system.previewProcess(900)).toBeNull();
  });

  it("isConnectedProgramOwnedByCurrentUser returns true only if lsof lists the connection among the user's own connections", async () => {
    const run = recorded([
      [
        /lsof -nP -a -u \d+ -iTCP:50000 -Fn/,
        'p812\nf23\nn127.0.0.1:50000->127.0.0.1:21000\nf24\nn[::1]:50000->[::1]:443\n',
      ],
    ]);
    const isOwn = (address: string, localPort: number) => {
      const [remoteAddress, localAddress] = [address, address];
      return isConnectedProgramOwnedByCurrentUser(
        { remoteAddress, remotePort: 50000, localAddress, localPort },
        run,
      );
    };
    expect(await isOwn('127.0.0.1', 21000)).toBe(true);
    expect(await isOwn('::1', 443)).toBe(true);
    expect(await isOwn('::1', 21000)).toBe(false);
    expect(await isOwn('127.0.0.1', 2100)).toBe(false);
  });
});

describe('Windows', () => {
  const child = (change: Partial<ChildProcess>) =>
    ({ pid: 7, exitCode: null, signalCode: null, ...change }) as ChildProcess;

  it('uses PowerShell to find the processes that listen on a port', async () => {
    const listeners = [{ pid: 7, group: 0, address: '::1', port: 5173 }];
    const system = createWindowsProcessManager(
      recorded([
        [/Get-NetTCPConnection.*LocalPort -eq 5173/, `${JSON.stringify(listeners)}\r\n`],
        [/\$tree = @\{ 5 = .*@\(7\)/, 'owned\r\n'],
        [/\$tree = @\{ 6 = .*@\(7\)/, 'foreign\r\n'],
      ]),
    );
    expect(await system.previewListeners(5173)).toEqual(listeners);
    expect(await system.ownsListeners(5, listeners)).toBe(true);
    expect(await system.ownsListeners(6, listeners)).toBe(false);
    expect(await system.ownsListeners(5, [listener('::1', 0)])).toBe(false);
    await expect(system.ownsListeners(8, listeners)).rejects.toThrow('could not be verified.');
  });

  it("stopping a preview server throws an error if the server's process can't be terminated", async () => {
    const system = createWindowsProcessManager(recorded([[/taskkill \/T \/F \/PID 7/, '', 128]]));
    await expect(system.terminatePreviewProcessTree(child({}), 1)).rejects.toThrow(
      'taskkill exited with code 128.',
    );
    await system.terminatePreviewProcessTree(child({ exitCode: 0 }), 1);
  });
});
