import { sep } from 'node:path';
import {
  type CommandResult,
  isolatedFromInheritedRepository,
  runGitCommand,
  runWithoutGitHooks,
  withGitSettings,
} from '../../../../../../base/node/git';

export interface CheckpointGitOptions {
  /** The complete environment for git. It must not contain variables that refer to another repository. */
  env?: NodeJS.ProcessEnv;
  stdin?: string | Uint8Array;
  timeoutMs?: number;
  /** Whether to also leave out the files that the user's global git settings ignore. */
  appliesUserIgnoreRules?: boolean;
}

/**
 * Runs git and returns its result, even if it failed. File names are decoded as Latin-1, so that they keep their bytes.
 */
export type CheckpointGit = (
  args: readonly string[],
  folder: string,
  options?: CheckpointGitOptions,
) => Promise<CommandResult>;

const TIMEOUT_MS = 60_000;
const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;

/**
 * Runs git without user settings that could change a checkpoint: global ignore rules, line-ending checks and global
 * hooks.
 */
export const runGitForCheckpoint: CheckpointGit = (
  args,
  folder,
  {
    env = isolatedFromInheritedRepository(),
    stdin,
    timeoutMs = TIMEOUT_MS,
    appliesUserIgnoreRules,
  } = {},
) =>
  runWithoutGitHooks(() =>
    runGitCommand(args, folder, {
      timeoutMs,
      maxBuffer: MAX_OUTPUT_BYTES,
      encoding: 'latin1',
      stdin,
      env: withGitSettings(env, [
        ...(appliesUserIgnoreRules ? [] : [{ key: 'core.excludesFile', value: '' }]),
        { key: 'core.safecrlf', value: 'false' },
      ]),
    }),
  );

/** Encodes paths from the output of a git command as the input for another one. */
export const encodeGitPaths = (paths: readonly string[]): Uint8Array =>
  Buffer.from(paths.map((path) => `${path}\0`).join(''), 'latin1');

/** Returns the full path of a file whose name comes from git's output. */
export const joinGitPath = (folder: string, name: string): Buffer =>
  Buffer.concat([Buffer.from(folder + sep), Buffer.from(name, 'latin1')]);

/** Decodes a path from git's output to readable text. */
export const decodeGitPath = (path: string): string =>
  /[^\0-\x7f]/.test(path) ? Buffer.from(path, 'latin1').toString() : path;

export function describeGitFailure(
  { stderr, spawnError }: CommandResult,
  fallback: string,
): string {
  const message = stderr.trim() || fallback;
  return spawnError ? `${message} (git did not exit normally: ${spawnError})` : message;
}

/** Returns the output of a git command. Throws an error with git's own message if it fails. */
export async function getGitOutput(
  command: Promise<CommandResult>,
  fallbackMessage = 'git command failed.',
): Promise<string> {
  const result = await command;
  if (result.code !== 0) throw new Error(describeGitFailure(result, fallbackMessage));
  return result.stdout;
}
