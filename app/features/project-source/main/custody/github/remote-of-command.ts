/*
 * Works out which addresses a git command contacts, from its arguments and, if these name no
 * remote, from the git configuration of the folder.
 */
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
export function namedRemote(args: readonly string[]): string | null {
  for (let place = 1; place < args.length; place += 1) {
    const word = args[place] ?? '';
    if (word === '--repo') return args[place + 1] ?? null;
    if (word.startsWith('--repo=')) return word.slice('--repo='.length);
    // Skips the option's value, so the result for "push -o ci.skip origin" is "origin" and not
    // "ci.skip".
    if (OPTIONS_WITH_VALUE.includes(word)) place += 1;
    else if (!word.startsWith('-')) return word;
  }
  return null;
}

/** Returns the addresses that a git command accesses. The first argument is "fetch", "push" or a similar command. */
export async function addressesOfCommand(
  args: readonly string[],
  folder: string,
  gitPath: string,
  env: NodeJS.ProcessEnv,
): Promise<string[]> {
  // A git error becomes an empty string, which the steps below treat as "not set".
  const ask = (...words: string[]) =>
    runGit(words, folder, { gitPath, env }).catch(returnOnGitError(''));
  const isPush = args[0] === 'push';
  if (!isPush && args.includes('--all')) {
    const lines = (await ask('remote', '-v')).split('\n');
    return lines
      .filter((line) => line.endsWith('(fetch)'))
      .map((line) => line.split(/\s/)[1] ?? '');
  }

  const setting = (name: string) => ask('config', '--get', name);
  // Follows git's own order: for a push, the branch's pushRemote comes first, then pushDefault,
  // and only then the remote that fetches use too.
  const findRemote = async () => {
    const branch = getBranchName(await ask('symbolic-ref', '--quiet', 'HEAD'));
    return (
      (isPush && (await setting(`branch.${branch}.pushRemote`))) ||
      (isPush && (await setting('remote.pushDefault'))) ||
      (await setting(`branch.${branch}.remote`)) ||
      'origin'
    );
  };
  const remote = namedRemote(args) ?? (await findRemote());
  const urls = await ask('remote', 'get-url', '--all', ...(isPush ? ['--push'] : []), remote);
  // `git remote get-url` fails if the remote isn't configured, for example if it is a plain
  // address. `ls-remote --get-url` then applies git's insteadOf rewrites without contacting a
  // server.
  return urls ? urls.split('\n') : [(await ask('ls-remote', '--get-url', remote)) || remote];
}
