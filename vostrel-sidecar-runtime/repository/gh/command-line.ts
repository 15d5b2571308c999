import { githubAddresses } from '../../../base/common/github-addresses';
import { RepositoryFailure, type RepositoryFailureCode } from '../repository-failure';

/** Of the words, and of what the program reads. */
export const LARGEST_GH_INPUT_BYTES = 65_536;

const ALONE = ['-h', '--help', '--version'];
/** With these it would sign in otherwise, or start programs of somebody else's choice. */
const NOT_FOR_AGENTS = ['auth', 'config', 'alias', 'extension', 'extensions', 'browse'];
const HOSTNAME = '--hostname';

/** Certain to have changed nothing. */
export const refusedLine = (code: RepositoryFailureCode, message: string) =>
  new RepositoryFailure(code, message, { outcome: 'not_started' });

const isText = (word: unknown): word is string => typeof word === 'string' && !word.includes('\0');

/** Fails for the lines that `gh` is never given. */
export function checkGitHubInvocation(argv: readonly unknown[]): void {
  const size = Buffer.byteLength(JSON.stringify(argv));
  if (!argv.every(isText) || size > LARGEST_GH_INPUT_BYTES) {
    throw refusedLine('INVALID_ARGUMENT', 'Invalid CLI arguments.');
  }
  const [first = ''] = argv;
  if (first.startsWith('-') && !(argv.length === 1 && ALONE.includes(first))) {
    throw refusedLine('ACCESS_DENIED', 'Put the native gh command before its flags.');
  }
  if (NOT_FOR_AGENTS.includes(first)) {
    const message = 'Authentication, configuration and helper execution are managed by Vostrel.';
    throw refusedLine('ACCESS_DENIED', message);
  }
  const { host } = githubAddresses(process.env);
  const leadsElsewhere = argv.some((word, place) =>
    word === HOSTNAME
      ? argv[place + 1] !== host
      : word.startsWith(`${HOSTNAME}=`) && word !== `${HOSTNAME}=${host}`,
  );
  if (leadsElsewhere) {
    throw refusedLine('ACCESS_DENIED', 'The GitHub host is fixed by the connection.');
  }
}
