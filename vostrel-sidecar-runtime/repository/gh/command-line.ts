import { getGitHubAddresses } from '../../../base/common/github-addresses';
import { RepositoryFailure, type RepositoryFailureCode } from '../repository-failure';

/** The size limit for the arguments of `gh`, and also for its standard input. */
export const LARGEST_GH_INPUT_BYTES = 65_536;

const STANDALONE_OPTIONS = ['-h', '--help', '--version'];
/** Commands that would change how `gh` signs in, or run other programs. */
const FORBIDDEN_COMMANDS = ['auth', 'config', 'alias', 'extension', 'extensions', 'browse'];
const HOSTNAME = '--hostname';

/** Creates the error for a command line that is refused before it runs. */
export const createErrorForUnstartedCommand = (code: RepositoryFailureCode, message: string) =>
  new RepositoryFailure(code, message, { outcome: 'not_started' });

const isText = (word: unknown): word is string => typeof word === 'string' && !word.includes('\0');

/** Throws an error if agents may not run `gh` with these arguments. */
export function checkGitHubInvocation(argv: readonly unknown[]): void {
  const size = Buffer.byteLength(JSON.stringify(argv));
  if (!argv.every(isText) || size > LARGEST_GH_INPUT_BYTES) {
    throw createErrorForUnstartedCommand('INVALID_ARGUMENT', 'Invalid CLI arguments.');
  }
  const [first = ''] = argv;
  const isStandaloneOption = argv.length === 1 && STANDALONE_OPTIONS.includes(first);
  if (first.startsWith('-') && !isStandaloneOption) {
    const message = 'Put the native gh command before its flags.';
    throw createErrorForUnstartedCommand('ACCESS_DENIED', message);
  }
  if (FORBIDDEN_COMMANDS.includes(first)) {
    const message = 'Authentication, configuration and helper execution are managed by Vostrel.';
    throw createErrorForUnstartedCommand('ACCESS_DENIED', message);
  }
  const { host } = getGitHubAddresses(process.env);
  const hasOtherHost = argv.some((word, index) => {
    if (word === HOSTNAME) return argv[index + 1] !== host;
    return word.startsWith(`${HOSTNAME}=`) && word !== `${HOSTNAME}=${host}`;
  });
  if (hasOtherHost) {
    const message = 'The GitHub host is fixed by the connection.';
    throw createErrorForUnstartedCommand('ACCESS_DENIED', message);
  }
}
