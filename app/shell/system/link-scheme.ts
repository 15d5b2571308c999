import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isDevelopmentRun, SETTING } from '../../../base/common/setting-names';
import { runProgram } from '../../../base/node/run-program';
import type { ShellApplication } from '../application';
import { waitUntilFirstWindowLoaded } from './startup-progress';

type Launch = NonNullable<Parameters<ShellApplication['registerLinkScheme']>[1]>;

const desktopEntryName = (scheme: string) => `${scheme}-links.desktop`;
const mimeType = (scheme: string) => `x-scheme-handler/${scheme}`;

/**
 * Quotes an argument of the command in a desktop entry: first for the command line, then for the file format.
 * Leaves simple arguments unquoted, because some programs that read desktop entries don't support quotes.
 */
export function quoteForDesktopEntry(argument: string): string {
  if (/^[\w@+=:,./-]+$/.test(argument)) return argument;
  const quoted = `"${argument.replace(/["`$\\]/g, '\\$&')}"`;
  return quoted.replaceAll('\\', '\\\\').replaceAll('\n', '\\n').replaceAll('%', '%%');
}

/**
 * Returns the first part of the command line that the system runs to open a link. It sets the user-data folder, so that
 * the link reaches the running application.
 */
function userDataFolderPrefix(): string[] {
  const folder = process.env[SETTING.userDataPath];
  return folder ? ['env', `${SETTING.userDataPath}=${folder}`] : [];
}

/**
 * Returns the command that starts the application. Prefers the start script, because it also starts the cloud service.
 */
function startCommand({ executable, arguments: parameters }: Launch): string[] {
  const script = process.env[SETTING.startScript];
  if (!script) return [executable, ...parameters];
  return [process.execPath, script, ...(isDevelopmentRun(process.env) ? ['--dev'] : [])];
}

function desktopEntry(scheme: string, command: string[]): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Vostrel',
    `Exec=${command.map(quoteForDesktopEntry).join(' ')} %u`,
    'NoDisplay=true',
    `MimeType=${mimeType(scheme)};`,
    '',
  ].join('\n');
}

const canRegister = process.platform === 'linux';

/** Registers this application as the handler for links with the given scheme. Returns whether that succeeded. */
export const registerLinkScheme: ShellApplication['registerLinkScheme'] = async (
  scheme,
  launch = { executable: process.execPath, arguments: process.argv.slice(1, 2) },
) => {
  if (!canRegister) return false;
  await waitUntilFirstWindowLoaded();
  const text = desktopEntry(scheme, [...userDataFolderPrefix(), ...startCommand(launch)]);
  const folder = join(
    process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'),
    'applications',
  );
  const file = join(folder, desktopEntryName(scheme));
  if ((await readFile(file, 'utf8').catch(() => null)) !== text) {
    await mkdir(folder, { recursive: true });
    await writeFile(file, text);
  }
  if (await isLinkSchemeHandler(scheme)) return true;
  await runProgram('xdg-mime', ['default', desktopEntryName(scheme), mimeType(scheme)]);
  return isLinkSchemeHandler(scheme);
};

export async function isLinkSchemeHandler(scheme: string): Promise<boolean> {
  if (!canRegister) return false;
  const result = await runProgram('xdg-mime', ['query', 'default', mimeType(scheme)]);
  return result.stdout.toString().trim() === desktopEntryName(scheme);
}
