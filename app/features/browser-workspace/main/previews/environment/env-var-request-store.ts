/*
 * Keeps at most one open request for environment values per chat and carries the user's answer
 * into the environment files. A request enters through `present` or `hydrate`, is shown through
 * `get`, and ends when it is submitted, dismissed or cleared. An answer leaves a resumption, which
 * holds names but no values and stays until it is acknowledged. Work that writes values goes
 * through one queue, while the two maps can change during its awaits, so methods compare the
 * request again after waiting.
 */
import { randomInt } from 'node:crypto';
import { isAbsolute, relative } from 'node:path';
import type {
  RequestEnvValuesParams,
  RequestEnvValuesResult,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/tool_payloads/preview';
import { isRecord } from '../../../../../../base/common/is-record';
import { KeyedQueue } from '../../../../../../base/common/keyed-queue';
import { getErrorMessage } from '../../../../../../base/common/message-of';
import { isPathInsideRoot } from '../../../../../../base/node/file-identity';
import { removeLeftoverTemporaryFiles } from '../../../../../../base/node/verified-file';
import { emptyBrowserError } from '../../../contract/browser-url';
import type {
  DisplayedEnvRequest,
  EnvRequestAnswer,
  EnvRequestDismissal,
  EnvRequestSubmission,
  PendingEnvRequest,
  PendingEnvResumption,
} from '../../../contract/env-requests';
import { EnvFileError, resolveSecureEnvPath } from './env-file';
import { isNonEmptyTextUpTo4096Characters, MAX_VARIABLES, uniqueSpecs } from './env-request-limits';
import { mergeIntoEnvFile } from './merge-env-file';
import { type EnvFile, readEnvFileValues } from './project-env-file';
import { findSecretValueError, type SecretSources } from './secret-sources';

/**
 * Counts chats, because a chat has at most one open request. A chat that already has one may
 * replace it even at the limit.
 */
const MAX_REQUESTS = 128;

interface EnvWorkspace {
  workspaceId: string;
  projectRoot: string | null;
}

interface EnvVarRequestStoreOptions {
  sources: SecretSources;
  /** Returns the chat's current workspace. */
  workspaceOf(conversationId: string): EnvWorkspace | null;
  /** Returns the corresponding file in the project folder if the path is in a chat's worktree, and null otherwise. */
  projectFileOf(path: string): Promise<EnvFile | null>;
  schedulePersist(): void;
  emitChanged(conversationId: string): void;
  /**
   * Called before the secrets are written to the file, so that they can be removed from the output of development
   * servers.
   */
  onValuesSubmitted(path: string, secrets: string[]): void;
  /**
   * Called before the environment values that the user has entered are written to the file. From then on, the file's
   * folder contains values that collaborators must not see.
   */
  onBeforeWrite(path: string): Promise<void>;
}

const createFailure = (code: string, error: string): EnvRequestAnswer => ({
  success: false,
  written: [],
  skipped: [],
  code,
  error,
});

const createRefusal = (code: string, message: string): RequestEnvValuesResult => ({
  success: false,
  status: 'invalid',
  error: { code, message },
});

/**
 * The random part has six base-36 digits. For example, 35 becomes "z" and is padded to "00000z".
 */
const newRequestId = () =>
  `envreq-${Date.now()}-${randomInt(36 ** 6)
    .toString(36)
    .padStart(6, '0')}`;

/** Stores the environment values that agents have requested, and the users' answers to these requests. */
export class EnvVarRequestStore {
  /** By chat ID. */
  private readonly requests = new Map<string, PendingEnvRequest>();
  /** By request ID. */
  private readonly resumptions = new Map<string, PendingEnvResumption>();
  /**
   * Both users of this queue pass the same key, so writes of different chats also wait for each
   * other. This matters because two worktrees can share one file in the project folder.
   */
  private readonly turns = new KeyedQueue();

  constructor(private readonly options: EnvVarRequestStoreOptions) {}

  /**
   * Restores the saved state. An entry that fails a check is skipped without an error, so it can't
   * prevent the others from loading. Neither persists nor notifies, because nothing has changed
   * compared to the saved data.
   */
  hydrate(requests: readonly unknown[], resumptions: readonly unknown[]): void {
    for (const saved of requests.filter(isRecord)) {
      const { version, conversationId, workspaceId, envFilePath, vars } = saved;
      const hasValidTexts = [conversationId, workspaceId, envFilePath].every(
        isNonEmptyTextUpTo4096Characters,
      );
      if (version !== 1 || !hasValidTexts || !Array.isArray(vars) || vars.length > MAX_VARIABLES)
        continue;
      // Applies the same rules as for a new request. A saved request is dropped if no valid
      // variable remains.
      const specs = uniqueSpecs(vars.filter(isRecord));
      if (specs.length === 0 || this.requests.size >= MAX_REQUESTS) continue;
      const request = { ...saved, vars: specs } as unknown as PendingEnvRequest;
      // If two saved requests belong to the same chat, the later one replaces the earlier one.
      this.requests.set(request.conversationId, request);
    }
    for (const saved of resumptions.filter(isRecord)) {
      const resumption = saved as unknown as PendingEnvResumption;
      const { version, conversationId, requestId, written, skipped } = resumption;
      const hasValidTexts =
        isNonEmptyTextUpTo4096Characters(conversationId) &&
        isNonEmptyTextUpTo4096Characters(requestId);
      if (version !== 1 || !hasValidTexts || !Array.isArray(written) || !Array.isArray(skipped))
        continue;
      this.resumptions.set(requestId, resumption);
    }
  }

  /**
   * Deletes temporary files that contain values entered by the user. Such files remain if the application is killed
   * while it saves an answer.
   */
  async deleteTemporaryFiles(): Promise<void> {
    // Iterates over a copy, because requests can be added or removed during the awaits in the
    // loop.
    for (const { conversationId, envFilePath } of Array.from(this.requests.values())) {
      const root = this.options.workspaceOf(conversationId)?.projectRoot ?? null;
      // A path that can't be resolved, for example because its folder is gone, is skipped so that
      // the cleanup continues with the other requests.
      const path = await resolveSecureEnvPath(root, envFilePath).catch(() => null);
      if (!path) continue;
      const ofProject = await this.options.projectFileOf(path);
      // An answer is saved in the chat's file and in the corresponding project file, so an
      // interrupted write can leave a temporary file next to either one.
      for (const file of [path, ofProject?.path])
        if (file) await removeLeftoverTemporaryFiles(file);
    }
  }

  /**
   * `hydrate` reads the first two lists back. The requests and resumptions contain the names of
   * variables, while the values themselves stay in the environment files.
   */
  toRecords = () => ({
    pendingEnvRequests: [...this.requests.values()],
    pendingEnvResumptions: [...this.resumptions.values()],
    secretSources: this.options.sources.list(),
  });

  /**
   * Shows a request to the user and returns immediately. The agent receives the user's answer later, as a message.
   */
  present(workspaceId: string, params: RequestEnvValuesParams): RequestEnvValuesResult {
    const { conversationId, envFilePath } = params;
    const vars = uniqueSpecs(params.vars);
    // Lets empty texts pass here, so that they are reported below as an invalid request and not as
    // one that is too large.
    const isTooLarge = [conversationId, workspaceId, envFilePath].some(
      (text) => text !== '' && !isNonEmptyTextUpTo4096Characters(text),
    );
    // Counts the variables as they were sent. A request with 65 copies of one name is refused,
    // although only one variable would remain without the duplicates.
    if (params.vars.length > MAX_VARIABLES || isTooLarge) {
      return createRefusal(
        'env_request_too_large',
        `request_env_values exceeds a bounded variable or metadata limit (maximum ${MAX_VARIABLES} variables).`,
      );
    }
    if (!this.requests.has(conversationId) && this.requests.size >= MAX_REQUESTS) {
      return createRefusal(
        'too_many_pending_env_requests',
        `At most ${MAX_REQUESTS} env requests may be pending.`,
      );
    }
    if (!conversationId || vars.length === 0 || !envFilePath.trim()) {
      return createRefusal(
        'invalid_env_request',
        'request_env_values requires conversation_id, env_file_path, and at least one valid variable.',
      );
    }
    const now = new Date().toISOString();
    // Replaces a request that the chat already had. The new ID ensures that an answer to the
    // earlier request is refused with "request_id_mismatch" and isn't applied to these variables.
    this.requests.set(conversationId, {
      version: 1,
      requestId: newRequestId(),
      conversationId,
      workspaceId,
      envFilePath,
      vars,
      createdAt: now,
      updatedAt: now,
    });
    this.saveAndNotify(conversationId);
    return { success: true, status: 'presented', error: emptyBrowserError() };
  }

  isPending = (conversationId: string): boolean => this.requests.has(conversationId);

  /** Returns the request, and marks the variables that already have a value and don't have to be entered again. */
  async get(conversationId: string): Promise<DisplayedEnvRequest | null> {
    const request = this.requests.get(conversationId);
    if (!request) return null;
    // A missing or unreadable file must not hide the request. In this case, no variable is marked
    // as known.
    const known = await this.readKnown(request).catch(() => new Map<string, string>());
    // If a newer request has replaced this one in the meantime, returns the newer one.
    if (this.requests.get(conversationId) !== request) return this.get(conversationId);
    const vars = request.vars.map((spec) => ({ ...spec, isKnown: known.has(spec.name) }));
    const root = this.options.workspaceOf(conversationId)?.projectRoot;
    const { envFilePath: path } = request;
    // Shortens an absolute path in the project for display, such as `/shop/web/.env` to
    // `web/.env`. The stored request keeps the original path, because the spread creates a new
    // object.
    const isInside = root && isAbsolute(path) && isPathInsideRoot(root, path);
    return { ...request, vars, ...(isInside && { envFilePath: relative(root, path) }) };
  }

  /**
   * A chat can have several resumptions if it got a new request before the agent received the last
   * answer. A map keeps the insertion order, so this returns the oldest one first.
   */
  getResumption = (conversationId: string): PendingEnvResumption | null =>
    [...this.resumptions.values()].find((one) => one.conversationId === conversationId) ?? null;

  /**
   * Returns false if the resumption was already acknowledged or cleared, so a repeated call does
   * no harm and saves nothing.
   */
  acknowledgeResumption(requestId: string): boolean {
    const wasThere = this.resumptions.delete(requestId);
    if (wasThere) this.options.schedulePersist();
    return wasThere;
  }

  dismiss({ conversationId, requestId }: EnvRequestDismissal): EnvRequestAnswer {
    const request = this.requests.get(conversationId);
    if (!request) return createFailure('not_found', 'No pending env request exists.');
    if (request.requestId !== requestId) {
      return createFailure(
        'request_id_mismatch',
        'The pending env request changed. Review the latest request before dismissing.',
      );
    }
    // A dismissal is recorded as an answer that skips all variables, so it leaves a resumption for
    // the agent as well.
    return this.resolve(
      request,
      [],
      request.vars.map(({ name }) => name),
    );
  }

  /** Saves the answers one after another, so that two of them can't overwrite each other's values in a file. */
  submit(submission: EnvRequestSubmission): Promise<EnvRequestAnswer> {
    // Turns errors into a failed answer. Codes such as "ENOENT" or "env_file_not_ignored" are
    // passed on, and errors without a text code become "env_write_failed". If the chat's own file
    // can't be saved, `resolve` isn't reached and the request stays open for another attempt.
    return this.turns
      .run('', () => this.submitNow(submission))
      .catch((error) => {
        const { code } = error as { code?: unknown };
        return createFailure(
          typeof code === 'string' ? code : 'env_write_failed',
          getErrorMessage(error) || 'Failed to write env file.',
        );
      });
  }

  /**
   * Fills the environment files in a folder from the corresponding project files. It uses the same
   * queue as `submit`, because both read a file, merge values into it and write it back.
   */
  copyPreviousValues = (root: string): Promise<void> =>
    this.turns.run('', async () => {
      for (const { envFilePath: path, ...source } of this.options.sources.listInFolder(root)) {
        const known = await readEnvFileValues([await this.options.projectFileOf(path)]);
        const existing = await readEnvFileValues([{ root, path }]);
        // Only names that a user has entered are copied. Other variables in the project file stay
        // there.
        const enteredNames = new Set([...source.secretNames, ...(source.otherNames ?? [])]);
        // Values that the folder already has take precedence. If KEY and PORT were entered, the
        // project file has KEY, PORT and MINE, and the folder's file has PORT, only KEY is copied.
        const missing = [...known].filter(
          ([name]) => enteredNames.has(name) && !existing.has(name),
        );
        if (missing.length === 0) continue;
        const secrets = missing.filter(([name]) => source.secretNames.includes(name));
        // The secrets are reported before the write, because a development server could print them
        // as soon as they are in the file. Values that aren't secret are left out of the report.
        await mergeIntoEnvFile({ root, path }, new Map(missing), async () =>
          this.options.onValuesSubmitted(
            path,
            secrets.map(([, value]) => value),
          ),
        );
      }
    });

  clear(conversationId: string): void {
    const ofChat = [...this.resumptions.values()].filter(
      (resumption) => resumption.conversationId === conversationId,
    );
    for (const { requestId } of ofChat) this.resumptions.delete(requestId);
    // `delete` has to come first. On the right of `||` it would be skipped for a chat with
    // resumptions, and the request would stay open.
    if (this.requests.delete(conversationId) || ofChat.length > 0)
      this.saveAndNotify(conversationId);
  }

  clearWorkspace(workspaceId: string, folder: string | null): void {
    for (const { conversationId, workspaceId: originalId } of Array.from(this.requests.values())) {
      // A chat may have moved since the request was made, so its current workspace decides. The
      // original ID only counts if the chat has no workspace now.
      const currentId = this.options.workspaceOf(conversationId)?.workspaceId ?? originalId;
      if (currentId === workspaceId) this.clear(conversationId);
    }
    this.options.sources.forget(workspaceId, folder);
    // Saves even if no request was cleared, because the secret sources may have changed.
    this.options.schedulePersist();
  }

  private saveAndNotify(conversationId: string): void {
    this.options.schedulePersist();
    this.options.emitChanged(conversationId);
  }

  /**
   * Records the user's answer to this request. If a newer request has already replaced it, the newer one stays open.
   */
  private resolve(
    request: PendingEnvRequest,
    written: string[],
    skipped: string[],
  ): EnvRequestAnswer {
    const { conversationId, requestId } = request;
    const current = this.requests.get(conversationId);
    // If the chat was cleared while its values were being written, there is no request any more
    // and no resumption is recorded. If a newer request is there, the answer is still recorded
    // under the ID of the older one.
    if (current) {
      const answer = { version: 1, conversationId, requestId, written, skipped };
      this.resumptions.set(requestId, answer);
    }
    // Compares the objects themselves, so only the request that was answered is removed.
    if (current === request) this.requests.delete(conversationId);
    this.saveAndNotify(conversationId);
    return { success: true, written, skipped };
  }

  /**
   * Reads the chat's file and the corresponding project file, so a value that is only in the
   * project folder is known too. Without a root, `resolveSecureEnvPath` throws, so the empty
   * fallback root is never used.
   */
  private async readKnown({ conversationId, envFilePath }: PendingEnvRequest) {
    const root = this.options.workspaceOf(conversationId)?.projectRoot ?? null;
    const path = await resolveSecureEnvPath(root, envFilePath);
    return readEnvFileValues([{ root: root ?? '', path }, await this.options.projectFileOf(path)]);
  }

  private async submitNow(submission: EnvRequestSubmission): Promise<EnvRequestAnswer> {
    const { conversationId } = submission;
    // Looks up the request when its turn comes and not when the user submits. A request that was
    // replaced or cleared while waiting in the queue is therefore refused.
    const request = this.requests.get(conversationId);
    if (!request) return createFailure('not_found', 'No pending env request exists.');
    if (request.requestId !== submission.requestId) {
      return createFailure(
        'request_id_mismatch',
        'The pending env request changed. Review the latest request before submitting.',
      );
    }
    // Uses the chat's current workspace, which can differ from the one stored in the request.
    const workspace = this.options.workspaceOf(conversationId);
    if (!workspace?.projectRoot) {
      return createFailure('missing_project_root', 'Project workspace is unavailable.');
    }
    const { workspaceId, projectRoot } = workspace;
    const path = await resolveSecureEnvPath(projectRoot, request.envFilePath);
    const { values, skipped } = await this.getSubmittedValues(request, submission);
    const secrets = request.vars.filter(({ secret }) => secret).map(({ name }) => name);
    // Checks all secrets before the first write, so that one invalid value leaves the files
    // unchanged. A skipped secret is checked as an empty text. Values that aren't secret aren't
    // checked here.
    for (const name of secrets) assertSecretValue(name, values.get(name) ?? '');

    const save = async (file: EnvFile, onBeforeWrite = async (_: string) => {}) => {
      // Drops names without a value and empty values, because they contain nothing to remove from
      // the output. With KEY "a" and TOKEN skipped, the result is just "a".
      const secretValues = secrets.flatMap((name) => values.get(name) || []);
      // The order matters: the secrets are registered first, then the caller's preparation runs,
      // and only then does the file change. An error in the preparation prevents the write.
      await mergeIntoEnvFile(file, values, async () => {
        this.options.onValuesSubmitted(file.path, secretValues);
        await onBeforeWrite(file.path);
      });
      // `secrets` also contains names that the user skipped, while this list only has names with a
      // value.
      const otherNames = [...values.keys()].filter((name) => !secrets.includes(name));
      const { path: envFilePath } = file;
      const source = { version: 1, workspaceId, envFilePath, secretNames: secrets, otherNames };
      this.options.sources.addEnteredValues(source);
    };
    // An error here rejects the whole submission, so the project folder is written only after the
    // chat's file has been saved.
    await save({ root: projectRoot, path }, this.options.onBeforeWrite);
    // Also saves the values in the project folder, so that later chats don't have to request them again. An error is
    // only logged, because this chat already has the values.
    const ofProject = await this.options.projectFileOf(path);
    // Omits `onBeforeWrite`, which is about the chat's folder. If the path has no corresponding
    // project file, nothing happens.
    await (ofProject && save(ofProject))?.catch((error) => {
      console.warn(
        '[browser-workspace] Values were saved for the chat, but not for the project:',
        getErrorMessage(error),
      );
    });
    return this.resolve(request, [...values.keys()], skipped);
  }

  /** Returns the values that the user entered or kept, without variables that weren't requested. */
  private async getSubmittedValues(request: PendingEnvRequest, submission: EnvRequestSubmission) {
    const names = request.vars.map(({ name }) => name);
    const isSkipped = new Set(submission.skipped ?? []);
    const skipped = names.filter((name) => isSkipped.has(name));
    // Skipping a variable overrides a value for it, and an entered value overrides keeping the old
    // one. For example, with the value KEY "a", kept KEY and PORT, and skipped MORE, the result is
    // KEY "a" and the saved PORT.
    const values = new Map(
      Object.entries(submission.values ?? {})
        .filter(([name]) => names.includes(name) && !isSkipped.has(name))
        .map(([name, value]) => [name, String(value)]),
    );
    const kept = names.filter(
      (name) => submission.kept?.includes(name) && !isSkipped.has(name) && !values.has(name),
    );
    const known = kept.length > 0 ? await this.readKnown(request) : new Map<string, string>();
    for (const name of kept) {
      const value = known.get(name);
      // The value may have disappeared from the files since the request was displayed. Throwing
      // here happens before any write, so the answer isn't saved in part.
      if (value === undefined) {
        throw new EnvFileError(
          'env_value_gone',
          `The value of ${name} is no longer saved. Enter it again.`,
        );
      }
      values.set(name, value);
    }
    return { values, skipped };
  }
}

/**
 * Turns a fault into an error that names the variable. The message doesn't repeat the value,
 * because it is shown as the answer's error.
 */
function assertSecretValue(name: string, value: string): void {
  const fault = findSecretValueError(value);
  if (fault === 'secret_value_too_large') {
    throw new EnvFileError(fault, `${name} exceeds the 8192-byte secret value limit.`);
  }
  if (fault === 'secret_value_multiline') {
    throw new EnvFileError(
      fault,
      `${name} contains a line break. Use a single-line or base64-encoded value.`,
    );
  }
}
