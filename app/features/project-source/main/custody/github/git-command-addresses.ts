import { getBranchName, returnOnGitError, runGit } from '../../../../../../base/node/git';

const OPTIONS_WITH_VALUE = [
  '--depth',
  '--shallow-since',
  '--shallow-exclude',
  '--upload-pack',
  '--receive-pack',
  '--server-option',
  '--negotiation-tip',
  '--deepen',
  '--filter',
  '--refmap',
  '-o',
];

/** Returns the remote or address that a git command names in its arguments, or null if it names none. */
export function findRemoteInGitArguments(args: readonly string[]): string | null {
  for (let wordIndex = 1; wordIndex < args.length; wordIndex += 1) {
    const word = args[wordIndex] ?? '';
    if (word === '--repo') return args[wordIndex + 1] ?? null;
    if (word.startsWith('--repo=')) return word.slice('--repo='.length);
    if (OPTIONS_WITH_VALUE.includes(word)) wordIndex += 1;
    else if (!word.startsWith('-')) return word;
  }
  return null;
}

/** Runs git and returns its output, or an empty string if it fails. */
type ReadGit = (...args: string[]) => Promise<string>;

/** Returns the remote that git uses for the current branch if the command names none. */
async function findDefaultRemote(readGit: ReadGit, isPush: boolean): Promise<string> {
  const branch = getBranchName(await readGit('symbolic-ref', '--quiet', 'HEAD'));
  const pushSettings = [`branch.${branch}.pushRemote`, 'remote.pushDefault'];
  for (const name of [...(isPush ? pushSettings : []), `branch.${branch}.remote`]) {
    const remote = await readGit('config', '--get', name);
    if (remote) return remote;
  }
  return 'origin';
}

/** Returns the addresses that a git command accesses. The first argument is "fetch", "push" or a similar command. */
export async function findRemoteUrlsOfGitCommand(
  gitArguments: readonly string[],
  folder: string,
  gitPath: string,
  env: NodeJS.ProcessEnv,
): Promise<string[]> {
  const readOrNothing: ReadGit = (...words) =>
    runGit(words, folder, { gitPath, env }).catch(returnOnGitError(''));
  const isPush = gitArguments[0] === 'push';
  if (!isPush && gitArguments.includes('--all')) {
    // Each line consists of a remote's name, its address, and “(fetch)” or “(push)”.
    const remotes = await readOrNothing('remote', '-v');
    return remotes
      .split('\n')
      .filter((line) => line.endsWith('(fetch)'))
      .map((line) => line.split(/\s/)[1] ?? '');
  }

  const remote =
    findRemoteInGitArguments(gitArguments) ?? (await findDefaultRemote(readOrNothing, isPush));
  const pushOption = isPush ? ['--push'] : [];
  const urls = await readOrNothing('remote', 'get-url', '--all', ...pushOption, remote);
  if (urls) return urls.split('\n');
  // `remote` is an address here, not the name of a remote. Git's settings may replace this address with another one.
  const actualUrl = await readOrNothing('ls-remote', '--get-url', remote);
  return [actualUrl || remote];
}
