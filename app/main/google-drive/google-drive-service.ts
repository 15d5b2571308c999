import type {
  GoogleDriveConnection,
  GoogleDriveError,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/google_drive';
import { isRecord } from '../../../base/common/is-record';
import { getErrorMessage } from '../../../base/common/message-of';
import { getTextOrNull, hasText } from '../../../base/common/non-empty-text';
import type { Environment } from '../../../base/common/setting-names';
import type { GoogleDriveStatus } from '../../shared/channels/google-drive';
import { getExpiryTime, revokeGoogleDriveToken } from './complete-google-drive-oauth';
import {
  GoogleDriveConnectPhaseError,
  getErrorClassName,
  logGoogleDriveConnectPhase,
} from './connect-phases';
import { DRIVE_OPERATIONS } from './drive-operations';
import { assertNotCancelled, createDriveApiClient, type DriveRequests } from './drive-requests';
import type {
  GoogleDriveCredential,
  GoogleDriveCredentialStore,
} from './google-drive-credential-store';
import {
  GOOGLE_DRIVE_SCOPE,
  getGoogleUrls,
  readGoogleOAuthClient,
  requireGoogleOAuthClient,
} from './google-services';
import { runGoogleDriveOAuth } from './run-google-drive-oauth';

/** An access token is renewed if it expires within this time. */
const TOKEN_MARGIN_MS = 60_000;

export interface GoogleDriveServiceOptions {
  store: Pick<
    GoogleDriveCredentialStore,
    'listMetadata' | 'getCredential' | 'saveCredential' | 'deleteCredential'
  >;
  getVostrelAccountId: () => string | null;
  env: Environment;
  openUrl: (url: string) => Promise<void>;
}

/**
 * The Vostrel account and the Google account for which the user has allowed a Google Drive call. The call must not use
 * any others.
 */
export interface ApprovedAccount {
  vostrelAccountId: string;
  googleAccountId: string;
}

export interface DriveCall {
  signal: AbortSignal;
  /** The account that the user has allowed this call to use. Undefined if no permission is needed. */
  approved?: ApprovedAccount;
}

/** What the user sees about a Google Drive call before allowing it. */
export interface ApprovalContext extends ApprovedAccount {
  googleAccountEmail: string;
  displayName: string;
  fileId: string;
  fileName: string;
}

/** The error code of a call that failed because the account has changed since the user allowed the call. */
export const ACCOUNT_CHANGED = 'google_drive_account_changed';

class DriveFailure extends Error {
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

const NO_CONNECTION: GoogleDriveConnection = {
  connected: false,
  googleAccountId: '',
  googleAccountEmail: '',
  displayName: '',
  avatarUrl: '',
  grantedScopes: [],
  connectedAt: '',
  updatedAt: '',
};

/** Manages the user's connections to Google Drive, and carries out the agents' calls. */
export class GoogleDriveService {
  /** Google access tokens. The key combines the Vostrel account and the Google account. */
  private readonly accessTokens = new Map<string, { accessToken: string; expiresAt: number }>();

  constructor(private readonly options: GoogleDriveServiceOptions) {}

  get configured(): boolean {
    return readGoogleOAuthClient(this.options.env) !== null;
  }

  async status(): Promise<GoogleDriveStatus> {
    const connections = await this.options.store.listMetadata(this.requireAccount());
    return {
      configured: this.configured,
      requiredScope: GOOGLE_DRIVE_SCOPE,
      connections: connections.map((metadata) => ({ connected: true, ...metadata })),
    };
  }

  /**
   * Connects a Google account to the Vostrel account that is signed in now, even if the user signs in to another
   * Vostrel account before the connection is finished.
   */
  async connect(): Promise<GoogleDriveStatus> {
    const accountId = this.requireAccount();
    const { env, openUrl } = this.options;
    const client = requireGoogleOAuthClient(env);
    const { accessToken, expiresAt, credential } = await runGoogleDriveOAuth({
      client,
      env,
      openUrl,
      onCredentialReady: ({ credential }) => this.save(accountId, credential),
    });
    const key = tokenKey(accountId, credential.googleAccountId);
    this.accessTokens.set(key, { accessToken, expiresAt });
    return this.status();
  }

  /** Removes the connection to the given Google account, or all connections if no ID is given. */
  async disconnect(googleAccountId?: string): Promise<GoogleDriveStatus> {
    const { store, env } = this.options;
    const accountId = this.requireAccount();
    const ids = googleAccountId
      ? [googleAccountId]
      : (await store.listMetadata(accountId)).map((metadata) => metadata.googleAccountId);
    for (const id of ids) {
      const target = await store.getCredential(accountId, id);
      if (!target) continue;
      // Ignores a failure, so that the connection is deleted from this computer even if Google doesn't revoke the
      // token.
      await revokeGoogleDriveToken(target.refreshToken, env).catch(() => false);
      await store.deleteCredential(accountId, target.googleAccountId);
      this.accessTokens.delete(tokenKey(accountId, target.googleAccountId));
    }
    return this.status();
  }

  /** Forgets the access tokens of the given Vostrel account, or of all accounts. */
  clearAccessTokens(accountId: string | null): void {
    for (const key of Array.from(this.accessTokens.keys())) {
      if (!accountId || key.startsWith(tokenKey(accountId, ''))) this.accessTokens.delete(key);
    }
  }

  /**
   * Returns what a permission prompt for a Google Drive call shows: the Google account, and the name of the file that
   * the call uses. Fails if the account isn't connected, or if the file doesn't exist.
   */
  async approvalContext(
    googleAccountId: string,
    fileId: string,
    { signal }: DriveCall,
  ): Promise<ApprovalContext> {
    const { accountId, credential, drive } = await this.withConnection(googleAccountId, { signal });
    const { googleAccountEmail, displayName } = credential;
    const file = fileId
      ? await drive.driveJson(`/files/${encodeURIComponent(fileId)}`, {
          query: { fields: 'id,name' },
        })
      : {};
    return {
      vostrelAccountId: accountId,
      googleAccountId: credential.googleAccountId,
      googleAccountEmail,
      displayName,
      fileId: getTextOrNull(file.id) ?? fileId,
      fileName: getTextOrNull(file.name) ?? '',
    };
  }

  readonly list = this.createMethod(DRIVE_OPERATIONS.list);
  readonly search = this.createMethod(DRIVE_OPERATIONS.search);
  readonly read = this.createMethod(DRIVE_OPERATIONS.read);
  readonly create = this.createMethod(DRIVE_OPERATIONS.create);
  readonly update = this.createMethod(DRIVE_OPERATIONS.update);
  readonly move = this.createMethod(DRIVE_OPERATIONS.move);
  readonly delete = this.createMethod(DRIVE_OPERATIONS.delete);

  private createMethod<Params extends { googleAccountId: string }, Fields>({
    run,
    createEmptyFields,
  }: {
    run: (drive: DriveRequests, params: Params) => Promise<Fields>;
    createEmptyFields: (params: Params) => Fields;
  }) {
    return async (params: Params, call: DriveCall) => {
      try {
        const { credential, drive } = await this.withConnection(params.googleAccountId, call);
        const { refreshToken: _, ...metadata } = credential;
        const fields = await run(drive, params);
        const connection: GoogleDriveConnection = { connected: true, ...metadata };
        return { ...fields, success: true, error: undefined, connection };
      } catch (failure) {
        const code = failure instanceof DriveFailure ? failure.code : 'google_drive_error';
        const error: GoogleDriveError = { code, message: getErrorMessage(failure) };
        return { ...createEmptyFields(params), success: false, error, connection: NO_CONNECTION };
      }
    };
  }

  private async withConnection(googleAccountId: string, { signal, approved }: DriveCall) {
    assertNotCancelled(signal);
    const accountId = this.requireAccount();
    const changed = () =>
      new DriveFailure(
        ACCOUNT_CHANGED,
        'The Google Drive account has changed since the user allowed this action. Call this tool again to ask the user for permission.',
      );
    if (approved && approved.vostrelAccountId !== accountId) throw changed();
    const credential = await this.options.store.getCredential(accountId, googleAccountId);
    if (!credential) {
      const message = 'Connect Google Drive in desktop settings first.';
      throw new DriveFailure('google_drive_not_connected', message);
    }
    if (approved && approved.googleAccountId !== credential.googleAccountId) throw changed();
    const accessToken = await this.ensureAccessToken(accountId, credential, signal);
    assertNotCancelled(signal);
    const drive = createDriveApiClient(this.options.env, accessToken, signal);
    return { accountId, credential, drive };
  }

  private async ensureAccessToken(
    accountId: string,
    { googleAccountId, refreshToken }: GoogleDriveCredential,
    signal: AbortSignal,
  ): Promise<string> {
    assertNotCancelled(signal);
    const key = tokenKey(accountId, googleAccountId);
    const cachedToken = this.accessTokens.get(key);
    if (cachedToken && cachedToken.expiresAt > Date.now() + TOKEN_MARGIN_MS)
      return cachedToken.accessToken;
    const { env } = this.options;
    const { clientId, clientSecret } = requireGoogleOAuthClient(env);
    const response = await fetch(getGoogleUrls(env).token, {
      method: 'POST',
      headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
      body: new URLSearchParams({
        client_id: clientId,
        client_secret: clientSecret,
        grant_type: 'refresh_token',
        refresh_token: refreshToken,
      }),
      signal,
    }).catch((error) => {
      assertNotCancelled(signal);
      throw error;
    });
    const body: unknown = await response.json();
    const tokens = isRecord(body) ? body : {};
    if (!response.ok || tokens.error || !hasText(tokens.access_token)) {
      const reason = getTextOrNull(tokens.error_description) ?? getTextOrNull(tokens.error);
      throw new Error(reason ?? 'Google Drive token refresh failed');
    }
    const newToken = {
      accessToken: tokens.access_token,
      expiresAt: getExpiryTime(tokens.expires_in),
    };
    this.accessTokens.set(key, newToken);
    return newToken.accessToken;
  }

  private async save(accountId: string, credential: GoogleDriveCredential): Promise<void> {
    const phase = 'credential_persistence';
    try {
      const saved = await this.options.store.saveCredential(accountId, credential);
      logGoogleDriveConnectPhase(phase, 'success', {
        googleAccountIdPresent: saved.googleAccountId !== '',
        grantedScopeCount: saved.grantedScopes.length,
      });
    } catch (cause) {
      const errorName = getErrorClassName(cause);
      logGoogleDriveConnectPhase(phase, 'failure', { reason: 'write_failed', errorName });
      const safeReason = 'The local credential file could not be written.';
      throw new GoogleDriveConnectPhaseError(phase, { safeReason, cause });
    }
  }

  private requireAccount(): string {
    const accountId = this.options.getVostrelAccountId()?.trim();
    if (!accountId) throw new Error('Authentication required');
    return accountId;
  }
}

const tokenKey = (accountId: string, googleAccountId: string) => `${accountId}:${googleAccountId}`;
