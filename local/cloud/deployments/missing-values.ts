import { runCommand } from '../../../base/node/git';
import { getHostGitPath } from '../git-host/host-git';
import { SERVICE_VARIABLES } from './declared-variables';

const IS_MISSING =
  /missing|required|undefined|not (?:set|found|defined|provided|specified)|neither .* provided|must (?:be|have|provide)|invalid|empty/i;
const FRAME = /^\s*at |^npm |^\s*\^/;
const VARIABLE = /\b[A-Z][A-Z\d]*(?:_[A-Z\d]+)+\b/g;
/** Matches errors of packages that need a value, but can't know the name of the app's variable for it. */
const NEEDS_VALUE = /key|secret|token|credential|password|ur[il]\b/i;
const SECRET_OR_URL_NAME = /(?:KEY|SECRET|TOKEN|CREDENTIALS|PASSWORD|UR[IL])$/;
const READ = String.raw`(process|import\.meta)\.env(\.|\[.)[A-Z][A-Z0-9_]+`;

async function findNamesInCode(folder: string): Promise<string[]> {
  const args = ['grep', '--no-index', '--exclude-standard', '-hoIE', READ, '--', '.'];
  const { stdout } = await runCommand(getHostGitPath(), [...args, ':!*node_modules*'], folder);
  return stdout.split('\n').flatMap((line) => /[A-Z][A-Z\d_]+$/.exec(line)?.[0] ?? []);
}

/** Returns the environment variables whose absence probably made a version fail, according to its log and its code. */
async function findMissingNames(folder: string, log: string, givenNames: readonly string[]) {
  const lines = log.split('\n').filter((line) => IS_MISSING.test(line) && !FRAME.test(line));
  const isLacking = (name: string) => ![...SERVICE_VARIABLES, ...givenNames].includes(name);
  const read = (await findNamesInCode(folder)).filter(isLacking);
  const variableNames = lines.flatMap((line) => {
    const isOfEnvironment = /environment|\benv\b/i.test(line);
    const names = (line.match(VARIABLE) ?? []).filter(
      (name) => read.includes(name) || (isOfEnvironment && isLacking(name)),
    );
    // The message names alternatives, of which one is enough.
    return / or\b/.test(line) ? names.slice(0, 1) : names;
  });
  const guessed = lines.some((line) => NEEDS_VALUE.test(line))
    ? read.filter((name) => SECRET_OR_URL_NAME.test(name))
    : [];
  return [...new Set(variableNames.length > 0 ? variableNames : guessed)];
}

/**
 * Advises the user to declare the variables that an app seems to lack, so that the next publish asks for their values.
 */
export async function adviseOnMissingValues(
  folder: string,
  log: string,
  givenNames: readonly string[],
): Promise<string | null> {
  const names = await findMissingNames(folder, log, givenNames);
  if (names.length === 0) return null;
  const lines = names.map((name) => `“${name}=”`).join(' and ');
  return `The app seems to need ${names.length > 1 ? 'environment variables' : 'an environment variable'}. Add ${lines} to the file .env.example${names.length > 1 ? ', each on its own line' : ''}. Vostrel then asks for the ${names.length > 1 ? 'values' : 'value'} when you publish again.`;
}
