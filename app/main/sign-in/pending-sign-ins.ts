import type { CallbackServer } from './authorization-callback';

/** The steps that connect an account with one service, from opening the browser to saving the account. */
export interface SignInAttempt<Status> {
  listen(): Promise<CallbackServer>;
  authorizeUrl(redirectUri: string): string;
  /**
   * Saves the connected account. Implementations must call `assertWanted` after each `await`, so that a canceled
   * sign-in isn't saved.
   */
  complete(code: string, redirectUri: string, assertWanted: () => void): Promise<Status>;
}

class PendingSignIn<Status> {
  result!: Promise<Status>;
  authorizeUrl: string | null = null;
  private server: CallbackServer | null = null;
  private isCancelled = false;

  constructor(private readonly signIn: string) {}

  assertWanted = (): void => {
    if (this.isCancelled) throw new Error(`${this.signIn} connection was cancelled`);
  };

  cancel = (): void => {
    this.isCancelled = true;
    this.server?.close();
  };

  async run(attempt: SignInAttempt<Status>, openUrl: (url: string) => Promise<void>) {
    this.server = await attempt.listen();
    const { redirectUri, waitForCallback, close } = this.server;
    try {
      this.assertWanted();
      this.authorizeUrl = attempt.authorizeUrl(redirectUri);
      await openUrl(this.authorizeUrl);
      this.assertWanted();
      const callback = await waitForCallback;
      this.assertWanted();
      if ('error' in callback) throw new Error(callback.error);
      const status = await attempt.complete(callback.code, redirectUri, this.assertWanted);
      this.assertWanted();
      return status;
    } finally {
      close();
    }
  }
}

/**
 * Manages the sign-ins to one service, such as OpenRouter, that the user has to complete in the browser. If `connect`
 * is called again for the same account during a sign-in, it opens the same page again and returns the same result.
 */
export class PendingSignIns<Status> {
  private readonly pending = new Map<string, PendingSignIn<Status>>();

  constructor(
    private readonly signIn: string,
    private readonly openUrl: (url: string) => Promise<void>,
  ) {}

  connect(accountId: string, createAttempt: () => SignInAttempt<Status>): Promise<Status> {
    const pendingSignIn = this.pending.get(accountId);
    if (pendingSignIn) {
      if (pendingSignIn.authorizeUrl)
        this.openUrl(pendingSignIn.authorizeUrl).catch(pendingSignIn.cancel);
      return pendingSignIn.result;
    }
    const started = new PendingSignIn<Status>(this.signIn);
    this.pending.set(accountId, started);
    started.result = started.run(createAttempt(), this.openUrl).finally(() => {
      if (this.pending.get(accountId) === started) this.pending.delete(accountId);
    });
    return started.result;
  }

  cancel(accountId: string): void {
    const pendingSignIn = this.pending.get(accountId);
    this.pending.delete(accountId);
    pendingSignIn?.cancel();
  }
}
