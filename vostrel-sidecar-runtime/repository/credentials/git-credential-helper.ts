import { chmod, lstat, mkdtemp, realpath, rm, stat } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { getGitHubAddresses } from '../../../base/common/github-addresses';
import { quoteForShell } from '../../../base/common/quote-for-shell';
import { RepositoryFailure } from '../repository-failure';
import { type GitCredential, GitCredentialCache } from './git-credential-cache';
import { GitCredentialSocket } from './git-credential-socket';

interface GitCredentialHelperOptions {
  canonicalUrl: string;
  /** The git host: "github" for GitHub, and any other value for Vostrel Git. */
  provider: string;
  helperProgramPath: string;
  now: () => number;
  credential: () => Promise<GitCredential>;
}

export interface RepositoryGitCredentialHelper {
  programPath: string;
  socketPath: string;
  runtimeExecutable: string;
  canonicalUrl: string;
  /** The value for git's setting `credential.helper`. */
  helperCommand: string;
  close: () => Promise<void>;
}

const HELPER_PROGRAM = 'credential-helper.js';
const FOLDER_PREFIX = 'vostrel-repository-git-';
const SOCKET = 'credential.sock';
/**
 * The longest allowed path of a socket, in bytes. This is safely below the limits of operating systems: 103 on macOS,
 * and 107 on Linux.
 */
const LONGEST_SOCKET_PATH = 99;

const PATH_ON_GITHUB = /^\/[\w.-]+\/[\w.-]+\.git$/;
const PATH_ON_OWN_HOST = /^(?:\/[\w.-]+)+\/[\w.-]+\.git$/;

function canonicalForm(text: string, isGitHub: boolean): URL {
  const refuse = (message: string) => new RepositoryFailure('NOT_SUPPORTED', message);
  const url = URL.canParse(text) ? new URL(text) : null;
  const pathPattern = isGitHub ? PATH_ON_GITHUB : PATH_ON_OWN_HOST;
  const hasOnlyPath = url && !url.username && !url.password && !url.search && !url.hash;
  if (!hasOnlyPath || url.protocol !== 'https:' || !pathPattern.test(url.pathname)) {
    throw refuse('The canonical Git transport is unsupported.');
  }
  if (isGitHub && url.origin !== `https://${getGitHubAddresses(process.env).host}`) {
    throw refuse('This GitHub transport host is unsupported.');
  }
  return url;
}

/**
 * Returns the helper program's real path. Throws an error if other users could change the program, because it
 * receives credentials.
 */
async function verifiedProgram(path: string): Promise<string> {
  const program = await realpath(path).catch(() => '');
  const status = program ? await stat(program).catch(() => null) : null;
  if (basename(program) === HELPER_PROGRAM && status?.isFile() && (status.mode & 0o022) === 0) {
    return program;
  }
  const message = 'The packaged Git credential helper is unavailable.';
  throw new RepositoryFailure('EXECUTION_UNAVAILABLE', message);
}

async function folderForSockets(): Promise<string> {
  const usual = await realpath(tmpdir());
  const length = Buffer.byteLength(join(usual, `${FOLDER_PREFIX}XXXXXX`, SOCKET));
  return length <= LONGEST_SOCKET_PATH ? usual : realpath('/tmp');
}

async function makePrivate(folder: string): Promise<void> {
  await chmod(folder, 0o700);
  const status = await lstat(folder);
  if (!status.isDirectory() || status.uid !== process.getuid?.()) {
    throw new Error('Invalid Git credential directory');
  }
}

/**
 * Lets git commands get credentials for one repository over a socket that only this user can access. Credentials are
 * never written to a file, a setting or a command line.
 */
export async function createRepositoryGitCredentialHelper({
  canonicalUrl,
  provider,
  helperProgramPath,
  now,
  credential,
}: GitCredentialHelperOptions): Promise<RepositoryGitCredentialHelper> {
  const url = canonicalForm(canonicalUrl, provider === 'github');
  if (process.platform === 'win32') {
    const message = 'This Git helper requires a verified Unix runtime.';
    throw new RepositoryFailure('NOT_SUPPORTED', message);
  }
  const programPath = await verifiedProgram(helperProgramPath);
  const runtimeExecutable = await realpath(process.execPath);
  const folder = await mkdtemp(join(await folderForSockets(), FOLDER_PREFIX));
  const socketPath = join(folder, SOCKET);
  const socket = new GitCredentialSocket(url, new GitCredentialCache(credential, now));
  const close = async () => {
    await socket.close();
    await rm(folder, { recursive: true, force: true });
  };
  try {
    await makePrivate(folder);
    await socket.listen(socketPath);
    await chmod(socketPath, 0o600);
  } catch (error) {
    await close();
    throw error;
  }
  const words = [runtimeExecutable, programPath, socketPath].map(quoteForShell);
  const helperCommand = `!exec ${words.join(' ')}`;
  return {
    programPath,
    socketPath,
    runtimeExecutable,
    canonicalUrl: url.href,
    helperCommand,
    close,
  };
}
