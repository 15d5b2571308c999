import { getNodeOptionsWithVisitorGuard } from '../../../base/node/visitor-guard';

/** The way to packages, and the language; nothing that is the user's own, such as keys. */
const PASSED_ON =
  /^(PATH|HOME|USER|LOGNAME|SHELL|TMPDIR|TZ|LANG|LANGUAGE|LC_\w+|(HTTPS?|NO|ALL)_PROXY|NPM_CONFIG_(REGISTRY|USERCONFIG|GLOBALCONFIG|CACHE|CA|CAFILE|STRICT_SSL|\w*PROXY|[@/].+)|COREPACK_.+|PNPM_HOME|PIP_.+|UV_(INDEX|DEFAULT_INDEX|CACHE).*|NODE_EXTRA_CA_CERTS|SSL_CERT_(FILE|DIR)|REQUESTS_CA_BUNDLE)$/i;

/** What the programs of a published version find in their environment. */
export const createVersionEnvironment = (
  own: NodeJS.ProcessEnv,
  inherited: NodeJS.ProcessEnv = process.env,
): NodeJS.ProcessEnv => ({
  ...Object.fromEntries(Object.entries(inherited).filter(([name]) => PASSED_ON.test(name))),
  // Logs are read as plain text.
  NO_COLOR: '1',
  ...own,
  // Where "localhost" has two addresses, an app that listens there is looked for at the older one.
  NODE_OPTIONS: getNodeOptionsWithVisitorGuard('--dns-result-order=ipv4first', own.NODE_OPTIONS),
});
