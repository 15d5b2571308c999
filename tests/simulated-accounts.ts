/*
 * Runs a local HTTP server that plays ChatGPT, OpenRouter and Google Drive, each under its own
 * path prefix, for tests that connect accounts. `start` returns the settings that point the
 * application to it. `confirmConnection` then plays the browser: it issues an authorization code
 * and calls the application back, and the application exchanges that code for tokens here. Issued
 * codes, tokens and keys go into one list, which is also what later requests are checked against.
 * Tests change the public fields to alter what the services answer.
 */
import { createHash, randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { SETTING } from '../base/common/setting-names';

export interface ServiceRequest {
  method: string;
  path: string;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  body: string;
}

export interface ServiceAnswer {
  status?: number;
  /** Objects are sent as JSON. */
  body?: unknown;
  type?: string;
}

export interface DriveFile {
  id: string;
  name: string;
  mimeType: string;
  content?: string | Buffer;
  trashed?: boolean;
  parents?: string[];
}

const CLIENT_ID = 'client-of-the-application';
const CLIENT_SECRET = 'secret-of-the-application';
const isRenewal = (form: URLSearchParams) => form.get('grant_type') === 'refresh_token';
/**
 * Makes one part of a JWT: JSON in base64url, so that an empty object becomes `e30`.
 */
const encode = (part: object) => Buffer.from(JSON.stringify(part)).toString('base64url');

/**
 * Simulates the external services whose accounts users can connect to the application. Records all secrets that it
 * issues, so that tests can search for them.
 */
export class SimulatedAccounts {
  readonly requests: ServiceRequest[] = [];
  readonly secrets: string[] = [];
  plan = 'plus';
  credits = 10;
  googleAccount = 'g-1';
  /**
   * Keyed by the file's ID. Tests can fill it beforehand, and uploads and deletions of the
   * application change it.
   */
  readonly files = new Map<string, DriveFile>();
  /** If true, the simulated Google never responds to requests that revoke access. */
  ignoresRevocations = false;
  /** How many seconds ChatGPT's access tokens are valid. */
  tokenLifetime = 3600;
  /** The PKCE challenges of the authorization codes that haven't been exchanged for tokens yet. */
  readonly #challenges = new Map<string, string>();
  readonly #server: Server = createServer(async (request, response) => {
    let body = '';
    for await (const chunk of request) body += chunk;
    const { pathname, searchParams } = new URL(request.url ?? '', 'http://host');
    const { method = '', headers } = request;
    const asked = { method, path: pathname, query: searchParams, headers, body };
    // Recorded before anything is decided, so rejected and unanswered requests are in the list
    // too.
    this.requests.push(asked);
    // Prompts for a ChatGPT account are passed on to the simulated models, and their answer is
    // returned as a whole once it is complete. Without a known token, the request falls through to
    // `#answer`, which responds with 401.
    if (pathname === '/chatgpt/backend-api/codex/responses' && this.#isKnown(asked)) {
      const account = String(headers['chatgpt-account-id']);
      const answer = await fetch(`${this.modelsUrl}/responses`, {
        method,
        headers: { 'Content-Type': 'application/json', 'ChatGPT-Account-ID': account },
        body,
      });
      response.writeHead(answer.status, {
        'Content-Type': answer.headers.get('Content-Type') ?? '',
      });
      response.end(await answer.text());
      return;
    }
    // Leaves the connection open without a response. It ends when the client gives up or `stop`
    // closes all connections.
    if (pathname === '/google/revoke' && this.ignoresRevocations) return;
    const { status = 200, body: answer = {}, type } = this.#answer(asked);
    response.writeHead(status, { 'Content-Type': type ?? 'application/json' });
    // File contents must arrive unchanged, and the empty body of a 204 must stay empty. Other
    // answers are serialized.
    const isPlain = typeof answer === 'string' || Buffer.isBuffer(answer);
    response.end(isPlain ? answer : JSON.stringify(answer));
  });

  /** `modelsUrl` is the address of the simulated OpenAI models, which are also used for ChatGPT accounts. */
  constructor(private readonly modelsUrl = '') {}

  async start(): Promise<Record<string, string>> {
    // Port 0 lets the system choose a free port, which is only known once the server is listening.
    this.#server.listen(0, '127.0.0.1');
    await once(this.#server, 'listening');
    const address = `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}`;
    return {
      [SETTING.codexOAuthClientId]: CLIENT_ID,
      // Uses any free port, because other tests may connect accounts at the same time.
      [SETTING.codexOAuthPort]: '0',
      [SETTING.codexOAuthIssuer]: `${address}/issuer`,
      [SETTING.chatGptUrl]: `${address}/chatgpt`,
      [SETTING.openRouterSite]: `${address}/openrouter`,
      [SETTING.googleDriveClientId]: CLIENT_ID,
      [SETTING.googleDriveClientSecret]: CLIENT_SECRET,
      [SETTING.googleSignInUrl]: `${address}/google`,
      [SETTING.googleTokenUrl]: `${address}/google`,
      [SETTING.googleApiUrl]: `${address}/google`,
    };
  }

  stop(): void {
    // `close` alone would leave open those connections that still wait for a response, such as
    // ignored revocations.
    this.#server.closeAllConnections();
    this.#server.close();
  }

  /**
   * Finds requests by the end of their path, so `/token` matches both `/issuer/oauth/token` and
   * `/google/token`.
   */
  at = (path: string) => this.requests.filter((request) => request.path.endsWith(path));

  /**
   * Allows the application to use an account, as a user does in the browser. Returns the text of the page that the user
   * sees afterwards.
   */
  async confirmConnection(address: string, answer: Record<string, string> = {}): Promise<string> {
    const query = new URL(address).searchParams;
    // The services name the return address differently. If neither parameter is present, the empty
    // address makes `URL` throw.
    const back = new URL(query.get('redirect_uri') ?? query.get('callback_url') ?? '');
    const code = this.#secret('code');
    // Must be stored before the application is called back, because the exchange of the code needs
    // it.
    this.#challenges.set(code, query.get('code_challenge') ?? '');
    const state = query.get('state');
    // `answer` comes last, so a test can add parameters or replace the code or state, for example
    // to return a wrong state. The state is left out if the application sent none.
    const given = { code, ...(state && { state }), ...answer };
    for (const [name, value] of Object.entries(given)) back.searchParams.set(name, value);
    return (await fetch(back)).text();
  }

  #secret(kind: string): string {
    const secret = `${kind}-${randomUUID()}`;
    this.secrets.push(secret);
    return secret;
  }

  /** Checks the PKCE verifier for an authorization code. Each code is only accepted once. */
  #takeCode(code: string | null, verifier: string | null): boolean {
    // The code is removed before the verifier is checked, so a failed attempt uses it up as well.
    // An unknown or used code has no challenge, which no hash equals.
    const challenge = this.#challenges.get(code ?? '');
    this.#challenges.delete(code ?? '');
    return (
      createHash('sha256')
        .update(verifier ?? '')
        .digest('base64url') === challenge
    );
  }

  /**
   * Renewals need a secret issued earlier, and don't use it up: the same refresh token works
   * repeatedly. Everything else counts as the exchange of an authorization code.
   */
  #isGranted = (form: URLSearchParams) =>
    isRenewal(form)
      ? this.secrets.includes(form.get('refresh_token') ?? '')
      : this.#takeCode(form.get('code'), form.get('code_verifier'));

  /**
   * Compares only the end of the header, because `Bearer ` precedes the secret, and in ChatGPT's
   * access tokens two JWT parts do too. A request without the header is unknown.
   */
  #isKnown = ({ headers }: ServiceRequest) =>
    this.secrets.some((secret) => headers.authorization?.endsWith(secret));

  #answer(request: ServiceRequest): ServiceAnswer {
    const { path, body } = request;
    const isKnown = this.#isKnown(request);
    // The token requests are handled before the general check for a known secret, because they
    // prove themselves through the form in their body instead.
    if (path === '/issuer/oauth/token') return this.#chatGptTokens(new URLSearchParams(body));
    if (path === '/chatgpt/backend-api/codex/models') {
      return isKnown ? { body: { models: [{ slug: 'gpt-6.1-sol' }] } } : { status: 401 };
    }
    if (path === '/openrouter/api/v1/auth/keys') {
      const { code, code_verifier } = JSON.parse(body);
      if (!this.#takeCode(code, code_verifier)) return { status: 403, body: { error: 'Bad code' } };
      return { body: { key: this.#secret('sk-or') } };
    }
    if (path === '/openrouter/api/v1/key') {
      return {
        status: isKnown ? 200 : 401,
        body: { data: { limit: null, limit_remaining: null } },
      };
    }
    if (path === '/openrouter/api/v1/credits') {
      // With a usage of 0, the whole of `credits` remains: 10 by default.
      return { body: { data: { total_credits: this.credits, total_usage: 0 } } };
    }
    if (path === '/google/token') return this.#googleTokens(new URLSearchParams(body));
    if (path === '/google/revoke') return {};
    // The paths above decide for themselves whether they need a known secret. From here on it is
    // required.
    if (!isKnown) return { status: 401, body: { error: { message: 'Sign in.' } } };
    return path.startsWith('/google/') ? this.#drive(request) : { status: 404 };
  }

  #googleTokens(form: URLSearchParams): ServiceAnswer {
    // `#isGranted` runs first, so an authorization code is used up even if the client secret is
    // wrong.
    if (!this.#isGranted(form) || form.get('client_secret') !== CLIENT_SECRET) {
      return { status: 400, body: { error: 'invalid_grant', error_description: 'Bad request' } };
    }
    // A renewal returns only a new access token, so the application has to keep its refresh token.
    // `#chatGptTokens` issues a new one each time instead.
    const refresh = isRenewal(form) ? {} : { refresh_token: this.#secret('refresh') };
    return { body: { access_token: this.#secret('access'), expires_in: 3600, ...refresh } };
  }

  /** Simulates the functions of Google Drive that agents use. */
  #drive({ method, path, query, body, headers }: ServiceRequest): ServiceAnswer {
    if (path.endsWith('/about')) {
      const emailAddress = `${this.googleAccount}@example.com`;
      return { body: { user: { permissionId: this.googleAccount, emailAddress } } };
    }
    // Metadata never includes the content, only its length, as a string.
    const view = ({ content, ...file }: DriveFile) => ({ ...file, size: String(content?.length) });
    // `/files` gives an empty ID, `/files/a` the ID `a`, and `/files/a/export` also the action
    // `export`.
    const [, id = '', action] = /\/files(?:\/([^/]+))?(?:\/(export))?$/.exec(path) ?? [];
    // The search query isn't applied: the list contains all files, including those marked as
    // trashed. Tests can check the query in `requests`.
    if (!id && method === 'GET') return { body: { files: [...this.files.values()].map(view) } };
    const file = this.files.get(decodeURIComponent(id));
    if (id && !file) return { status: 404, body: { error: { message: `File not found: ${id}.` } } };
    if (method === 'DELETE') {
      this.files.delete(id);
      return { status: 204, body: '' };
    }
    if (method === 'GET' && file) {
      const isContent = action === 'export' || query.get('alt') === 'media';
      return { body: isContent ? (file.content ?? '') : view(file) };
    }
    // A multipart upload has the metadata in its first part and the content in its second. Text
    // before the first boundary is skipped. A plain JSON body gets an empty head, so that
    // `afterHead` can treat both alike, and has no second part.
    const parts = /boundary=(.+)$/.exec(headers['content-type'] ?? '');
    const [, first = '', second] = parts ? body.split(`--${parts[1]}`) : ['', `\r\n\r\n${body}`];
    // A part's head ends with an empty line, whose four characters are skipped.
    const afterHead = (part: string) => part.slice(part.indexOf('\r\n\r\n') + 4);
    // Later entries win: the sent metadata overrides the existing file, and fields that aren't
    // sent stay as they were. The line break removed from the content belongs to the boundary.
    // With two files stored, a new one gets the ID `new-2`.
    const changed: DriveFile = {
      ...(file ?? { id: `new-${this.files.size}`, name: '', mimeType: '' }),
      ...JSON.parse(afterHead(first)),
      ...(second && { content: afterHead(second).replace(/\r\n$/, '') }),
    };
    this.files.set(changed.id, changed);
    return { body: view(changed) };
  }

  #chatGptTokens(form: URLSearchParams): ServiceAnswer {
    // Unlike Google's exchange, this one checks the client ID and needs no client secret.
    if (!this.#isGranted(form) || form.get('client_id') !== CLIENT_ID) return { status: 400 };
    const claims = { chatgpt_plan_type: this.plan, chatgpt_account_id: 'chatgpt-account-7890' };
    // The application can read the plan and the account ID from this middle part of the token. The
    // random secret takes the place of the signature, which lets `#isKnown` recognize the token.
    const payload = encode({ 'https://api.openai.com/auth': claims });
    return {
      body: {
        access_token: `${encode({})}.${payload}.${this.#secret('access')}`,
        refresh_token: this.#secret('refresh'),
        expires_in: this.tokenLifetime,
      },
    };
  }
}
