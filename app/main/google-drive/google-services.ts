/*
 * Takes the OAuth client and the service URLs for Google Drive from an environment object. The
 * client lookup yields null when half of the pair is missing, and a stricter variant turns that
 * null into an error, so a caller can either test for a client or insist on one.
 */
import { getAccountServiceUrl } from '../../../base/common/account-services';
import { type Environment, SETTING } from '../../../base/common/setting-names';

/** The OAuth scope for reading and changing all files in the user's Google Drive. */
export const GOOGLE_DRIVE_SCOPE = 'https://www.googleapis.com/auth/drive';

export interface GoogleOAuthClient {
  clientId: string;
  clientSecret: string;
}

/**
 * The named setting wins, and an empty one falls through to the plain variable. A value of only
 * spaces is trimmed to nothing, which `readGoogleOAuthClient` treats as missing.
 */
export const resolveGoogleDriveClientId = (env: Environment): string =>
  (env[SETTING.googleDriveClientId] || env.GOOGLE_DRIVE_OAUTH_CLIENT_ID || '').trim();

export const resolveGoogleDriveClientSecret = (env: Environment): string =>
  (env[SETTING.googleDriveClientSecret] || env.GOOGLE_DRIVE_OAUTH_CLIENT_SECRET || '').trim();

/** Returns the OAuth client of this build, or null if its ID or secret is missing. */
export function readGoogleOAuthClient(env: Environment): GoogleOAuthClient | null {
  const clientId = resolveGoogleDriveClientId(env);
  const clientSecret = resolveGoogleDriveClientSecret(env);
  return clientId && clientSecret ? { clientId, clientSecret } : null;
}

export function requireGoogleOAuthClient(env: Environment): GoogleOAuthClient {
  const client = readGoogleOAuthClient(env);
  if (!client) throw new Error('Google Drive OAuth client ID and secret are not configured');
  return client;
}

export const getGoogleUrls = (env: Environment) => {
  // Revoking shares the token base and uploads share the API base, so three configured bases give
  // five URLs.
  const tokens = getAccountServiceUrl('googleTokenUrl', env);
  const api = getAccountServiceUrl('googleApiUrl', env);
  return {
    signIn: `${getAccountServiceUrl('googleSignInUrl', env)}/o/oauth2/v2/auth`,
    token: `${tokens}/token`,
    revoke: `${tokens}/revoke`,
    drive: `${api}/drive/v3`,
    upload: `${api}/upload/drive/v3`,
  };
};
