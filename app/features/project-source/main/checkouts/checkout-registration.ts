import { realpath } from 'node:fs/promises';
import { resolve } from 'node:path';
import { getGitHubAddresses } from '../../../../../base/common/github-addresses';
import { hasText } from '../../../../../base/common/non-empty-text';
import { canonicalPathIdentity } from '../../../../../base/node/canonical-path';
import {
  findSettingValue,
  GIT_TIMEOUT_MS,
  parseGitSettings,
  parseWorktrees,
  resolvedGitPath,
} from '../../../../../base/node/git';
import { parseGitHubRepositoryFullName } from '../../../../../base/node/github-repository-name';
import type { CheckoutRecord, GitHubRepositoryIdentity } from '../../contract/checkouts';
import {
  createGitHubCheckoutFingerprints,
  createLocalCheckoutFingerprints,
  createNonGitHubCheckoutFingerprints,
} from './checkout-fingerprints';
import {
  type DiscoveryOptions,
  discoverGitHubRepositoryIdentity,
  GithubIdentityError,
} from './github-identity';
import { runTool, ToolFailure } from './run-tool';

const MAX_OUTPUT_BYTES = 1024 * 1024;
/** Matches the git settings that show where a folder's code is stored. */
const STORAGE_SETTINGS = '^(vostrel\\.(managed|repository)|remote\\.origin\\.url)$';

export interface CheckoutDevice {
  deviceId: string;
  originRuntimeId: string | null;
}

export interface CheckoutRegistrationOptions extends CheckoutDevice, DiscoveryOptions {
  /** Whether Vostrel created the folder's repository. */
  gitInitializedByVostrel?: boolean;
  resolveGithubToken?: (fullName: string, folder: string) => Promise<string | null>;
  /** Whether to look the repository up on GitHub; true by default. */
  discoverRepositoryWithGh?: boolean;
}

export interface CheckoutRegistrationFacts {
  repository_full_name: string | null;
  repository: GitHubRepositoryIdentity | null;
  /** The host of the folder's origin: “managed” for Vostrel Git, and “unsupported” for any other host except GitHub. */
  origin_status: 'github' | 'missing' | 'unsupported' | 'managed';
  managed_source_eligible: boolean;
  checkout: CheckoutRecord;
}

function describeLocation(folder: string, { deviceId, originRuntimeId }: CheckoutDevice) {
  const { realPath, absolutePath, key, identityPath } = canonicalPathIdentity(folder);
  const location = {
    device_id: deviceId,
    local_path: realPath ?? absolutePath,
    realpath_key: key,
    origin_runtime_id: originRuntimeId || null,
  };
  return { location, identityPath };
}

/** Returns the registration data of a folder without a remote repository. */
function localOnlyRegistrationFacts(folder: string, device: CheckoutDevice) {
  const { location, identityPath } = describeLocation(folder, device);
  const checkout: CheckoutRecord = {
    ...location,
    ...createLocalCheckoutFingerprints(identityPath),
    checkout_kind: 'unknown',
  };
  return { repository_full_name: null, repository: null, checkout };
}

/** Returns the main checkout's path from git's NUL-separated list of worktrees, or null for a bare repository. */
function primaryWorktreePath(listing: string): string | null {
  const [mainCheckout] = parseWorktrees(listing);
  return mainCheckout && !mainCheckout.isBare ? mainCheckout.path : null;
}

/** Reads a folder's repository, origin and main checkout from git. Values that git can't provide are empty. */
async function readGit(folder: string) {
  const runGit = async (...args: string[]): Promise<string> => {
    try {
      return await runTool(resolvedGitPath, args, {
        cwd: folder,
        timeoutMs: GIT_TIMEOUT_MS,
        maxOutputBytes: MAX_OUTPUT_BYTES,
      });
    } catch (error) {
      // After a timeout, it is unknown whether the repository or its remote exists, so the error is passed on.
      if (error instanceof ToolFailure && error.isTimeout) throw error;
      return '';
    }
  };
  const [folderList, originAddress, worktreeList, settingList] = await Promise.all([
    runGit('rev-parse', '--show-toplevel', '--git-dir', '--git-common-dir'),
    runGit('remote', 'get-url', 'origin'),
    runGit('worktree', 'list', '--porcelain', '-z'),
    runGit('config', '--null', '--get-regexp', STORAGE_SETTINGS),
  ]);
  const [topLevel = '', gitFolder = '', commonFolder = ''] = folderList.split('\n');
  const mainCheckout = primaryWorktreePath(worktreeList);
  const fullName = parseGitHubRepositoryFullName(originAddress);

  const settings = parseGitSettings(settingList);
  const isMarkedAsManaged = findSettingValue(settings, 'vostrel.managed') === 'true';
  // If `vostrel.repository` is missing, the project was removed from Vostrel Git, and its code may be on GitHub now.
  const hasMovedToGitHub =
    fullName !== null && findSettingValue(settings, 'vostrel.repository') === undefined;
  return {
    topLevel,
    origin: findSettingValue(settings, 'remote.origin.url'),
    fullName,
    gitFolder,
    commonFolder,
    mainCheckout,
    isManaged: isMarkedAsManaged && !hasMovedToGitHub,
  };
}

/**
 * Returns the main checkout even for a linked worktree, because worktrees may be deleted. Returns the worktree itself
 * only if the main checkout can't be found.
 */
async function findCheckout(
  topLevel: string,
  mainCheckout: string | null,
  isLinked: boolean,
): Promise<{ path: string; checkout_kind: 'primary' | 'worktree' }> {
  if (!isLinked) return { path: topLevel, checkout_kind: 'primary' };
  const mainPath = mainCheckout && (await realpath(mainCheckout).catch(() => null));
  const isMainMissing = !mainPath || mainPath === topLevel;
  return isMainMissing
    ? { path: topLevel, checkout_kind: 'worktree' }
    : { path: mainPath, checkout_kind: 'primary' };
}

/**
 * Looks the origin's repository up on GitHub. Returns null if it can't be identified, or throws if
 * `requireGithubIdentity` is set.
 */
async function findRepository(
  folder: string,
  fullName: string,
  options: CheckoutRegistrationOptions,
): Promise<GitHubRepositoryIdentity | null> {
  const { discoverRepositoryWithGh = true, requireGithubIdentity, resolveGithubToken } = options;
  let repository: GitHubRepositoryIdentity | null = null;
  if (discoverRepositoryWithGh) {
    const projectToken = await resolveGithubToken?.(fullName, folder);
    const githubToken = projectToken || options.githubToken;
    try {
      repository = await discoverGitHubRepositoryIdentity(folder, fullName, {
        githubToken,
        requireGithubIdentity,
      });
    } catch (error) {
      if (requireGithubIdentity) throw error;
    }
  }
  if (!repository && requireGithubIdentity) throw new GithubIdentityError('invalid');
  return repository;
}

/** Returns the data by which the cloud service recognizes a folder and connects it with a project. */
export async function resolveProjectCheckoutRegistration(
  folder: string,
  options: CheckoutRegistrationOptions,
): Promise<CheckoutRegistrationFacts> {
  if (!hasText(options.deviceId)) throw new Error('Desktop device identity is unavailable.');
  const localOnly = (
    path: string,
    origin_status: CheckoutRegistrationFacts['origin_status'],
    managed_source_eligible = false,
  ) => ({ ...localOnlyRegistrationFacts(path, options), origin_status, managed_source_eligible });

  const cwd = describeLocation(folder, options).location.local_path;
  const git = await readGit(cwd);
  const { topLevel, origin, fullName, gitFolder, commonFolder, mainCheckout } = git;
  if (git.isManaged) return localOnly(mainCheckout ?? (topLevel || cwd), 'managed');
  const isRepository = Boolean(topLevel && gitFolder && commonFolder);
  if (!isRepository || !origin) {
    const isCreatedByVostrel = options.gitInitializedByVostrel === true && isRepository && !origin;
    return localOnly(folder, origin ? 'unsupported' : 'missing', isCreatedByVostrel);
  }

  const topLevelFolder = describeLocation(topLevel, options);
  if (!fullName) {
    return {
      repository_full_name: null,
      repository: null,
      origin_status: 'unsupported',
      managed_source_eligible: false,
      checkout: {
        ...topLevelFolder.location,
        ...createNonGitHubCheckoutFingerprints(topLevelFolder.identityPath, origin),
        checkout_kind: 'unknown',
      },
    };
  }

  const topPath = await realpath(topLevel).catch(() => null);
  if (!topPath) return localOnly(folder, 'missing');
  // Resolves the paths, which git returns relative to the folder in which it ran.
  const [ownGitFolder, commonGitFolder] = await Promise.all([
    realpath(resolve(cwd, gitFolder)),
    realpath(resolve(cwd, commonFolder)),
  ]);
  const isLinkedWorktree = ownGitFolder !== commonGitFolder;
  const { path, checkout_kind } = await findCheckout(topPath, mainCheckout, isLinkedWorktree);
  const { location, identityPath } = describeLocation(path, options);
  const { host } = getGitHubAddresses(process.env);
  const repository = await findRepository(cwd, fullName, options);
  return {
    repository_full_name: repository?.repository_full_name ?? null,
    repository,
    origin_status: 'github',
    managed_source_eligible: false,
    checkout: {
      ...location,
      ...createGitHubCheckoutFingerprints(identityPath, commonGitFolder, host, fullName),
      checkout_kind,
    },
  };
}

/** Two descriptions are about the same checkout only if all of these fields are equal. */
const IDENTIFYING_FIELDS = [
  'local_path',
  'realpath_key',
  'git_remote_fingerprint',
  'git_root_fingerprint',
  'checkout_kind',
] as const;

/** Checks whether two descriptions of a folder are about the same checkout. */
export const isSameCheckout = (
  first: CheckoutRegistrationFacts,
  second: CheckoutRegistrationFacts,
): boolean =>
  first.origin_status === second.origin_status &&
  IDENTIFYING_FIELDS.every((field) => first.checkout[field] === second.checkout[field]);
