import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { isDevelopmentRun, SETTING } from '../../../base/common/setting-names';
import { runProgram } from '../../../base/node/run-program';
import type { ShellApplication } from '../application';
import { afterStart } from './after-start';

type Launch = NonNullable<Parameters<ShellApplication['registerLinkScheme']>[1]>;

const launcherName = (scheme: string) => `${scheme}-links.desktop`;
const mimeType = (scheme: string) => `x-scheme-handler/${scheme}`;

/**
 * One word of a launcher's command line: quoted for its shell-like rules, then for the file's own.
 * Plain words stay plain, because the simplest of the programs that read launchers know no quotes.
 */
export function quoteForLauncher(word: string): string {
  if (/^[\w@+=:,./-]+$/.test(word)) return word;
  const quoted = `"${word.replace(/["`$\\]/g, '\\$&')}"`;
  return quoted.replaceAll('\\', '\\\\').replaceAll('\n', '\\n').replaceAll('%', '%%');
}

/** A link must reach the process that works on the same folder as this one. */
function ownSettings(): string[] {
  const folder = process.env[SETTING.userDataPath];
  return folder ? ['env', `${SETTING.userDataPath}=${folder}`] : [];
}

/** A link that starts the application must bring its cloud service too, as the start script does. */
function startCommand({ executable, arguments: parameters }: Launch): string[] {
  const script = process.env[SETTING.startScript];
  if (!script) return [executable, ...parameters];
  return [process.execPath, script, ...(isDevelopmentRun(process.env) ? ['--dev'] : [])];
}

function launcher(scheme: string, command: string[]): string {
  return [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Vostrel',
    `Exec=${command.map(quoteForLauncher).join(' ')} %u`,
    'NoDisplay=true',
    `MimeType=${mimeType(scheme)};`,
    '',
  ].join('\n');
}

/** Only Linux lets a program that is not installed register itself. */
const canRegister = process.platform === 'linux';

/** Makes this application the one that opens links of the scheme; false where the system has no way. */
export const registerLinkScheme: ShellApplication['registerLinkScheme'] = async (
  scheme,
  launch = { executable: process.execPath, arguments: process.argv.slice(1, 2) },
) => {
  if (!canRegister) return false;
  await afterStart();
  const text = launcher(scheme, [...ownSettings(), ...startCommand(launch)]);
  const folder = join(
    process.env.XDG_DATA_HOME || join(homedir(), '.local', 'share'),
    'applications',
  );
  const file = join(folder, launcherName(scheme));
  if ((await readFile(file, 'utf8').catch(() => null)) !== text) {
    await mkdir(folder, { recursive: true });
    await writeFile(file, text);
  }
  if (await isLinkSchemeHandler(scheme)) return true;
  await runProgram('xdg-mime', ['default', launcherName(scheme), mimeType(scheme)]);
  return isLinkSchemeHandler(scheme);
};

export async function isLinkSchemeHandler(scheme: string): Promise<boolean> {
  if (!canRegister) return false;
  const answer = await runProgram('xdg-mime', ['query', 'default', mimeType(scheme)]);
  return answer.stdout.toString().trim() === launcherName(scheme);
}
