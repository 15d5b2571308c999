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
import { BASE_SETTINGS, readBranchBases } from '../branch-base';

/** The addresses of all remotes, where branches are pushed to, and on which ones work began. */
const SETTINGS = `^remote\\.(.*\\.url|pushdefault)$|^branch\\..*\\.(push)?remote$|${BASE_SETTINGS}`;

/** Where a checkout's work goes. */
export interface Host {
  /** The remotes whose commits it has; the work goes to the first. */
  remotes: readonly string[];
  bases: ReturnType<typeof readBranchBases>;
}

/**
 * All work goes to the origin, but for a branch that is pushed to where it went before. A fork's commits come
 * from the repository whose fork it is, and one host has both.
 */
export async function findHost(checkout: string, pushed = ''): Promise<Host> {
  const list = ['config', '--null', '--get-regexp', SETTINGS];
  const listing = await runGit(list, checkout, { preserveOutput: true }).catch(
    returnOnGitError(''),
  );
  const settings = parseGitSettings(listing);
  const remotes = settings.flatMap(({ key, value }) => {
    const [, name] = /^remote\.(.*)\.url$/s.exec(key) ?? [];
    return name === undefined
      ? []
      : [{ name, value, host: parseRepositoryAddress(value)?.hostname }];
  });
  const ofBranch = (setting: string) => findSettingValue(settings, `branch.${pushed}.${setting}`);
  const followed =
    ofBranch('remote') &&
    (ofBranch('pushremote') ??
      findSettingValue(settings, 'remote.pushdefault') ??
      ofBranch('remote'));
  const find = (wanted?: string) => remotes.find(({ name }) => name === wanted);
  // Whatever is no push may go to a repository that is yet to be made.
  const only = pushed && remotes.length === 1 ? remotes[0] : undefined;
  const target = find(followed) ?? find('origin') ?? only;
  const others = remotes.filter(({ name, value, host }) =>
    find('origin')
      ? /^(?:origin|upstream)$/.test(name) && host && host === target?.host
      : parseGitHubRepositoryFullName(value) !== null,
  );
  const names = [target, ...others].flatMap((remote) => remote?.name ?? []);
  return { remotes: [...new Set(names)], bases: readBranchBases(listing) };
}

/** For git: the commits that the host has. */
export const tipsOf = ({ remotes }: Host): string[] => remotes.map((name) => `--remotes=${name}`);
