import { AsyncLocalStorage } from 'node:async_hooks';
import { statfsSync } from 'node:fs';
import { devNull } from 'node:os';
import { dirname } from 'node:path';

export interface GitSetting {
  key: string;
  value: string;
}

/** The environment with more settings, which stand in no file. */
export function withGitSettings(
  env: NodeJS.ProcessEnv,
  settings: readonly GitSetting[],
): NodeJS.ProcessEnv {
  const before = Number(env.GIT_CONFIG_COUNT) || 0;
  const added = settings.flatMap(({ key, value }, place) => [
    [`GIT_CONFIG_KEY_${before + place}`, key],
    [`GIT_CONFIG_VALUE_${before + place}`, value],
  ]);
  return {
    ...env,
    ...Object.fromEntries(added),
    GIT_CONFIG_COUNT: String(before + settings.length),
  };
}

/** The settings that stand in the environment. */
export const settingsIn = (env: NodeJS.ProcessEnv): GitSetting[] =>
  Array.from({ length: Number(env.GIT_CONFIG_COUNT) || 0 }, (_, place) => ({
    key: env[`GIT_CONFIG_KEY_${place}`] ?? '',
    value: env[`GIT_CONFIG_VALUE_${place}`] ?? '',
  }));

const LEADS_ELSEWHERE =
  /^GIT_(?:DIR|WORK_TREE|COMMON_DIR|INDEX_FILE|OBJECT_DIRECTORY|ALTERNATE_OBJECT_DIRECTORIES|CEILING_DIRECTORIES|DISCOVERY_ACROSS_FILESYSTEM)$/;

/** The environment without what would lead git to another repository than the one it is asked about. */
export const isolatedFromInheritedRepository = (
  env: NodeJS.ProcessEnv = process.env,
): NodeJS.ProcessEnv =>
  Object.fromEntries(Object.entries(env).filter(([name]) => !LEADS_ELSEWHERE.test(name)));

/**
 * A look at a folder must start nothing that its maker has prepared: neither a monitor of files or a
 * reader of signatures, nor the settings of a repository that lies among the files of another.
 */
const FOR_STRANGE_FOLDERS: readonly GitSetting[] = [
  { key: 'safe.bareRepository', value: 'explicit' },
  { key: 'core.fsmonitor', value: 'false' },
  { key: 'log.showSignature', value: 'false' },
];

/**
 * For their own eyes people may have git paint all lists, leave new files out of them, shape diffs in ways
 * that we can't read, or write messages in another encoding than we do.
 */
const FOR_READING: readonly GitSetting[] = [
  { key: 'status.showUntrackedFiles', value: 'normal' },
  { key: 'color.ui', value: 'false' },
  { key: 'diff.submodule', value: 'short' },
  { key: 'diff.relative', value: 'false' },
  { key: 'diff.suppressBlankEmpty', value: 'false' },
  { key: 'i18n.commitEncoding', value: 'UTF-8' },
  { key: 'i18n.logOutputEncoding', value: 'UTF-8' },
];

/** Set aside and brought back by a merge, the user's changes could end as conflicts, or in his stash. */
const LEAVES_OPEN_WORK: GitSetting = { key: 'merge.autoStash', value: 'false' };

/** How the kernel calls ext4. */
const EXT4 = 0xef53;

/** Whether what is written there without waiting is on the disk once a later file is. */
function keepsOrder(folder: string): boolean {
  if (process.platform !== 'linux') return true;
  try {
    return statfsSync(folder).type === EXT4;
  } catch {
    return false;
  }
}

/**
 * What a branch leads to has reached the disk before the branch does: git would leave that to the system, and after
 * a power cut there are empty files.
 */
export const writesToDisk = (folder: string): GitSetting[] => [
  { key: 'core.fsync', value: 'committed' },
  { key: 'core.fsyncMethod', value: keepsOrder(folder) ? 'batch' : 'fsync' },
];

/**
 * What a repository lacks, git fetches even to list its files, by whatever program its settings name for that. It
 * fails instead.
 */
export const offlineGitEnvironment = (env: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv => ({
  ...env,
  GIT_ALLOW_PROTOCOL: '',
});

/** A branch can bring its own hooks along. */
const NO_HOOKS: GitSetting = { key: 'core.hooksPath', value: devNull };

const hookless = new AsyncLocalStorage<true>();

/** Every git that the application starts for this operation leaves all hooks alone. */
export const withoutGitHooks = <Result>(operation: () => Result): Result =>
  hookless.run(true, operation);

export const areHooksOff = (): boolean => hookless.getStore() === true;

/** What an agent's commands need besides the user's own settings. */
export const settingsForCommands = (): GitSetting[] => [
  // Git would leave its tidying to a process that ends with the command, and never get it done.
  { key: 'gc.autoDetach', value: 'false' },
  { key: 'maintenance.autoDetach', value: 'false' },
  // A setting, so that a command can still name its own.
  { key: 'sequence.editor', value: 'true' },
  ...(areHooksOff() ? [NO_HOOKS] : []),
];

/** Those of Vostrel Git, which has no others. */
export const settingsForHost = (hooks: string): GitSetting[] => [
  { key: 'core.hooksPath', value: hooks },
  ...writesToDisk(dirname(hooks)),
  // A project made of a template may have no older commits, and nobody could add them.
  { key: 'receive.shallowUpdate', value: 'true' },
  // Only the host itself writes these: they keep the commits of pull requests.
  { key: 'receive.hideRefs', value: 'refs/pull' },
];

/**
 * What each git finds that the application starts by itself; agents' commands have their own. Its
 * messages are read, so they have to be in one language; the user's own encoding stays, which hooks need.
 */
export const ownGitEnvironment = (env: NodeJS.ProcessEnv = process.env): NodeJS.ProcessEnv =>
  withGitSettings({ ...env, LANGUAGE: 'en' }, [
    ...FOR_STRANGE_FOLDERS,
    ...FOR_READING,
    LEAVES_OPEN_WORK,
    ...(areHooksOff() ? [NO_HOOKS] : []),
  ]);
