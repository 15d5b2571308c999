const EXAMPLE_FILE = /\.env\.(?:example|sample|template)$/i;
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

/**
 * Returns whether a file's path suggests that it contains a secret, judging by the names of the file and its folders.
 */
export function doesPathSuggestSecret(path: string): boolean {
  const plain = withSlashes(path);
  if (EXAMPLE_FILE.test(plain)) return false;
  const folders = plain.split('/').slice(0, -1);
  return folders.some((name) => SENSITIVE_FOLDERS.test(name)) || hasSecretName(path);
}

/**
 * Returns whether a project file may contain a secret, judging by its path. Such files are left out of backups, first
 * commits and chats that move to the cloud. Returns false for source code if only the name of its folder suggests a
 * secret, because the build needs the file.
 */
export const isSensitiveProjectPath = (path: string): boolean =>
  doesPathSuggestSecret(path) && (hasSecretName(path) || !SOURCE_CODE.test(path));

/**
 * Returns whether a file may contain a secret although the user has committed it. The word "token" in its path doesn't
 * count, because in committed files it usually refers to design tokens.
 */
export const couldCommittedFileContainSecrets = (path: string): boolean =>
  isSensitiveProjectPath(path.replace(/token/gi, 'word'));
