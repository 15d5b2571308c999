import type { GitHubDeviceApproval } from './github';

/**
 * Returns the address of GitHub's page for approving a device. For safety, never send the user to any other address.
 */
export const getGitHubDeviceActivationUrl = (githubHost: string) =>
  `https://${githubHost}/login/device`;

const USER_CODE = /^[A-Za-z0-9-]{4,32}$/;
const LONGEST_WAIT_SECONDS = 600;

/** Returns the value if it is a valid device approval that leads to GitHub's own page, and null otherwise. */
export function parseGitHubDeviceApproval(
  value: unknown,
  githubHost: string,
): GitHubDeviceApproval | null {
  if (typeof value !== 'object' || value === null) return null;
  const { userCode, verificationUrl, expiresIn } = value as Record<string, unknown>;
  const isValid =
    typeof userCode === 'string' &&
    USER_CODE.test(userCode) &&
    verificationUrl === getGitHubDeviceActivationUrl(githubHost) &&
    typeof expiresIn === 'number' &&
    expiresIn > 0 &&
    expiresIn <= LONGEST_WAIT_SECONDS;
  return isValid ? { userCode, verificationUrl, expiresIn } : null;
}
