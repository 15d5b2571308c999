/*
 * Signs a user in to ChatGPT through the browser, stores the resulting credential for each
 * account, and reports a redacted status. `connect` gives the pending sign-ins the steps of one
 * attempt: listen for the callback, build the page's URL, then exchange the code and store the
 * credential. `disconnect` and `cancel` stop an attempt through the same `PendingSignIns` object.
 * Every status that callers receive passes through the redaction function.
 */
import type {
  CodexOAuthCredential,
  CodexOAuthStore,
} from 'vostrel-sidecar-runtime/services/codex-oauth-store';
import { extractCodexPlanType } from 'vostrel-sidecar-runtime/services/codex-oauth-tokens';
import { getAccountServiceUrl } from '../../../base/common/account-services';
import { type Environment, SETTING } from '../../../base/common/setting-names';
import type { CodexOAuthStatus } from '../../shared/channels/credentials';
import { CODEX_PAID_PLAN_REQUIRED } from '../../shared/user-messages';
import { PendingSignIns } from '../sign-in/pending-sign-ins';
import { createRandomToken, pkceChallenge } from '../sign-in/pkce';
import {
  buildCodexAuthorizeUrl,
  CODEX_OAUTH_PORT,
  type CodexOAuthClient,
  exchangeCodexCode,
  isFreePlan,
  startCodexOAuthCallbackServer,
} from './codex-oauth-protocol';

const SHOWN_DIGITS = 4;
/**
 * An ID of seven characters still hides three of them: `abcdefg` is shown as `•••defg`. Shorter
 * IDs are replaced by a general label.
 */
const SHORTEST_SHOWN_ID = 7;

const redactAccountId = (id: string): string =>
  id.length < SHORTEST_SHOWN_ID
    ? 'ChatGPT account'
    : `ChatGPT account •••${id.slice(-SHOWN_DIGITS)}`;

/** Returns what the window may know about a ChatGPT sign-in: no tokens, and only the end of the account ID. */
export function redactedCodexOAuthStatus(
  credential: CodexOAuthCredential | null,
): CodexOAuthStatus {
  if (!credential) return { connected: false, accountLabel: null, planType: null, expiresAt: null };
  const planType = extractCodexPlanType(credential.access);
  // A free plan still counts as connected here, but carries an error. For other plans the spread
  // value is `false`, which adds no property.
  return {
    connected: true,
    ...(isFreePlan(planType) && { connectionError: CODEX_PAID_PLAN_REQUIRED }),
    accountLabel: redactAccountId(credential.accountId),
    planType,
    expiresAt: credential.expires,
  };
}

export const NO_CHATGPT_ACCOUNT = redactedCodexOAuthStatus(null);

/** Connects the user's own ChatGPT account, which then pays for the agents' work. */
export class CodexOAuthService {
  private readonly signIns: PendingSignIns<CodexOAuthStatus>;

  constructor(
    private readonly store: Pick<CodexOAuthStore, 'read' | 'replaceFromLogin' | 'clear'>,
    openUrl: (url: string) => Promise<void>,
    private readonly env: Environment,
  ) {
    this.signIns = new PendingSignIns('Codex OAuth', openUrl);
  }

  async status(accountId: string): Promise<CodexOAuthStatus> {
    return redactedCodexOAuthStatus(await this.store.read(accountId));
  }

  async connect(accountId: string): Promise<CodexOAuthStatus> {
    // Checked first, so that a missing client ID rejects before a listener or a page is opened.
    const client = this.client();
    // A blank setting counts as unset, because the trimmed empty string falls through to the
    // default port.
    const port = Number(this.env[SETTING.codexOAuthPort]?.trim() || CODEX_OAUTH_PORT);
    return this.signIns.connect(accountId, () => {
      // The verifier and state are created once for each attempt and shared by the functions
      // below. The page gets only the verifier's challenge, and the exchange later presents the
      // verifier itself, so both must come from the same attempt.
      const verifier = createRandomToken();
      const state = createRandomToken();
      return {
        listen: () => startCodexOAuthCallbackServer(state, port),
        authorizeUrl: (redirectUri) =>
          buildCodexAuthorizeUrl(client, redirectUri, pkceChallenge(verifier), state),
        complete: async (code, redirectUri, assertWanted) => {
          const credential = await exchangeCodexCode(client, code, redirectUri, verifier);
          // The user may have cancelled while the code was being exchanged. This throws in that
          // case, and must stay between the exchange and the store, or a disconnected account
          // would be connected again.
          assertWanted();
          await this.store.replaceFromLogin(accountId, credential);
          return redactedCodexOAuthStatus(credential);
        },
      };
    });
  }

  async disconnect(accountId: string): Promise<CodexOAuthStatus> {
    // Cancelling comes first, so that a pending sign-in can't store a new credential after the old
    // one has been cleared.
    this.cancel(accountId);
    await this.store.clear(accountId);
    return this.status(accountId);
  }

  /** Cancels a sign-in that is still waiting for the browser. */
  cancel = (accountId: string): void => this.signIns.cancel(accountId);

  private client(): CodexOAuthClient {
    const clientId = this.env[SETTING.codexOAuthClientId]?.trim();
    if (!clientId) {
      throw new Error(
        `Signing in with ChatGPT is not available, because ${SETTING.codexOAuthClientId} is not set in this build.`,
      );
    }
    return { issuer: getAccountServiceUrl('codexOAuthIssuer', this.env), clientId };
  }
}
