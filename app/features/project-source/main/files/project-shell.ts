/*
 * Registers handlers for two IPC channels, one that opens Terminal in a project folder and one
 * that opens the folder in the file manager. Both check the path first and report a bad one as a
 * failure result. A shared wrapper logs thrown errors and turns them into failure results as well.
 * Terminal is started by an AppleScript run through `osascript`, which limits that channel to
 * macOS.
 */
import { existsSync } from 'node:fs';
import { extname } from 'node:path';
import { CleanUps } from '../../../../../base/common/clean-ups';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { quoteForShell } from '../../../../../base/common/quote-for-shell';
import { isFolder } from '../../../../../base/node/is-folder';
import { runProgram } from '../../../../../base/node/run-program';
import { fileChannels } from '../../../../shared/channels/files';
import { createIpcFailure } from '../../../../shared/ipc-failure';
import type { IpcResult } from '../../../../shared/ipc-result';
import type { DesktopShell, Unsubscribe } from '../../../../shell';

export interface ProjectShellOptions {
  shell: Pick<DesktopShell, 'channels' | 'opener'>;
  platform?: NodeJS.Platform;
  userShell?: string;
  run?: typeof runProgram;
}

/**
 * Escapes backslashes before quotes. In the reverse order, the backslash added in front of a quote
 * would itself be doubled, and the quote would end the string early. The text `a"b` becomes
 * `"a\"b"`.
 */
const quoteForAppleScript = (text: string) =>
  `"${text.replaceAll('\\', '\\\\').replaceAll('"', '\\"')}"`;

/** Handles the channels that open a project folder in a terminal or in the file manager. */
export function setupProjectShellIpc({
  shell: { channels, opener },
  platform = process.platform,
  userShell = process.env.SHELL,
  run = runProgram,
}: ProjectShellOptions): Unsubscribe {
  async function openTerminal(path: string): Promise<IpcResult> {
    if (!path) return createIpcFailure('Project path is required');
    if (!isFolder(path)) return createIpcFailure(`Directory does not exist: ${path}`);
    if (platform !== 'darwin') {
      return createIpcFailure(`Opening Terminal is only supported on macOS (current: ${platform})`);
    }
    // `exec` replaces the shell that Terminal started, so that leaving the login shell doesn't
    // return to another one. An empty `SHELL` also falls back to zsh.
    const login = `exec ${quoteForShell(userShell || '/bin/zsh')} -l`;
    const command = `cd ${quoteForShell(path)} && clear && ${login}`;
    // The path is already quoted for the shell. The whole command is then quoted for AppleScript,
    // which unpacks its string before the shell sees the text.
    const statement = `tell application "Terminal" to do script ${quoteForAppleScript(command)}`;
    const { code, stderr, reason } = await run('osascript', ['-e', statement]);
    if (code === 0) return { success: true };
    throw new Error(stderr.trim() || `Terminal could not be opened (${reason ?? code}).`);
  }

  async function openFinder(path: string): Promise<IpcResult> {
    if (!path) return createIpcFailure('Project path is required');
    if (!existsSync(path)) return createIpcFailure(`Path does not exist: ${path}`);
    // On macOS, a folder with a file extension may be an application. Opening it would start the application, so it is
    // only shown in Finder.
    const isPlainFolder = isFolder(path) && !(platform === 'darwin' && extname(path));
    // A path that leads to a file also gets this far and is only revealed. On macOS, so is a
    // folder such as `site.v2`, whereas other platforms open it.
    await (isPlainFolder ? opener.openPath(path) : opener.revealPath(path));
    return { success: true };
  }

  const createHandler =
    (open: (path: string) => Promise<IpcResult>, complaint: string) =>
    async (_sender: unknown, path: string): Promise<IpcResult> => {
      try {
        return await open(path);
      } catch (error) {
        console.error(complaint, error);
        return createIpcFailure(getErrorMessage(error) || 'Unknown error');
      }
    };

  const cleanUps = new CleanUps();
  cleanUps.add(
    channels.handle(
      fileChannels.openTerminalAtPath,
      createHandler(openTerminal, 'Failed to open terminal:'),
    ),
    channels.handle(
      fileChannels.openFinderAtPath,
      createHandler(openFinder, 'Failed to open project in file manager:'),
    ),
  );
  return cleanUps.run;
}
