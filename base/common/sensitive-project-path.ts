const HARMLESS = /\.env\.(?:example|sample|template)$/i;
const SENSITIVE_FOLDERS =
  /^(?:\.env|\.aws|\.gnupg|credentials?|secrets?|tokens?|id_rsa|id_ed25519)$/i;

export const SENSITIVE_STAGED_PATH_PATTERNS: readonly RegExp[] = [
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

/** Whether a file of a project may hold a secret, by its path in the checkout. */
export function isSensitiveProjectPath(path: string): boolean {
  const plain = path.replaceAll('\\', '/');
  if (HARMLESS.test(plain)) return false;
  const folders = plain.split('/').slice(0, -1);
  return (
    folders.some((name) => SENSITIVE_FOLDERS.test(name)) ||
    SENSITIVE_STAGED_PATH_PATTERNS.some((pattern) => pattern.test(plain))
  );
}
