import { request } from './channel';

/** A Google account that the signed-in account has connected; its token is never part of it. */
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
  /** The application has a client id and a client secret for Google's sign-in. */
  configured: boolean;
  requiredScope: string;
  connections: ({ connected: true } & GoogleDriveConnectionMetadata)[];
}

/** The step of a sign-in that failed. */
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
      /** A sentence for the user. */
      error: string;
      errorPhase?: GoogleDriveConnectPhase;
    } & GoogleDriveStatus);

export const googleDriveChannels = {
  status: request<[], GoogleDriveAnswer>('google-drive:status', 0),
  connect: request<[], GoogleDriveAnswer>('google-drive:connect', 0),
  /** Without an id, every connected Google account goes. */
  disconnect: request<[googleAccountId?: string], GoogleDriveAnswer>('google-drive:disconnect', 1),
};
