import { createRequestChannel } from './channel';

/** A Google account that the user has connected. Its access token is never included. */
export interface GoogleDriveConnectionMetadata {
  googleAccountId: string;
  googleAccountEmail: string;
  displayName: string;
  avatarUrl: string;
  grantedScopes: string[];
  connectedAt: string;
  updatedAt: string;
}

export interface GoogleDriveStatus {
  /** Whether the application has a client id and a client secret for signing in with Google. */
  configured: boolean;
  requiredScope: string;
  connections: ({ connected: true } & GoogleDriveConnectionMetadata)[];
}

/** The step at which connecting a Google account failed. */
export type GoogleDriveConnectPhase =
  | 'callback_receipt'
  | 'token_exchange'
  | 'refresh_token_validation'
  | 'drive_about_lookup'
  | 'credential_persistence';

export type GoogleDriveAnswer =
  | ({ success: true } & GoogleDriveStatus)
  | ({
      success: false;
      /** A message for the user. */
      error: string;
      errorPhase?: GoogleDriveConnectPhase;
    } & GoogleDriveStatus);

export const googleDriveChannels = {
  status: createRequestChannel<[], GoogleDriveAnswer>('google-drive:status', 0),
  connect: createRequestChannel<[], GoogleDriveAnswer>('google-drive:connect', 0),
  /** Disconnects one Google account, or all of them if no id is given. */
  disconnect: createRequestChannel<[googleAccountId?: string], GoogleDriveAnswer>(
    'google-drive:disconnect',
    1,
  ),
};
