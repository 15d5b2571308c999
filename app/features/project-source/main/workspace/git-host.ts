import { sameRemote } from '../../../../../base/common/vostrel-git-addresses';
import {
  findSettingValue,
  parseGitSettings,
  returnOnGitError,
  runGit,
} from '../../../../../base/node/git';
import {
  parseGitHubRepositoryFullName,
  parseRepositoryAddress,
} from '../../../../../base/node/github-repository-name';
import { BASE_SETTINGS, parseBaseBranchSettings } from './branch-base';

/** Matches the settings for the URLs of remotes, for the remotes that branches are pushed to, and for base branches. */
const SETTINGS = `^remote\\.(.*\\.url|pushdefault)$|^branch\\..*\\.(push)?remote$|^vostrel\\.remoteurl$|${BASE_SETTINGS}`;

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
  const names = new Set([target, ...related].flatMap((remote) => remote?.name ?? []));
  const vostrelGitUrl = findSettingValue(settings, 'vostrel.remoteurl') ?? '';
  const isOnVostrelGit = sameRemote(target?.value ?? '', vostrelGitUrl);
  return { checkout, remotes: [...names], isOnVostrelGit, bases: parseBaseBranchSettings(output) };
}
