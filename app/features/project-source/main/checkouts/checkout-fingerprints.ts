import { createHash } from 'node:crypto';

/**
 * Hashes by which the cloud service recognizes a repository on different computers. The hashed texts must never change,
 * because they would no longer match the stored hashes.
 */
export interface CheckoutFingerprints {
  git_remote_fingerprint: string;
  git_root_fingerprint: string;
}

export const sha256Hex = (text: string): string =>
  `sha256:${createHash('sha256').update(text).digest('hex')}`;

export const createLocalCheckoutFingerprints = (folderPath: string): CheckoutFingerprints => ({
  git_remote_fingerprint: sha256Hex(`local:${folderPath}`),
  git_root_fingerprint: sha256Hex(`local-root:${folderPath}`),
});

/** Returns the fingerprints by which the cloud service recognizes a checkout whose origin isn't on GitHub. */
export function createNonGitHubCheckoutFingerprints(
  folderPath: string,
  originUrl: string,
): CheckoutFingerprints {
  const url = originUrl.trim().toLowerCase();
  return {
    git_remote_fingerprint: sha256Hex(`unsupported:${url}`),
    git_root_fingerprint: sha256Hex(`${folderPath}\n${url}`),
  };
}

/** Returns the fingerprint of a GitHub repository, regardless of upper and lower case in its name. */
export const createRepositoryFingerprint = (host: string, fullName: string): string =>
  sha256Hex(`${host}/${fullName.toLowerCase()}`);

export const createGitHubCheckoutFingerprints = (
  folderPath: string,
  commonGitFolder: string,
  host: string,
  fullName: string,
): CheckoutFingerprints => ({
  git_remote_fingerprint: createRepositoryFingerprint(host, fullName),
  git_root_fingerprint: sha256Hex(
    `${folderPath}\n${commonGitFolder}\n${host}/${fullName.toLowerCase()}`,
  ),
});
