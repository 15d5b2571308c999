import { AsyncLocalStorage } from 'node:async_hooks';
import { statfsSync } from 'node:fs';
import { devNull } from 'node:os';
import { dirname } from 'node:path';

export interface GitSetting {
  key: string;
  value: string;
}

/** Returns the environment with additional git settings, so that they don't have to be written to a file. */
export function withGitSettings(
  env: NodeJS.ProcessEnv,
  settings: readonly GitSetting[],
): NodeJS.ProcessEnv {
  const previousCount = Number(env.GIT_CONFIG_COUNT) || 0;
  const added = settings.flatMap(({ key, value }, index) => [
    [`GIT_CONFIG_KEY_${previousCount + index}`, key],
    [`GIT_CONFIG_VALUE_${previousCount + index}`, value],
  ]);
  return {
    ...env,
    ...Object.fromEntries(added),
    GIT_CONFIG_COUNT: String(previousCount + settings.length),
  };
}

/** Returns the git settings that are set by environment variables. */
export const readGitSettingsFromEnvironment = (env: NodeJS.ProcessEnv): GitSetting[] =>
  Array.from({ length: Number(env.GIT_CONFIG_COUNT) || 0 }, (_, index) => ({
    key: env[`GIT_CONFIG_KEY_${index}`] ?? '',
    value: env[`GIT_CONFIG_VALUE_${index}`] ?? '',
  }));

const REPOSITORY_VARIABLES =
  /^GIT_(?:DIR|WORK_TREE|COMMON_DIR|INDEX_FILE|OBJECT_DIRECTORY|ALTERNATE_OBJECT_DIRECTORIES|CEILING_DIRECTORIES|DISCOVERY_ACROSS_FILESYSTEM)$/;

/**
 * Returns the environment without the variables that make git use another repository than the one in its working
 * directory.
 */
export const isolatedFromInheritedRepository = (
  env: NodeJS.ProcessEnv = process.env,
): NodeJS.ProcessEnv =>
  Object.fromEntries(Object.entries(env).filter(([name]) => !REPOSITORY_VARIABLES.test(name)));

/**
 * Settings for reading a folder from an untrusted source. They prevent git from running a file system monitor or
 * signature program that the folder's own settings name, and from using a bare repository that is hidden among the
 * folder's files.
 */
const SAFETY_SETTINGS: readonly GitSetting[] = [
  { key: 'safe.bareRepository', value: 'explicit' },
  { key: 'core.fsmonitor', value: 'false' },
  { key: 'log.showSignature', value: 'false' },
];

/**
 * Settings that make git's output predictable for this application. They override the user's own choices, such as
 * colors, diff formats, encodings, or hiding untracked files.
 */
const OUTPUT_SETTINGS: readonly GitSetting[] = [
  { key: 'status.showUntrackedFiles', value: 'normal' },
  { key: 'color.ui', value: 'false' },
  { key: 'diff.submodule', value: 'short' },
  { key: 'diff.relative', value: 'false' },
  { key: 'diff.suppressBlankEmpty', value: 'false' },
  { key: 'i18n.commitEncoding', value: 'UTF-8' },
  { key: 'i18n.logOutputEncoding', value: 'UTF-8' },
];

/**
 * Makes git refuse a merge that would change files with uncommitted changes, instead of stashing these changes.
 * Restoring them after the merge could cause conflicts.
 */
const NO_AUTO_STASH: GitSetting = { key: 'merge.autoStash', value: 'false' };

/** The magic number of the ext4 file system, as returned by `statfs`. */
const EXT4 = 0xef53;

/**
 * Returns whether a disk keeps the order of writes: once a file is on the disk, so is everything that was written
 * before.
 */
function preservesWriteOrder(folder: string): boolean {
  if (process.platform !== 'linux') return true;
  try {
    return statfsSync(folder).type === EXT4;
  } catch {
    return false;
  }
}

/**
 * Returns settings that make git wait until commits are on the disk before it moves a branch to them. Otherwise, after
 * a power cut, the branch could point to a commit whose files are empty.
 */
export const getGitFsyncSettingsForFolder = (folder: string): GitSetting[] => [
  { key: 'core.fsync', value: 'committed' },
  { key: 'core.fsyncMethod', value: preservesWriteOrder(folder) ? 'batch' : 'fsync' },
];

/**
 * Returns an environment in which git can't download anything. In a partial clone, git would otherwise download missing
 * objects even when it only lists files.
 */
export const createOfflineGitEnvironment = (
  env: NodeJS.ProcessEnv = process.env,
): NodeJS.ProcessEnv => ({
  ...env,
  GIT_ALLOW_PROTOCOL: '',
});

/** Turns off all hooks, because a branch can contain hooks that run other people's code. */
const NO_HOOKS: GitSetting = { key: 'core.hooksPath', value: devNull };

const hooksOff = new AsyncLocalStorage<true>();

/** Runs an operation during which the application's git commands run no hooks. */
export const runWithoutGitHooks = <Result>(operation: () => Result): Result =>
  hooksOff.run(true, operation);

export const areGitHooksDisabled = (): boolean => hooksOff.getStore() === true;

/** Returns the settings for git commands that agents run, in addition to the user's own settings. */
export const getGitSettingsForAgents = (): GitSetting[] => [
  // Runs git's maintenance in the foreground. In the background, it would be ended together with the agent's command,
  // and never be completed.
  { key: 'gc.autoDetach', value: 'false' },
  { key: 'maintenance.autoDetach', value: 'false' },
  // Accepts the steps of an interactive rebase without opening an editor.
  { key: 'sequence.editor', value: 'true' },
  ...(areGitHooksDisabled() ? [NO_HOOKS] : []),
];

/**
 * Returns all git settings for the Vostrel Git server. Git reads no global settings there, so the list must be
 * complete.
 */
export const getVostrelGitServerSettings = (hooksFolder: string): GitSetting[] => [
  { key: 'core.hooksPath', value: hooksFolder },
  ...getGitFsyncSettingsForFolder(dirname(hooksFolder)),
  // Accepts pushes from shallow clones, because projects that were created from a template may have no complete
  // history.
  { key: 'receive.shallowUpdate', value: 'true' },
  // Prevents users from changing these refs, which preserve the commits of pull requests.
  { key: 'receive.hideRefs', value: 'refs/pull' },
];

/**
 * Returns the environment for git commands that the application itself runs. Git commands of agents don't use it. Git
 * prints its messages in English, because the application parses them. The user's character encoding stays, because
 * hooks need it.
 */
export const createGitEnvironment = (env: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv =>
  withGitSettings({ ...env, LANGUAGE: 'en' }, [
    ...SAFETY_SETTINGS,
    ...OUTPUT_SETTINGS,
    NO_AUTO_STASH,
    ...(areGitHooksDisabled() ? [NO_HOOKS] : []),
  ]);
