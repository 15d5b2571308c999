import { realpath } from 'node:fs/promises';
import {
  belongsToCheckout,
  parseWorktrees,
  readCheckoutAndGitFolderPaths,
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

/**
 * Returns the git folders to which the checkout refers. Throws an error if these folders actually belong to another
 * checkout.
 */
async function verifyCheckoutGitDirectory(
  ask: Ask,
): Promise<{ topLevel: string; gitDirectory: string; commonDirectory: string }> {
  const folders = await readCheckoutAndGitFolderPaths(ask);
  const linked = folders.own === folders.common ? await linkedWorktrees(ask) : [];
  if (!(await belongsToCheckout(folders, linked))) {
    const message = 'Git directory does not belong to this checkout.';
    throw new RepositoryFailure('EXECUTION_UNAVAILABLE', message);
  }
  const { topLevel, own, common } = folders;
  return { topLevel, gitDirectory: own, commonDirectory: common };
}

/**
 * Returns the name of the checkout's remote for this repository. The name is stored in `vostrel.remote` if it isn't
 * "origin".
 */
async function remoteNameOf(context: RepositoryContext, ask: Ask): Promise<string> {
  if (isOnGitHub(context)) return 'origin';
  const noted = await ask(['config', '--default', 'origin', '--get', 'vostrel.remote']);
  return noted.trim();
}

/**
 * Returns the canonical URL, but with the repository's name in the same capitalization as in `url`. GitHub ignores case
 * in names, but git doesn't.
 */
const getUrlAsSpelled = ({ canonical_url }: RepositoryContext, url: string): string =>
  new URL(`/${parseGitHubRepositoryFullName(url)}.git`, canonical_url).href;

/** Returns all URLs from which a remote fetches or, with the option `--push`, to which it pushes. */
async function readRemoteUrls(ask: Ask, remote: string, ...options: string[]): Promise<string[]> {
  const command = ['remote', 'get-url', ...options, '--all', remote];
  const output = await ask(command).catch(returnOnGitError(''));
  return output.split('\n').filter(Boolean);
}

function isSameRepository(address: string, canonicalUrl: string, context: RepositoryContext) {
  const name = parseGitHubRepositoryFullName(canonicalUrl)?.toLowerCase();
  if (isOnGitHub(context) && name) {
    return parseGitHubRepositoryFullName(address)?.toLowerCase() === name;
  }
  return remoteSpellings(canonicalUrl).includes(address);
}

/** Throws an error if the folder is no longer the chat's checkout, or if its remote leads to another repository. */
export async function verifyCheckoutFolderAndRemote(
  root: string,
  expectedPath: string | null,
  context: RepositoryContext,
  runGit: RunGit,
): Promise<{ commonDirectory: string; canonicalUrl: string; addresses: string[] }> {
  const ask: Ask = (args) => runGit(root, args);
  const expectedRoot = expectedPath ? await realpath(expectedPath).catch(() => null) : null;
  if (expectedRoot !== root) throw changed();
  const { topLevel, commonDirectory } = await verifyCheckoutGitDirectory(ask);
  if (topLevel !== root) throw changed();

  const remote = await remoteNameOf(context, ask);
  const [fetchUrls, pushUrls] = await Promise.all([
    readRemoteUrls(ask, remote),
    readRemoteUrls(ask, remote, '--push'),
  ]);
  const [firstUrl] = fetchUrls;
  // For GitHub, uses the same upper and lower case in the URL as the checkout's remote. Otherwise, git wouldn't apply
  // the credential settings for that URL, because it compares them case-sensitively.
  const canonicalUrl =
    firstUrl && isOnGitHub(context) ? getUrlAsSpelled(context, firstUrl) : context.canonical_url;
  const isExpectedUrl = canonicalUrl.toLowerCase() === context.canonical_url.toLowerCase();
  const addresses = [...fetchUrls, ...pushUrls];
  const leadsToRepository =
    isExpectedUrl &&
    fetchUrls.length > 0 &&
    pushUrls.length > 0 &&
    addresses.every((address) => isSameRepository(address, canonicalUrl, context));
  if (leadsToRepository) return { commonDirectory, canonicalUrl, addresses };
  const message = 'The effective Git destination differs from the canonical repository.';
  throw new RepositoryFailure('REMOTE_MISMATCH', message);
}
