import {
  createNodeOptionsToBlockOtherUsers,
  createOptionToLoadScript,
} from '../../../base/node/visitor-guard';

/**
 * Matches the variables that published apps inherit from Vostrel's environment. Other variables may contain secrets.
 */
const INHERITED =
  /^(PATH|HOME|USER|LOGNAME|SHELL|TMPDIR|TZ|LANG|LANGUAGE|LC_\w+|(HTTPS?|NO|ALL)_PROXY|NPM_CONFIG_(REGISTRY|USERCONFIG|GLOBALCONFIG|CACHE|CA|CAFILE|STRICT_SSL|\w*PROXY|[@/].+)|COREPACK_.+|PNPM_HOME|PIP_.+|UV_(INDEX|DEFAULT_INDEX|CACHE).*|NODE_EXTRA_CA_CERTS|SSL_CERT_(FILE|DIR)|REQUESTS_CA_BUNDLE)$/i;

let sendFileScript: string | null = null;

/** Sets the script that lets published apps with Express 5 send files. All apps that start from now on load it. */
export function makeExpressSendFiles(scriptPath: string | null): void {
  sendFileScript = scriptPath;
}

/** Creates the environment in which the programs of a published version run. */
export const createPublishedAppEnvironment = (
  appVariables: NodeJS.ProcessEnv,
  serviceVariables: NodeJS.ProcessEnv = process.env,
): NodeJS.ProcessEnv => ({
  ...Object.fromEntries(Object.entries(serviceVariables).filter(([name]) => INHERITED.test(name))),
  // Turns off colors, because logs are shown as plain text.
  NO_COLOR: '1',
  ...appVariables,
  NODE_OPTIONS: createNodeOptionsToBlockOtherUsers(
    sendFileScript && createOptionToLoadScript(sendFileScript),
    // Makes Node.js resolve “localhost” to the IPv4 address, where Vostrel expects the app.
    '--dns-result-order=ipv4first',
    appVariables.NODE_OPTIONS,
  ),
});
