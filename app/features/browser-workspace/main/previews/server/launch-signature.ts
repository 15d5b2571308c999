import { existsSync } from 'node:fs';
import { open, realpath } from 'node:fs/promises';
import { basename, delimiter, dirname, join, resolve } from 'node:path';
import type { PreviewProcessIdentity } from '../../../../../../base/node/system/operating-system';
import type { PreviewConfig } from '../../../contract/previews';

export type LaunchEnvironment = Readonly<Record<string, string>>;

/** The program's real path, and its arguments. */
type LaunchSignature = readonly [program: string, ...args: string[]];

/** What a command's name stands for in the folder; null for nothing. */
async function executable(
  command: string,
  folder: string,
  env: LaunchEnvironment,
): Promise<string | null> {
  const candidates = /[/\\]/.test(command)
    ? [resolve(folder, command)]
    : (env.PATH ?? '').split(delimiter).map((place) => join(place, command));
  const found = candidates.find((path) => existsSync(path));
  return found ? realpath(found) : null;
}

/** A script that sets the tools up and then runs its own arguments. */
const isLaunchWrapper = (command: string, { HOME }: LaunchEnvironment) =>
  HOME !== undefined &&
  dirname(command) === join(HOME, '.vostrel', 'dev-setup') &&
  /^preview-.+\.sh$/.test(basename(command));

/** By what a server is known that somebody else has started; null where none may be taken over. */
export async function launchSignature(
  { cwd, command, args, env: variables = {}, shell }: PreviewConfig,
  env: LaunchEnvironment,
): Promise<LaunchSignature | null> {
  if (shell?.enabled || Object.keys(variables).length > 0) return null;
  const [program, ...rest] = isLaunchWrapper(command, env) ? args : [command, ...args];
  // Of a running process one only sees its words with blanks between them.
  if (!program || [program, ...rest].some((word) => /\s/.test(word))) return null;
  const path = await executable(program, cwd, env);
  return path ? [path, ...rest] : null;
}

const isNode = (program: string) => /^node(?:\.exe)?$/.test(basename(program));

async function isNodeScript(path: string): Promise<boolean> {
  try {
    const file = await open(path);
    try {
      const { buffer, bytesRead } = await file.read(Buffer.alloc(256), 0, 256, 0);
      const [firstLine = ''] = buffer.toString('latin1', 0, bytesRead).split('\n');
      return firstLine.startsWith('#!') && /\bnode\b/.test(firstLine);
    } finally {
      await file.close();
    }
  } catch {
    return false;
  }
}

const realPathOf = (path: string) => realpath(path).catch(() => path);

async function isSameScript(one: string, other: string, folder: string): Promise<boolean> {
  const [a, b] = await Promise.all([one, other].map((path) => realPathOf(resolve(folder, path))));
  return a === b;
}

/** Whether the process was started with just these words. */
export async function matchesCommand(
  { command, cwd }: PreviewProcessIdentity,
  [wanted, ...expected]: LaunchSignature,
  env: LaunchEnvironment,
): Promise<boolean> {
  const [first = '', ...actual] = command.split(' ');
  const program = await executable(first, cwd, env);
  if (!program) return false;
  const [script] = actual;
  if (program !== wanted) {
    // The system runs a script by giving it to its interpreter.
    if (!isNode(program) || !script || !(await isSameScript(script, wanted, cwd))) return false;
    if (!(await isNodeScript(wanted))) return false;
    actual.shift();
  } else if (isNode(program) && expected[0] && !expected[0].startsWith('-')) {
    if (!script || !(await isSameScript(script, expected[0], cwd))) return false;
    actual.shift();
    expected.shift();
  }
  return (
    actual.length === expected.length && actual.every((word, place) => word === expected[place])
  );
}
