import { realpath } from 'node:fs/promises';
import {
  belongsToCheckout,
  parseWorktrees,
  readCheckoutFolders,
  returnOnGitError,
} from '../../base/node/git';
import { parseGitHubRepositoryFullName } from '../../base/node/github-repository-name';
import { isOnGitHub, type RepositoryContext, remoteSpellings } from './repository-context';
import { RepositoryFailure } from './repository-failure';

/** Runs git in a folder and returns its output. Throws an error if git fails. */
export type RunGit = (folder: string, args: readonly string[]) => Promise<string>;
type Ask = (args: readonly string[]) => Promise<string>;

const changed = () =>
  new RepositoryFailure('EXECUTION_UNAVAILABLE', 'The conversation checkout changed.');

async function linkedWorktrees(ask: Ask): Promise<string[]> {
  const [, ...linked] = parseWorktrees(await ask(['worktree', 'list', '--porcelain', '-z']));
  const paths = linked.map(({ path }) => realpath(path).catch(() => null));
  return (await Promise.all(paths)).filter((path) => path !== null);
}

/** Returns the git folders of the checkout. Throws an error if they belong to another checkout. */
async function verifyCheckoutGitDirectory(
  ask: Ask,
): Promise<{ topLevel: string; gitDirectory: string; commonDirectory: string }> {
  const folders = await readCheckoutFolders(ask);
  const linked = folders.own === folders.common ? await linkedWorktrees(ask) : [];
  if (!(await belongsToCheckout(folders, linked))) {
    const message = 'Git directory does not belong to this checkout.';
    throw new RepositoryFailure('EXECUTION_UNAVAILABLE', message);
  }
  const { topLevel, own, common } = folders;
  return { topLevel, gitDirectory: own, commonDirectory: common };
}

/**
 * Returns the name of the checkout's remote for this repository. It is stored in the setting `vostrel.remote` if the
 * checkout already had another remote when its project moved to Vostrel Git.
 */
async function remoteNameOf(context: RepositoryContext, ask: Ask): Promise<string> {
  if (isOnGitHub(context)) return 'origin';
  const noted = await ask(['config', '--default', 'origin', '--get', 'vostrel.remote']);
  return noted.trim();
}

/**
 * Returns the canonical URL, but with the repository's name as it is written in the checkout's settings. GitHub ignores
 * upper and lower case in names, but git doesn't.
 */
const getUrlAsSpelled = ({ canonical_url }: RepositoryContext, url: string): string =>
  new URL(`/${parseGitHubRepositoryFullName(url)}.git`, canonical_url).href;

/**
 * Verifies that the folder is still the chat's checkout, and that it fetches from and pushes to this repository only.
 * Returns the git folder that its worktrees share, the repository's URL with the name as the checkout spells it, and
 * all URLs of the checkout's remote.
 */
export async function verifyCheckout(
  root: string,
  expectedPath: string | null,
  context: RepositoryContext,
  runGit: RunGit,
): Promise<{ commonDirectory: string; canonicalUrl: string; addresses: string[] }> {
  const ask: Ask = (args) => runGit(root, args);
  const bound = expectedPath ? await realpath(expectedPath).catch(() => null) : null;
  if (bound !== root) throw changed();
  const { topLevel, commonDirectory } = await verifyCheckoutGitDirectory(ask);
  if (topLevel !== root) throw changed();

  const remote = await remoteNameOf(context, ask);
  const urlsOf = async (...which: string[]) => {
    const output = await ask(['remote', 'get-url', ...which, '--all', remote]).catch(
      returnOnGitError(''),
    );
    return output.split('\n').filter(Boolean);
  };
  const [fetched, pushed] = await Promise.all([urlsOf(), urlsOf('--push')]);
  const [url] = fetched;
  const canonicalUrl =
    url && isOnGitHub(context) ? getUrlAsSpelled(context, url) : context.canonical_url;
  const isSame = canonicalUrl.toLowerCase() === context.canonical_url.toLowerCase();
  const addresses = [...fetched, ...pushed];
  const spellings = remoteSpellings(canonicalUrl);
  const name = parseGitHubRepositoryFullName(canonicalUrl)?.toLowerCase();
  const isSameRepository = (address: string) =>
    isOnGitHub(context) && name
      ? parseGitHubRepositoryFullName(address)?.toLowerCase() === name
      : spellings.includes(address);
  const isBound =
    isSame && fetched.length > 0 && pushed.length > 0 && addresses.every(isSameRepository);
  if (isBound) return { commonDirectory, canonicalUrl, addresses };
  const message = 'The effective Git destination differs from the canonical repository.';
  throw new RepositoryFailure('REMOTE_MISMATCH', message);
}
