/*
 * Runs the repository commands that agents send as tool calls, and makes sure that a repeated call
 * doesn't run its command again. `invoke` checks the call, looks it up among the remembered
 * invocations and otherwise starts `run`, which connects through the base class and hands the
 * command line to the managed or the GitHub implementation. Requests from the base class to the
 * cloud go through askAsRuntime, which first checks that the runtime's proof matches the payload.
 * Once a command has started, its errors become results with a status instead of rejections.
 * Remembered invocations last until their command is released or the host is disposed.
 */
import { isRecord } from '../../base/common/is-record';
import { hasText } from '../../base/common/non-empty-text';
import { sendToCloud } from '../../base/node/cloud-request';
import { GitUnanswered, resolvedGitPath, runGitCommand } from '../../base/node/git';
import type { RepositoryRuntimeProofResponse } from '../proto/generated/vostrel/local_runtime';
import type { RepositoryInvocationResult } from './command-line-result';
import { getRepositoryCommandHelpIfRequested, runManaged } from './managed/command-line';
import { RepositoryFailure } from './repository-failure';
import {
  getCommandKey,
  RepositoryHost,
  type RepositoryHostOptions,
  type RepositoryPayload,
  type RepositoryRequest,
} from './repository-host';
import { repositoryInput } from './repository-input';
import type { RequestFromCloud } from './repository-session';

type RuntimeProof = Pick<
  RepositoryRuntimeProofResponse,
  'proof' | 'runtimeId' | 'runtimeGeneration' | 'processEpoch'
>;

/**
 * The omitted options are supplied by the constructor of ActorRepositoryHost.
 */
interface ActorRepositoryHostOptions
  extends Omit<RepositoryHostOptions, 'backendCall' | 'gitPath' | 'runGit'> {
  apiBaseUrl: string;
  getAccessToken: () => Promise<string | null>;
  getRuntimeProof: () => Promise<RuntimeProof | null>;
}

export interface ToolCallPayload extends RepositoryPayload {
  args?: unknown;
  /** Identifies the tool call. If the same call arrives several times, its command runs only once. */
  invocation_key?: string;
}

/**
 * `owner` is the key of the command, by which releaseCommand finds its invocations. `line` holds
 * the arguments as JSON, to notice a call that returns with different ones. `result` doesn't
 * reject, because resultOf has already converted any error.
 */
interface Invocation {
  owner: string;
  line: string;
  result: Promise<RepositoryInvocationResult>;
}

/**
 * When the limit is reached, new calls are refused and old ones are kept. Dropping an old one
 * would let its command run a second time.
 */
const MOST_INVOCATIONS = 2048;
const CLOUD_TIMEOUT_MS = 45_000;

/**
 * Uses a different error class if git reported a spawn error than if it ran and ended with a
 * non-zero code, so that callers can tell the two apart.
 */
async function runGit(folder: string, args: readonly string[]): Promise<string> {
  const { code, stdout, spawnError } = await runGitCommand(args, folder);
  if (code === 0) return stdout;
  const Failure = spawnError ? GitUnanswered : Error;
  throw new Failure('The bound checkout could not be read.');
}

/** Converts an error code of the cloud service to an error that tells the agent what to do. */
function refusalOf(code: unknown): RepositoryFailure {
  switch (code) {
    case 'GITHUB_CONNECTION_REQUIRED':
    case 'CONNECTION_REQUIRED': {
      const message =
        'Connect the host GitHub App before retrying. To do this, ask the user to connect GitHub in Settings > Code Backup. Until then, use gh in project_shell with the user’s sign-in.';
      return new RepositoryFailure('CONNECTION_REQUIRED', message);
    }
    case 'ACCESS_DENIED': {
      const message = 'The current repository request is not authorized.';
      return new RepositoryFailure('ACCESS_DENIED', message);
    }
    case 'REPOSITORY_UNAVAILABLE': {
      const message =
        'Vostrel can’t access a repository for this project yet. If the project uses Vostrel Git, run “pr create” to create the repository. If it uses GitHub, ask the user to select “Sync GitHub”, or to allow access in Settings > Code Backup > Manage repositories.';
      return new RepositoryFailure('REPOSITORY_UNAVAILABLE', message);
    }
    // Also reached with `false` or undefined, when the response has no readable error code.
    default: {
      const message = 'Repository authority is no longer available.';
      return new RepositoryFailure('EXECUTION_UNAVAILABLE', message);
    }
  }
}

const askAsRuntime =
  ({ apiBaseUrl, getAccessToken, getRuntimeProof }: ActorRepositoryHostOptions) =>
  (payload: RepositoryPayload, { conversationId }: RepositoryRequest): RequestFromCloud =>
  async (phase, fields) => {
    const { origin_runtime_id, runtime_generation, process_epoch } = payload;
    const { command_id, assistant_message_id } = payload;
    // Both are fetched anew for each request, so a session that lives long doesn't keep using old
    // credentials.
    const [accessToken, proof] = await Promise.all([getAccessToken(), getRuntimeProof()]);
    // The proof must belong to the same runtime, generation and process as the payload. If the
    // payload names generation 2 and the runtime is now at 3, nothing is sent.
    const isCurrent =
      hasText(accessToken) &&
      hasText(proof?.proof) &&
      proof.runtimeId === origin_runtime_id &&
      proof.runtimeGeneration === runtime_generation &&
      proof.processEpoch === process_epoch;
    if (!isCurrent) {
      const message = 'The trusted runtime credential is unavailable.';
      throw new RepositoryFailure('AUTHENTICATION_REQUIRED', message);
    }
    // Encoding keeps the ID within one path segment: "a/b" becomes "a%2Fb".
    const path = `/agents/sidecar/conversation-actors/${encodeURIComponent(conversationId)}/repository-session`;
    const response = await sendToCloud(apiBaseUrl, path, {
      method: 'POST',
      accessToken,
      redirect: 'error',
      timeoutMs: CLOUD_TIMEOUT_MS,
      headers: { 'X-Vostrel-Runtime-Token': proof.proof },
      body: {
        origin_runtime_id,
        runtime_generation,
        process_epoch,
        command_id,
        assistant_message_id,
        phase,
        ...fields,
      },
    });
    if (response.ok) return response.json();
    // A body that isn't JSON becomes null, so the caller gets the general refusal and not a parse
    // error. A code is expected in the form { detail: { code: 'ACCESS_DENIED' } }.
    const body: unknown = await response.json().catch(() => null);
    throw refusalOf(isRecord(body) && isRecord(body.detail) && body.detail.code);
  };

/**
 * Only a RepositoryFailure whose outcome isn't "unknown" counts as "not_started" and shows its own
 * message. Any other error may have come after a change was made, so it is reported as "unknown"
 * with a general text.
 */
function resultOf(error: unknown): RepositoryInvocationResult {
  const isKnown = error instanceof RepositoryFailure;
  const isUnknown = !isKnown || error.detail.outcome === 'unknown';
  return {
    stdout: '',
    stderr: isKnown ? error.message : 'Repository outcome is unknown; inspect before retrying.',
    exit_code: null,
    invocation_status: isUnknown ? 'unknown' : 'not_started',
  };
}

/** Lets agents run commands such as `gh pr list` for the repositories of their chats. */
export class ActorRepositoryHost extends RepositoryHost {
  private readonly invocations = new Map<string, Invocation>();

  constructor(options: ActorRepositoryHostOptions) {
    super({ ...options, backendCall: askAsRuntime(options), gitPath: resolvedGitPath, runGit });
  }

  /** Runs a command line once for each tool call. If the same call arrives again, returns the same result. */
  invoke(
    root: string,
    payload: ToolCallPayload,
    request: RepositoryRequest,
  ): Promise<RepositoryInvocationResult> {
    const input = repositoryInput(payload.args);
    const { invocation_key } = payload;
    // `invoke` isn't async, so the errors up to the start of the command are thrown directly and
    // don't arrive as a result or a rejected promise.
    if (!invocation_key) {
      throw new RepositoryFailure('INVALID_ARGUMENT', 'Tool call identity is required.');
    }
    const owner = getCommandKey(payload, request);
    // The JSON array keeps both parts apart, so the same invocation_key in two commands gives two
    // entries.
    const key = JSON.stringify([owner, invocation_key]);
    const line = JSON.stringify(payload.args);
    const previousInvocation = this.invocations.get(key);
    // The stored promise may still be pending. A repeated call then waits for the same run.
    if (previousInvocation?.line === line) return previousInvocation.result;
    if (previousInvocation)
      throw new RepositoryFailure('ACCESS_DENIED', 'The tool call arguments changed.');
    // Checked after the lookup, so repeated calls are still answered when 2048 invocations are
    // stored, and just new ones are refused.
    if (this.invocations.size >= MOST_INVOCATIONS) {
      const message = 'Repository call capacity reached; restart the host before a new turn.';
      throw new RepositoryFailure('EXECUTION_UNAVAILABLE', message);
    }
    // There is no await between the lookup and `set`, so two equal calls can't both start the
    // command.
    const result = this.run(root, payload, request, input).catch(resultOf);
    this.invocations.set(key, { owner, line, result });
    return result;
  }

  /**
   * Doesn't wait for running invocations: each one is deleted when it ends, while the base class
   * releases the command right away.
   */
  override async releaseCommand(
    payload: RepositoryPayload,
    request: RepositoryRequest,
  ): Promise<void> {
    const owner = getCommandKey(payload, request);
    for (const [key, invocation] of this.invocations) {
      // Deletes an invocation only after it has finished, because a repeated call must get the same result until then.
      if (invocation.owner === owner) invocation.result.then(() => this.invocations.delete(key));
    }
    await super.releaseCommand(payload, request);
  }

  /**
   * Forgets running invocations too. Callers that already hold their promises still get the
   * results.
   */
  override async dispose(): Promise<void> {
    this.invocations.clear();
    await super.dispose();
  }

  private async run(
    root: string,
    payload: ToolCallPayload,
    request: RepositoryRequest,
    { provider, ...line }: ReturnType<typeof repositoryInput>,
  ): Promise<RepositoryInvocationResult> {
    // Help is answered before connecting, so it needs neither a session nor credentials.
    const help = provider === 'managed' && getRepositoryCommandHelpIfRequested(line.argv);
    if (help) return help;
    const { http, adapter } = await this.connect(root, payload, request);
    // An `http` connection exists exactly when the bound repository is on GitHub. "github" without
    // one, or "managed" with one, is refused before any command runs.
    if ((provider === 'github') !== (http !== null)) {
      const message = 'The provider differs from the bound repository.';
      throw new RepositoryFailure('INVALID_ARGUMENT', message);
    }
    if (!http) return runManaged(adapter, line);
    // The token is requested only on this path, after the provider check, because managed commands
    // work through the adapter.
    const session = await this.open(root, payload, request);
    const { password: token } = await session.credential('api');
    return this.options.githubTransport.run({
      ...line,
      token,
      repository: http.session.fullName,
      workspace: root,
      gitCommonDirectory: session.commonDirectory,
      signal: request.signal,
    });
  }
}
