/*
 * Signs in with a named test profile through one POST to `/auth/dev-login`. Before anything is
 * sent, `performDevLogin` checks the run mode, the profile's name and the backend's address, in
 * this order, and throws at the first that fails. The JSON it returns is typed `unknown`, so the
 * caller must check its shape.
 */
import { type Environment, SETTING } from '../../../base/common/setting-names';
import { sendToCloud } from '../../../base/node/cloud-request';
import { isLoopbackUrl } from '../../shared/loopback-url';
import { optionalTrimmed } from '../release-configuration';

const REQUEST_TIMEOUT_MS = 15_000;
const DEV_AUTH_PROFILES = ['host', 'collaborator'] as const;
export type DevAuthProfile = (typeof DEV_AUTH_PROFILES)[number];

/** Returns whether signing in without the browser is allowed, which is only the case in development and tests. */
export function isDevAuthExecutionMode(isPackaged: boolean, env: Environment = process.env) {
  // An unset run mode becomes an empty string, which isn't in the list, so the mode must be set
  // explicitly.
  return !isPackaged && ['development', 'test'].includes(env[SETTING.runMode] ?? '');
}

function assertDevAuthProfile(name: string): DevAuthProfile {
  const profile = DEV_AUTH_PROFILES.find((candidate) => candidate === name);
  if (!profile) throw new Error('Unknown local development auth profile.');
  return profile;
}

export function resolveConfiguredDevAuthProfile(
  env: Environment = process.env,
): DevAuthProfile | null {
  const name = optionalTrimmed(env.VOSTREL_DEV_AUTH_PROFILE);
  // No configured name gives null, but an unknown one throws, so a typing error isn't mistaken for
  // a missing setting.
  return name ? assertDevAuthProfile(name) : null;
}

function assertLocalApiBaseForDevLogin(apiBase: string): void {
  // Tested first, so that a malformed address gets its own message instead of the one about local
  // backends.
  if (!URL.canParse(apiBase)) {
    throw new Error('Local development login requires a valid backend URL.');
  }
  if (!isLoopbackUrl(apiBase)) {
    throw new Error('Local development login is only available against a local backend.');
  }
}

export interface DevLoginOptions {
  apiBaseUrl: string;
  isPackaged: boolean;
  env?: Environment;
  fetchImpl?: typeof fetch;
}

/** Signs in as one of the local cloud service's test users, and returns the response. */
export async function performDevLogin(
  name: string,
  { apiBaseUrl, isPackaged, env = process.env, fetchImpl = fetch }: DevLoginOptions,
): Promise<unknown> {
  if (!isDevAuthExecutionMode(isPackaged, env)) {
    throw new Error('Local development login is only available in development builds.');
  }
  const profile = assertDevAuthProfile(name);
  assertLocalApiBaseForDevLogin(apiBaseUrl);
  const response = await sendToCloud(
    apiBaseUrl,
    '/auth/dev-login',
    { method: 'POST', body: { profile }, timeoutMs: REQUEST_TIMEOUT_MS },
    fetchImpl,
  );
  if (!response.ok) {
    throw new Error(`/auth/dev-login failed: ${response.status} ${await response.text()}`);
  }
  return response.json();
}
