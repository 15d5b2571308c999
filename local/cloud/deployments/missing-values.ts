import { runCommand } from '../../../base/node/git';
import { getGitExecutablePath } from '../git-host/host-git';
import { SERVICE_VARIABLES } from './declared-variables';

const IS_MISSING =
  /missing|required|undefined|not (?:set|found|defined|provided|specified)|neither .* provided|must (?:be|have|provide)|invalid|empty/i;
const FRAME = /^\s*at |^npm |^\s*\^/;
const VARIABLE = /\b[A-Z][A-Z\d]*(?:_[A-Z\d]+)+\b/g;
/**
 * Matches errors about a missing secret or URL. Such errors may not mention the environment variable, because packages
 * don't know which one the app uses.
 */
const NEEDS_VALUE = /key|secret|token|credential|password|ur[il]\b/i;
const SECRET_OR_URL_NAME = /(?:KEY|SECRET|TOKEN|CREDENTIALS|PASSWORD|UR[IL])$/;
const READ = String.raw`(process|import\.meta)\.env(\.|\[.)[A-Z][A-Z0-9_]+`;

async function findNamesInCode(folder: string): Promise<string[]> {
  const args = ['grep', '--no-index', '--exclude-standard', '-hoIE', READ, '--', '.'];
  const { stdout } = await runCommand(
    getGitExecutablePath(),
    [...args, ':!*node_modules*'],
    folder,
  );
  return stdout.split('\n').flatMap((line) => /[A-Z][A-Z\d_]+$/.exec(line)?.[0] ?? []);
}

/** Returns the environment variables whose absence probably made a version fail, according to its log and its code. */
async function findMissingNames(folder: string, log: string, givenNames: readonly string[]) {
  const namesWithValue = [...SERVICE_VARIABLES, ...givenNames];
  const hasNoValue = (name: string) => !namesWithValue.includes(name);
  const namesInCode = (await findNamesInCode(folder)).filter(hasNoValue);
  const errors = log.split('\n').filter((line) => IS_MISSING.test(line) && !FRAME.test(line));

  const namesInErrors = errors.flatMap((error) => {
    const isAboutEnvironment = /environment|\benv\b/i.test(error);
    const names = (error.match(VARIABLE) ?? []).filter(
      (name) => namesInCode.includes(name) || (isAboutEnvironment && hasNoValue(name)),
    );
    // If an error names alternatives, such as “Set API_KEY or API_TOKEN”, one of them is enough.
    const listsAlternatives = / or\b/.test(error);
    return listsAlternatives ? names.slice(0, 1) : names;
  });
  if (namesInErrors.length > 0) return [...new Set(namesInErrors)];

  // Checks for errors about a missing secret or URL. They don't name the variable, so it must be guessed from the names
  // in the code.
  const needsSecretOrUrl = errors.some((error) => NEEDS_VALUE.test(error));
  if (!needsSecretOrUrl) return [];
  return [...new Set(namesInCode.filter((name) => SECRET_OR_URL_NAME.test(name)))];
}

/**
 * Advises the user to declare the variables that an app seems to lack, so that the next publish asks for their values.
 */
export async function suggestMissingEnvironmentVariables(
  folder: string,
  log: string,
  definedNames: readonly string[],
): Promise<string | null> {
  const names = await findMissingNames(folder, log, definedNames);
  if (names.length === 0) return null;
  const lines = names.map((name) => `“${name}=”`).join(' and ');
  return names.length === 1
    ? `The app seems to need an environment variable. Add ${lines} to the file .env.example. Vostrel then asks for the value when you publish again.`
    : `The app seems to need environment variables. Add ${lines} to the file .env.example, each on its own line. Vostrel then asks for the values when you publish again.`;
}
