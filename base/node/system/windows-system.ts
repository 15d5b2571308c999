/*
 * Finds listeners and checks their ownership with PowerShell scripts, and ends process trees with
 * `taskkill`. The scripts print either JSON or a single word, which the calling method interprets.
 * A failed command leads to an error, not to an empty result.
 */
import type { ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { succeeds } from '../../common/succeeds';
import type { runProgram } from '../run-program';
import { hasExited, type PreviewListener, type PreviewProcessManager } from './operating-system';

const SCRIPT_TIMEOUT_MS = 3000;
const EXIT_TIMEOUT_MS = 1000;

async function waitForProcessExit(child: ChildProcess, limitMs: number): Promise<boolean> {
  // The "exit" event isn't repeated, so waiting for it after the process has exited would only run
  // into the time limit.
  if (hasExited(child)) return true;
  return succeeds(once(child, 'exit', { signal: AbortSignal.timeout(limitMs) }));
}

/**
 * `@(...)` together with `-InputObject` keeps the result an array, even for one listener. Piping
 * it into `ConvertTo-Json` would unwrap a single element.
 */
const listenersScript = (port?: number) =>
  [
    '$found = @(Get-NetTCPConnection -State Listen -ErrorAction SilentlyContinue',
    port === undefined ? '' : `| Where-Object { $_.LocalPort -eq ${Number(port)} }`,
    '| ForEach-Object { [pscustomobject]@{ pid = $_.OwningProcess; group = 0;',
    'address = $_.LocalAddress; port = $_.LocalPort } });',
    'ConvertTo-Json -Compress -InputObject $found',
  ].join(' ');

/**
 * Repeats the pass over all processes until it adds none, because a child may be listed before its
 * parent. With leader 10, process 20 started by 10, and 30 started by 20, the tree becomes 10, 20,
 * 30 in any order.
 */
const ownershipScript = (leader: number, pids: number[]) =>
  [
    `$tree = @{ ${leader} = $true };`,
    '$all = @(Get-CimInstance Win32_Process);',
    'do { $grown = $false; foreach ($one in $all) {',
    'if ($tree[[int]$one.ParentProcessId] -and -not $tree[[int]$one.ProcessId]) {',
    '$tree[[int]$one.ProcessId] = $true; $grown = $true } } } while ($grown);',
    `if (@(${pids.join(', ')}) | Where-Object { -not $tree[[int]$_] }) { 'foreign' } else { 'owned' }`,
  ].join(' ');

/**
 * Creates the functions that find and end processes on Windows. They can't identify servers that are already running,
 * so previews never reuse those.
 */
export function createWindowsProcessManager(run: typeof runProgram): PreviewProcessManager {
  const script = async (text: string): Promise<string> => {
    const { code, stdout, stderr, failure } = await run(
      'powershell.exe',
      ['-NoProfile', '-NonInteractive', '-Command', text],
      { timeoutMs: SCRIPT_TIMEOUT_MS },
    );
    if (code !== 0) throw new Error(`PowerShell failed: ${stderr.trim() || failure || code}`);
    return stdout.toString().trim();
  };

  return {
    previewListeners: async (port) => JSON.parse(await script(listenersScript(port))),
    previewProcess: async () => null,

    async ownsListeners(leader: number, listeners: readonly PreviewListener[]) {
      const pids = [...new Set(listeners.map(({ pid }) => pid))];
      // The IDs become part of the script's text, so only positive integers may pass. An unknown
      // owner, with ID 0, counts as foreign.
      if (!pids.every((pid) => Number.isInteger(pid) && pid >= 1)) return false;
      const result = await script(ownershipScript(leader, pids));
      if (result === 'owned' || result === 'foreign') return result === 'owned';
      throw new Error('Preview listener ownership could not be verified.');
    },

    async terminatePreviewProcessTree(child) {
      const { pid } = child;
      // Once the child has exited, its ID may already belong to a different process.
      if (!pid || hasExited(child)) return;
      // `/T` includes the processes that the child has started, and `/F` ends them by force.
      const { code, failure, reason } = await run('taskkill', ['/T', '/F', '/PID', String(pid)], {
        timeoutMs: null,
      });
      if (failure) throw new Error(`taskkill could not be run (${reason ?? failure}).`);
      if (code !== 0) throw new Error(`taskkill exited with code ${code}.`);
      if (!(await waitForProcessExit(child, EXIT_TIMEOUT_MS))) {
        throw new Error(`Preview process ${pid} remained alive after taskkill.`);
      }
    },
  };
}
