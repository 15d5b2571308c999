import { sep } from 'node:path';
import {
  type CommandResult,
  isolatedFromInheritedRepository,
  runGitCommand,
  withGitSettings,
  withoutGitHooks,
} from '../../../../../../base/node/git';

export interface CheckpointGitOptions {
  /** The whole environment, without what leads git to another repository. */
  env?: NodeJS.ProcessEnv;
  stdin?: string | Uint8Array;
  timeoutMs?: number;
  /** What the user ignores everywhere is overlooked here, too. */
  ignoresAsUser?: boolean;
}

/** Runs git to its end; the answer's code says how it went. Names of files are bytes, not text. */
export type CheckpointGit = (
  args: readonly string[],
  folder: string,
  options?: CheckpointGitOptions,
) => Promise<CommandResult>;

const TIMEOUT_MS = 60_000;
const MAX_OUTPUT_BYTES = 64 * 1024 * 1024;

/**
 * Git with the settings of the repository alone: what the user ignores everywhere decides nothing
 * here, no file is refused for its line ends, and hooks that he has for all repositories don't run.
 */
export const runCheckpointGit: CheckpointGit = (
  args,
  folder,
  { env = isolatedFromInheritedRepository(), stdin, timeoutMs = TIMEOUT_MS, ignoresAsUser } = {},
) =>
  withoutGitHooks(() =>
    runGitCommand(args, folder, {
      timeoutMs,
      maxBuffer: MAX_OUTPUT_BYTES,
      encoding: 'latin1',
      stdin,
      env: withGitSettings(env, [
        ...(ignoresAsUser ? [] : [{ key: 'core.excludesFile', value: '' }]),
        { key: 'core.safecrlf', value: 'false' },
      ]),
    }),
  );

/** The input of a command that reads paths, as they came from another one. */
export const pathInput = (paths: readonly string[]): Uint8Array =>
  Buffer.from(paths.map((path) => `${path}\0`).join(''), 'latin1');

/** Where a file of such a name lies. */
export const pathIn = (folder: string, name: string): Buffer =>
  Buffer.concat([Buffer.from(folder + sep), Buffer.from(name, 'latin1')]);

/** A path as the user knows it. */
export const readablePath = (path: string): string =>
  /[^\0-\x7f]/.test(path) ? Buffer.from(path, 'latin1').toString() : path;

export function describeGitFailure(
  { stderr, spawnError }: CommandResult,
  otherwise: string,
): string {
  const words = stderr.trim() || otherwise;
  return spawnError ? `${words} (git did not exit normally: ${spawnError})` : words;
}

/** What git printed, or an error in its words. */
export async function answerOf(
  command: Promise<CommandResult>,
  otherwise = 'git command failed.',
): Promise<string> {
  const result = await command;
  if (result.code !== 0) throw new Error(describeGitFailure(result, otherwise));
  return result.stdout;
}
