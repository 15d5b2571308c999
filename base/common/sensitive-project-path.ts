const HARMLESS = /\.env\.(?:example|sample|template)$/i;
const SENSITIVE_FOLDERS =
  /^(?:\.env|\.aws|\.gnupg|credentials?|secrets?|tokens?|id_rsa|id_ed25519)$/i;

const SENSITIVE_STAGED_PATH_PATTERNS: readonly RegExp[] = [
  /(^|\/)\.env($|\.)/,
  /(^|\/)\.npmrc$/,
  /(^|\/)\.pypirc$/,
  /(^|\/)\.netrc$/,
  /(^|\/)\.aws\/credentials$/,
  /(^|\/)credentials$/,
  /(^|\/)kube\/config$/,
  /(^|\/)service[-_]?account.*\.json$/i,
  /(^|\/)firebase-adminsdk[^/]*\.json$/i,
  /(^|\/)[^/]*credentials[^/]*\.json$/i,
  /(^|\/)(?:secrets?|tokens?)(?:[._-][^/]*)?\.(?:json|ya?ml|toml|ini|conf|config)$/i,
  /(^|\/)(secring|pubring)\.gpg$/i,
  /(^|\/)\.gnupg\//,
  /(^|\/)id_rsa($|\.)/,
  /(^|\/)id_ed25519($|\.)/,
  /\.(pem|key|p12|pfx)$/i,
];

const SOURCE_CODE =
  /\.(?:[cm]?[jt]sx?|vue|svelte|astro|html?|css|scss|less|py|rb|php|go|rs|java|kt|swift|dart|cs|cc?|cpp|hh?|hpp|exs?|scala|sql|md|mdx)$/i;

const withSlashes = (path: string) => path.replaceAll('\\', '/');

const hasSecretName = (path: string) =>
  SENSITIVE_STAGED_PATH_PATTERNS.some((pattern) => pattern.test(withSlashes(path)));

/** Whether a path sounds like a secret, be it for the name of a folder alone. Guests see no such file. */
export function soundsLikeSecret(path: string): boolean {
  const plain = withSlashes(path);
  if (HARMLESS.test(plain)) return false;
  const folders = plain.split('/').slice(0, -1);
  return folders.some((name) => SENSITIVE_FOLDERS.test(name)) || hasSecretName(path);
}

/**
 * Whether a file of a project may hold a secret, by its path in the checkout. Backups leave such files
 * out, and so do a project's first commit and the move of a chat to the cloud. Source code is none for
 * the name of its folder: without it the project would not build.
 */
export const isSensitiveProjectPath = (path: string): boolean =>
  soundsLikeSecret(path) && (hasSecretName(path) || !SOURCE_CODE.test(path));

/** Whether a file stays out also once the user has committed it: then "tokens" are those of a design. */
export const isSensitiveOnceCommitted = (path: string): boolean =>
  isSensitiveProjectPath(path.replace(/token/gi, 'word'));
