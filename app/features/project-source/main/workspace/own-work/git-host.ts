import { basename } from 'node:path';
import { sameRemote } from '../../../../../../base/common/vostrel-git-addresses';
import {
  findSettingValue,
  parseGitSettings,
  returnOnGitError,
  runGit,
} from '../../../../../../base/node/git';
import {
  parseGitHubRepositoryFullName,
  parseRepositoryAddress,
} from '../../../../../../base/node/github-repository-name';
import { findBranchesDeletedOnRemote } from '../../publishing/remote-head';
import { BASE_SETTINGS, parseBaseBranchSettings } from '../branch-base';
import { WORKTREE_BRANCH_PREFIX } from '../worktrees/worktree-names';

/** Matches the settings for the URLs of remotes, for the remotes that branches are pushed to, and for base branches. */
const SETTINGS = `^remote\\.(.*\\.url|pushdefault)$|^branch\\..*\\.(push)?remote$|^vostrel\\.remoteurl$|${BASE_SETTINGS}`;

/** The remote-tracking branches that no longer existed on the host before the last push, by checkout. */
const deletedBranches = new Map<string, ReadonlySet<string>>();

export type GitHost = Awaited<ReturnType<typeof findRemotesAndBaseBranches>>;

/** Finds the remotes that belong to the project's git host. Commits are pushed to the first one. */
export async function findRemotesAndBaseBranches(checkout: string, branchToPush = '') {
  const list = ['config', '--null', '--get-regexp', SETTINGS];
  const output = await runGit(list, checkout, { preserveOutput: true }).catch(returnOnGitError(''));
  const settings = parseGitSettings(output);
  const remotes = settings.flatMap(({ key, value }) => {
    const [, name] = /^remote\.(.*)\.url$/s.exec(key) ?? [];
    const host = parseRepositoryAddress(value)?.hostname;
    return name === undefined ? [] : [{ name, value, host }];
  });
  const getSetting = (key: string) => findSettingValue(settings, `branch.${branchToPush}.${key}`);
  const trackedRemote = getSetting('remote');
  // Without a setting for pushes, git pushes to the remote that the branch tracks.
  const pushRemote = getSetting('pushremote') ?? findSettingValue(settings, 'remote.pushdefault');
  const configuredName = trackedRemote && (pushRemote ?? trackedRemote);
  const findRemote = (wanted?: string) => remotes.find(({ name }) => name === wanted);
  const onlyRemote = branchToPush && remotes.length === 1 ? remotes[0] : undefined;
  const target = findRemote(configuredName) ?? findRemote('origin') ?? onlyRemote;
  // If there is an `origin`, only it and `upstream` are considered. Otherwise, all remotes on GitHub are.
  const related = remotes.filter(({ name, value, host }) =>
    findRemote('origin')
      ? /^(?:origin|upstream)$/.test(name) && host && host === target?.host
      : parseGitHubRepositoryFullName(value) !== null,
  );
  const names = [target, ...related].flatMap((remote) => remote?.name ?? []);
  const vostrelGitUrl = findSettingValue(settings, 'vostrel.remoteurl') ?? '';
  const isExternal = !sameRemote(target?.value ?? '', vostrelGitUrl);
  const bases = parseBaseBranchSettings(output);
  return { checkout, remotes: [...new Set(names)], isExternal, bases };
}

/** Asks the host which branches it has, because git only remembers those of the last fetch. Call this before a push. */
export async function updateRemoteBranches({ checkout, remotes, isExternal }: GitHost) {
  if (!isExternal) return;
  const names = await Promise.all(
    remotes.map(async (remote) => {
      const deleted = await findBranchesDeletedOnRemote(checkout, remote);
      return deleted.map((name) => `${remote}/${name}`);
    }),
  );
  deletedBranches.set(checkout, new Set(names.flat()));
}

/** Returns the git arguments that select all commits that the git host is known to have. */
export function createRemoteRefArguments({ checkout, remotes }: GitHost): string[] {
  const excluded = Array.from(deletedBranches.get(checkout) ?? [], (name) => `--exclude=${name}`);
  return remotes.flatMap((name) => [...excluded, `--remotes=${name}`]);
}

/** Returns the refs of those of the given branches that the git host is known to have. */
export function getRemoteRefs({ checkout, remotes }: GitHost, branches: readonly string[]) {
  const names = remotes.flatMap((remote) => branches.map((branch) => `${remote}/${branch}`));
  const existingNames = names.filter((name) => !deletedBranches.get(checkout)?.has(name));
  return existingNames.map((name) => `refs/remotes/${name}`);
}

/** Returns the user's branch that a chat is based on, directly or through other chats. Empty if it is unknown. */
export function findUserBranch({ checkout, bases }: GitHost, currentBranch: string): string {
  const isOfChat = (name: string) => name.startsWith(WORKTREE_BRANCH_PREFIX);
  // If the agent has renamed the chat's branch, git has also renamed the setting with its base.
  const hasBase = isOfChat(currentBranch) || bases.of(currentBranch);
  let branch = hasBase ? currentBranch : WORKTREE_BRANCH_PREFIX + basename(checkout);
  const visited = new Set<string>();
  do {
    visited.add(branch);
    branch = bases.of(branch) ?? '';
  } while (isOfChat(branch) && !visited.has(branch));
  return isOfChat(branch) ? '' : branch;
}
