import { getErrorMessage } from '../../../base/common/message-of';
import { authReturnPage } from './auth-return-page';
import { CALLBACK_HOST, type LoopbackReply, startLoopbackListener } from './loopback-listener';

/** The result of an authorization: a code if the user has agreed, and otherwise the service's error. */
export type AuthorizationCallback = { code: string } | { error: string };

export interface CallbackServer {
  redirectUri: string;
  waitForCallback: Promise<AuthorizationCallback>;
  /** Stops the server. `waitForCallback` rejects if no callback has arrived yet. */
  close(): void;
}

export interface CallbackServerOptions {
  /** The name of the sign-in method in messages, for example "OpenRouter OAuth". */
  signIn: string;
  /**
   * The name of the service, such as "ChatGPT". It is shown on the page that the browser displays after the
   * authorization.
   */
  service: string;
  refusal: string;
  path: string;
  /**
   * The port of the callback address "http://localhost:PORT" that is registered with the service. By default, any free
   * port is used.
   */
  registeredPort?: number;
  timeoutMs: number;
  expectedState?: string;
}

function startError({ signIn, registeredPort: port }: CallbackServerOptions, code?: string): Error {
  if (code === 'EADDRINUSE' && port) {
    return new Error(
      `${signIn} requires the registered localhost:${port} callback port, but it is already in use.`,
    );
  }
  if (code === 'EACCES' || code === 'EPERM') {
    const address = port ? `localhost:${port}` : 'localhost';
    return new Error(`${signIn} could not bind its ${address} callback listener.`);
  }
  return new Error(`${signIn} callback listener could not start.`);
}

/**
 * Starts a server that receives the browser's callback from a service that the user connects. Other requests get an
 * error page, and the server keeps waiting.
 */
export async function startAuthorizationCallbackServer(
  options: CallbackServerOptions,
): Promise<CallbackServer> {
  const { signIn, service, refusal, path, registeredPort, timeoutMs, expectedState } = options;
  let resolve: (callback: AuthorizationCallback) => void = () => {};
  let reject: (error: Error) => void = () => {};
  const waitForCallback = new Promise<AuthorizationCallback>((onCallback, onFailure) => {
    resolve = onCallback;
    reject = onFailure;
  });
  // Prevents an unhandled rejection if the caller stops before it awaits the result.
  waitForCallback.catch(() => {});

  const failed = (status: number, message: string): LoopbackReply => ({
    status,
    body: authReturnPage({ title: `${service} was not connected`, message }),
  });
  const listener = await startLoopbackListener({
    path,
    ...(registeredPort && { host: 'localhost', port: registeredPort }),
    timeoutMs,
    onTimeout: () => reject(new Error(`${signIn} callback timed out`)),
    createErrorResponse: (reason) =>
      reason === 'address' ? failed(400, 'Invalid callback URL.') : failed(404, 'Not found.'),
    createResponse(query) {
      if (expectedState !== undefined && query.get('state') !== expectedState) {
        return failed(400, 'This sign-in callback is not current.');
      }
      const code = query.get('code');
      const error = query.get('error');
      if (error) {
        resolve({ error: query.get('error_description') || error });
        return failed(400, `${refusal} Return to Vostrel.`);
      }
      if (!code) {
        const message = 'The authorization code is missing. Try connecting again in Vostrel.';
        return failed(400, message);
      }
      resolve({ code });
      const title = `${service} authorization received`;
      const message = 'Return to Vostrel to finish connecting your account.';
      return { status: 200, body: authReturnPage({ title, message, autoOpen: true }) };
    },
  }).catch((error: NodeJS.ErrnoException) => {
    console.warn(`[sign-in] ${signIn} cannot listen for its callback:`, getErrorMessage(error));
    throw startError(options, error.code);
  });

  const host = registeredPort ? 'localhost' : CALLBACK_HOST;
  return {
    redirectUri: `http://${host}:${listener.port}${path}`,
    waitForCallback,
    close() {
      listener.close();
      reject(new Error(`${signIn} callback listener closed`));
    },
  };
}
