import {
  type CodexOAuthCredential,
  CodexOAuthStore,
  type StoredCodexSignIn,
} from 'vostrel-sidecar-runtime/services/codex-oauth-store';
import { readCodexTokens } from 'vostrel-sidecar-runtime/services/codex-oauth-tokens';
import { getAccountServiceUrl } from '../../../base/common/account-services';
import { type Environment, SETTING } from '../../../base/common/setting-names';
import { ProviderFailure } from './provider-failure';

const RENEWAL_TIMEOUT_MS = 30_000;
/** How long a token must remain valid to be used. Otherwise, it could expire before a request arrives. */
const MARGIN_MS = 60_000;

/**
 * The ChatGPT accounts that users have connected on this desktop. The desktop connects and disconnects them, and this
 * class renews their tokens.
 */
export class ChatGptSignIns {
  readonly #store: CodexOAuthStore | null;
  /**
   * The token renewals in progress, by the `generation` of the sign-in. All turns share them, because a refresh token
   * works only once.
   */
  readonly #renewals = new Map<string, Promise<CodexOAuthCredential>>();

  constructor(
    private readonly conceal: (secret: string) => void,
    private readonly env: Environment = process.env,
  ) {
    const folder = env.VOSTREL_CODEX_OAUTH_STORE_DIR?.trim();
    this.#store = folder ? new CodexOAuthStore(folder) : null;
  }

  /**
   * Returns a valid sign-in. `refused` is an access token that ChatGPT has rejected: if the sign-in still contains this
   * token, renews it first.
   */
  async current(accountId: string, refused?: string): Promise<CodexOAuthCredential> {
    const signIn = await this.#store?.readSignIn(accountId);
    if (!signIn) throw new ProviderFailure('signed-out');
    const { credential, generation } = signIn;
    this.conceal(credential.access);
    this.conceal(credential.refresh);
    const isGood = credential.access !== refused && credential.expires > Date.now() + MARGIN_MS;
    if (isGood) return credential;
    const renewal =
      this.#renewals.get(generation) ??
      this.#renew(accountId, signIn).finally(() => this.#renewals.delete(generation));
    this.#renewals.set(generation, renewal);
    return renewal;
  }

  async #renew(
    accountId: string,
    { credential, generation }: StoredCodexSignIn,
  ): Promise<CodexOAuthCredential> {
    const response = await fetch(
      `${getAccountServiceUrl('codexOAuthIssuer', this.env)}/oauth/token`,
      {
        method: 'POST',
        headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
        body: new URLSearchParams({
          grant_type: 'refresh_token',
          refresh_token: credential.refresh,
          client_id: this.env[SETTING.codexOAuthClientId]?.trim() ?? '',
        }),
        signal: AbortSignal.timeout(RENEWAL_TIMEOUT_MS),
      },
    ).catch(() => {
      throw new ProviderFailure('unreachable');
    });
    const { status } = response;
    if (status === 429 || status >= 500) throw new ProviderFailure('overloaded', { status });
    const answer = response.ok ? await response.json().catch(() => null) : null;
    const tokens = readCodexTokens(answer, Date.now(), credential.refresh);
    if (!tokens) throw new ProviderFailure('signed-out');
    const { access, refresh, expires } = tokens;
    this.conceal(access);
    this.conceal(refresh);
    const renewed = { ...credential, access, refresh, expires };
    // Discards the renewed tokens if the user has disconnected the account or connected another one in the meantime.
    const isKept = await this.#store?.renew(accountId, { credential: renewed, generation });
    if (!isKept) throw new ProviderFailure('signed-out');
    return renewed;
  }
}
