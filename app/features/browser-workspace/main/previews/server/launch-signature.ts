import { existsSync } from 'node:fs';
import { open, realpath } from 'node:fs/promises';
import { basename, delimiter, dirname, join, resolve } from 'node:path';
import type { PreviewProcessIdentity } from '../../../../../../base/node/system/operating-system';
import type { PreviewConfig } from '../../../contract/previews';

export type LaunchEnvironment = Readonly<Record<string, string>>;

/** The real path of a program and its arguments. */
type LaunchSignature = readonly [program: string, ...args: string[]];

/**
 * Returns the real path of the program that would start if the command were run in the folder, or null if there is no
 * such program.
 */
async function executable(
  command: string,
  folder: string,
  env: LaunchEnvironment,
): Promise<string | null> {
  const candidates = /[/\\]/.test(command)
    ? [resolve(folder, command)]
    : (env.PATH ?? '').split(delimiter).map((directory) => join(directory, command));
  const programPath = candidates.find((path) => existsSync(path));
  return programPath ? realpath(programPath) : null;
}

const isLaunchWrapper = (command: string, { HOME }: LaunchEnvironment) =>
  HOME !== undefined &&
  dirname(command) === join(HOME, '.vostrel', 'dev-setup') &&
  /^preview-.+\.sh$/.test(basename(command));

/**
 * Returns the program and arguments that identify a running server with this configuration, or null if it can't be
 * identified.
 */
export async function launchSignature(
  { cwd, command, args, env: variables = {}, shell }: PreviewConfig,
  env: LaunchEnvironment,
): Promise<LaunchSignature | null> {
  if (shell?.enabled || Object.keys(variables).length > 0) return null;
  const [program, ...rest] = isLaunchWrapper(command, env) ? args : [command, ...args];
  // The operating system shows the arguments of a running process separated by spaces, so arguments with spaces are
  // ambiguous.
  if (!program || [program, ...rest].some((argument) => /\s/.test(argument))) return null;
  const path = await executable(program, cwd, env);
  return path ? [path, ...rest] : null;
}

const isNode = (program: string) => /^node(?:\.exe)?$/.test(basename(program));

/** Returns whether the file is a script that Node.js runs, according to its `#!` line. */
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

/** Returns whether the process was started with exactly this program and these arguments. */
export async function matchesCommand(
  { command, cwd }: PreviewProcessIdentity,
  [expectedProgram, ...expectedArguments]: LaunchSignature,
  env: LaunchEnvironment,
): Promise<boolean> {
  const [first = '', ...actualArguments] = command.split(' ');
  const program = await executable(first, cwd, env);
  if (!program) return false;
  const [script] = actualArguments;
  if (program !== expectedProgram) {
    // The process list shows a running Node.js script as "node SCRIPT", not as the script itself.
    if (!isNode(program) || !script || !(await isSameScript(script, expectedProgram, cwd)))
      return false;
    if (!(await isNodeScript(expectedProgram))) return false;
    actualArguments.shift();
  } else if (isNode(program) && expectedArguments[0] && !expectedArguments[0].startsWith('-')) {
    // The expected and the running command both use Node.js, so compare the real paths of their scripts.
    if (!script || !(await isSameScript(script, expectedArguments[0], cwd))) return false;
    actualArguments.shift();
    expectedArguments.shift();
  }
  return (
    actualArguments.length === expectedArguments.length &&
    actualArguments.every((argument, index) => argument === expectedArguments[index])
  );
}
