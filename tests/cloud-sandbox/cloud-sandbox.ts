/*
 * Plays the part of the cloud machines in tests: a local HTTP server answers handoff requests, and
 * edits the chats that the cloud service returns. `start` makes the service forward both kinds of
 * requests here. The state of each chat is kept in one `Sandbox`, created on first use. A move to
 * the cloud takes `prepare`, `commit-git` and then several status requests, each of which runs one
 * queued step. The way back takes `prepare-local-resume`, a status request that saves the work,
 * and `commit-local-resume`. The Git operations are real, so the code and the private files are
 * actually transferred.
 */
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { mkdir, mkdtemp, writeFile } from 'node:fs/promises';
import type { Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { createAdaptorServer } from '@hono/node-server';
import { type Context, Hono } from 'hono';
import type { PortablePreviewConfig } from '../../app/features/runtime-handoff/contract/runtime-handoff';
import {
  type ProjectSecretFile,
  readProjectSecrets,
} from '../../app/features/runtime-handoff/main/private-files/private-inventory';
import { checkoutFromGitHub } from '../../app/features/runtime-handoff/main/source/github-checkout';
import { checkoutFromVostrelGit } from '../../app/features/runtime-handoff/main/source/managed-checkout';
import { saveCurrentBranchAndPush } from '../../app/features/runtime-handoff/main/source/save-branch';
import {
  createGitHubSourceHost,
  createVostrelGitSourceHost,
  type HandoffGitHubCredential,
  type SourceHost,
} from '../../app/features/runtime-handoff/main/source/source-host';
import {
  type HandoffWorkspace,
  openHandoffWorkspace,
} from '../../app/features/runtime-handoff/main/source/workspace';
import type {
  HandoffRevision,
  RuntimeHandoffPhase,
  RuntimeHandoffStatus,
} from '../../app/shared/runtime-handoff';
import { isSensitiveProjectPath } from '../../base/common/sensitive-project-path';
import { removeFolderWithRetries } from '../../base/node/remove-folder-fixture';
import type { Fault } from '../../local/cloud/injected-faults';
import { saveAndPush } from './save-and-push';

type Fields = Record<string, unknown>;

/** The simulated machine of a chat in the cloud. No agent runs there: tests change its files instead. */
interface Sandbox {
  /**
   * Always changed in place and never replaced, so whoever got it from `statusOf` also sees later
   * phases.
   */
  record: RuntimeHandoffStatus;
  /** The remaining steps of moving the chat to the cloud or back. Each request for the status runs the next step. */
  next: (RuntimeHandoffPhase | (() => Promise<void>))[];
  /**
   * Set by `prepare` or `begin`. `unpack` throws without it.
   */
  host?: SourceHost;
  folder: string;
  /**
   * Set by `unpack` or `begin`. While it is missing, `save` throws and the route for private files
   * returns an empty list.
   */
  workspace?: HandoffWorkspace;
  /**
   * The private files with their contents in base64. `commit-git` replaces the list, and `work`
   * keeps it up to date.
   */
  secrets: ProjectSecretFile[];
  preview: PortablePreviewConfig | null;
}

/**
 * Each name becomes a field with the value `true` in the response of `/readiness`.
 */
const CAPABILITIES = [
  'ready',
  'worker_ready',
  'strict_actor_placement',
  'branch_preserving_handoff',
  'github_only_handoff',
  'codex_auth_handoff',
  'selected_model_warmup',
  'automatic_project_config',
  'managed_forge_handoff',
  'github_credential_handoff',
  'cloud_first_local_checkout',
];
/**
 * Reported one by one, so the fourth status request after `commit-git` is the one that unpacks the
 * files.
 */
const ON_THE_WAY: RuntimeHandoffPhase[] = ['allocating', 'provisioning', 'syncing'];

const newId = () => `move-${randomBytes(8).toString('hex')}`;

/**
 * Simulates the cloud sandboxes that the local cloud service lacks. Handles handoff requests, and rewrites
 * responses so that chats look as if they run in the cloud.
 */
export class CloudSandbox {
  /** The requests in their original order, such as "POST prepare". */
  readonly requests: string[] = [];
  /** Called before each request. If it returns a response, that is sent instead, and the request has no effect. */
  onRequest: (request: string) => Response | undefined | Promise<Response | undefined> = () =>
    undefined;
  /** Called after each request has taken effect. If it returns a response, that is sent instead of the usual one. */
  afterRequest: (request: string) => Response | undefined | Promise<Response | undefined> = () =>
    undefined;
  /** The address that is returned for the preview of every sandbox, or null if no preview is running. */
  previewUrl: string | null = null;
  /** Whether the service reports support for the endpoint `/preparation-context`. */
  preparesContext = false;
  /**
   * Filled by `of`. `place` only looks chats up, so listing chats doesn't create sandboxes.
   */
  private readonly sandboxes = new Map<string, Sandbox>();
  private server!: Server;

  private constructor(
    private readonly cloudAddress: string,
    private readonly folder: string,
  ) {}

  static async start(cloudAddress: string): Promise<CloudSandbox> {
    const folder = await mkdtemp(join(tmpdir(), 'sandbox-'));
    const sandbox = new CloudSandbox(cloudAddress, folder);
    sandbox.server = createAdaptorServer({ fetch: sandbox.routes().fetch }) as Server;
    // Port 0 lets the system choose a free port. The address is known only once the server is
    // listening, so the rules below have to wait for that.
    sandbox.server.listen(0, '127.0.0.1');
    await once(sandbox.server, 'listening');
    const to = `http://127.0.0.1:${(sandbox.server.address() as AddressInfo).port}`;
    // The second rule is limited to GET: reading chats passes through `place`, while changes to
    // chats go directly to the service.
    const faults: Fault[] = [
      { kind: 'forward', to, path: '/runtime-handoff' },
      { kind: 'forward', to, path: '/chat/conversations', method: 'GET' },
    ];
    for (const fault of faults) {
      await fetch(`${cloudAddress}/test/faults`, { method: 'POST', body: JSON.stringify(fault) });
    }
    return sandbox;
  }

  async stop(): Promise<void> {
    // `close` only stops new connections and would leave active ones open, so these are closed as
    // well before the folder is removed.
    this.server.close();
    this.server.closeAllConnections();
    await removeFolderWithRetries(this.folder);
  }

  /**
   * For an unknown chat, this creates a sandbox and returns the phase `idle` instead of failing.
   */
  statusOf = (conversationId: string): RuntimeHandoffStatus => this.of(conversationId).record;

  changeStatus(conversationId: string, facts: Partial<RuntimeHandoffStatus>): void {
    Object.assign(this.of(conversationId).record, facts);
  }

  previewOf = (conversationId: string) => this.of(conversationId).preview;

  /** Writes files into the sandbox, as an agent would do during a turn. */
  async work(conversationId: string, files: Record<string, string>): Promise<void> {
    const sandbox = this.of(conversationId);
    for (const [path, text] of Object.entries(files)) {
      await mkdir(dirname(join(sandbox.folder, path)), { recursive: true });
      await writeFile(join(sandbox.folder, path), text);
      // Git leaves out private files when the work is saved, so they are also recorded here.
      // Otherwise the route for private files wouldn't know their paths.
      if (!isSensitiveProjectPath(path)) continue;
      // Keeps one entry for each path: writing `.env` again replaces its old content instead of
      // adding a second entry.
      const others = sandbox.secrets.filter((secret) => secret.path !== path);
      sandbox.secrets = [...others, { path, content: Buffer.from(text).toString('base64') }];
    }
  }

  /** Simulates starting a chat in the cloud: creates the chat, and saves its files on its own branch. */
  async begin(conversationId: string, host: SourceHost, files: Record<string, string>) {
    const sandbox = this.of(conversationId);
    sandbox.host = host;
    const workspace = openHandoffWorkspace(sandbox.folder, host);
    sandbox.workspace = workspace;
    await mkdir(sandbox.folder, { recursive: true });
    // The empty template keeps hooks of this computer out of the repository, and the branch name
    // doesn't depend on the user's Git configuration.
    await workspace.git(['init', '--quiet', '--template=', '--initial-branch=main']);
    await this.work(conversationId, files);
    // 16 random bytes give 32 hexadecimal digits. `saveAndPush` rejects names that don't look like
    // a generated branch.
    const branch = `vostrel/handoff-${randomBytes(16).toString('hex')}`;
    // The arguments are evaluated first, so the chat counts as running only after the push has
    // succeeded.
    this.markAsRunningInCloud(sandbox, {
      handoff_id: newId(),
      git_revision: await saveAndPush(workspace, branch),
    });
  }

  private of(conversationId: string): Sandbox {
    const known = this.sandboxes.get(conversationId);
    if (known) return known;
    const sandbox: Sandbox = {
      record: { conversation_id: conversationId, phase: 'idle' },
      next: [],
      folder: join(this.folder, conversationId),
      secrets: [],
      preview: null,
    };
    this.sandboxes.set(conversationId, sandbox);
    return sandbox;
  }

  private markAsRunningInCloud(
    { record, host }: Sandbox,
    facts: Partial<RuntimeHandoffStatus>,
  ): void {
    // The fixed values come after `facts` and win over them. Fields that neither mentions, such as
    // `handoff_id`, keep their values.
    Object.assign(record, facts, {
      phase: 'active_cloud',
      direction: 'to_cloud',
      runtime_connected: true,
      protocol_version: 3,
      strict_actor_placement: true,
      status_message: null,
      source_transport: host?.transport,
    });
  }

  private async step(sandbox: Sandbox): Promise<void> {
    // The step is removed before it runs, so one that throws isn't repeated. A function sets the
    // phase itself, and an empty queue leaves the status as it is.
    const next = sandbox.next.shift();
    if (typeof next === 'function') await next();
    else if (next) sandbox.record.phase = next;
  }

  /** Copies the chat's code and private files to the sandbox. */
  private async unpack(sandbox: Sandbox, revision: HandoffRevision): Promise<void> {
    const { host, folder } = sandbox;
    if (!host) throw new Error('Nobody has prepared this move.');
    // A chat can move more than once, so the files of an earlier stay are removed first.
    await removeFolderWithRetries(folder);
    await mkdir(folder, { recursive: true });
    const workspace = openHandoffWorkspace(folder, host);
    sandbox.workspace = workspace;
    const options = { initialize: true };
    if (host.transport === 'github') await checkoutFromGitHub(workspace, revision, options);
    else {
      // Only this branch creates the repository here. For GitHub, the checkout starts with an
      // empty folder.
      await workspace.git(['init', '--quiet', '--template=', '--initial-branch=main']);
      await checkoutFromVostrelGit(workspace, revision, options);
    }
    // The private files arrive separately from the revision, and are laid over the finished
    // checkout.
    for (const { path, content } of sandbox.secrets) {
      await mkdir(dirname(join(folder, path)), { recursive: true });
      await writeFile(join(folder, path), Buffer.from(content, 'base64'));
    }
    // Comes last, so whoever waits for `active_cloud` finds all files in place.
    this.markAsRunningInCloud(sandbox, { git_revision: revision });
  }

  private async save({ workspace, record }: Sandbox): Promise<void> {
    if (!workspace || !record.git_revision) throw new Error('There is nothing to save.');
    const { branch, base_branch } = record.git_revision;
    const identity = { name: 'Cloud', email: 'cloud@vostrel.invalid' };
    // A revision with a base branch is saved on the current branch. One without it, such as that
    // of a chat started by `begin`, is saved under its known branch name.
    record.git_revision = base_branch
      ? await saveCurrentBranchAndPush(workspace, { base: base_branch, identity })
      : await saveAndPush(workspace, branch);
    // Set only after the push, because `commit-local-resume` accepts no other phase.
    record.phase = 'resuming_local';
  }

  private ask = async (
    c: Context,
    path: string,
    method = 'GET',
    body?: object,
  ): Promise<Fields> => {
    // Passes on the caller's headers, so the service sees the same credentials. The three removed
    // ones describe the original connection and body, which don't match the new request.
    const headers = new Headers(c.req.raw.headers);
    for (const name of ['host', 'connection', 'content-length']) headers.delete(name);
    const answer = await fetch(this.cloudAddress + path, {
      method,
      headers,
      ...(body && { body: JSON.stringify(body) }),
    });
    return (await answer.json()) as Fields;
  };

  private async hostOf(c: Context, { github_credential }: Fields, projectId: string) {
    // With a GitHub credential, the code goes through GitHub. Otherwise the service is asked for a
    // token that may write to this project, and for the certificate of its Git server.
    if (github_credential)
      return createGitHubSourceHost(github_credential as HandoffGitHubCredential);
    const showInCloud = await this.ask(c, '/forge/custody');
    const wanted = { project_id: projectId, scope: 'write' };
    const { token } = await this.ask(c, '/forge/tokens', 'POST', wanted);
    // The source host takes a path, so the certificate is written to a file, which all chats share
    // and each call overwrites.
    const certificate = join(this.folder, 'certificate.pem');
    await writeFile(certificate, String(showInCloud.certificate));
    return createVostrelGitSourceHost({
      projectId,
      token: String(token),
      certificate,
      baseUrl: String(showInCloud.push_base_url),
    });
  }

  /** Completes a response of the cloud service: adds to each chat the state of its simulated sandbox. */
  private place(value: unknown): unknown {
    if (Array.isArray(value)) return value.map((entry) => this.place(entry));
    if (typeof value !== 'object' || value === null) return value;
    // Completes nested values first, so chats are found at any depth, for example in the sections
    // of a list.
    const entries = Object.entries(value).map(([name, entry]) => [name, this.place(entry)]);
    const record: Fields = Object.fromEntries(entries);
    // An object counts as a chat if it has the field `host_runtime`. Chats without a sandbox, or
    // with an idle one, stay as they are.
    const sandbox = 'host_runtime' in record && this.sandboxes.get(String(record.id));
    if (!sandbox || sandbox.record.phase === 'idle') return record;
    const { phase, runtime_connected: isConnected } = sandbox.record;
    // A failed move still counts as being in the cloud. For example, `active_cloud` with a
    // connection allows prompts, without one it offers `wake` with the reason `runtime_offline`,
    // and `syncing` offers nothing and gives `runtime_transitioning`.
    const isThere = phase === 'active_cloud' || phase === 'failed';
    const reason = isThere ? 'runtime_offline' : 'runtime_transitioning';
    return {
      ...record,
      host_runtime: { location: 'cloud', status: isConnected ? 'connected' : 'offline' },
      runtime_access: {
        placement: isThere ? 'cloud' : 'transitioning',
        can_submit: isThere && isConnected === true,
        available_actions: isThere && !isConnected ? ['wake'] : [],
        block_reason: isThere && isConnected ? null : reason,
      },
    };
  }

  private routes(): Hono {
    const app = new Hono();
    app.get('/chat/*', async (c) => {
      const { pathname, search } = new URL(c.req.url);
      return c.json(this.place(await this.ask(c, pathname + search)) as Fields);
    });
    const moves = new Hono();
    // Registered before the routes, because Hono runs handlers in the order of their registration.
    moves.use(async (c, next) => {
      // Removes the prefix and the chat's ID: `/runtime-handoff/conv_1/prepare` becomes `prepare`,
      // which is recorded as "POST prepare".
      const route = c.req.path.replace(/^\/runtime-handoff\/(?:conv_[^/]*\/)?/, '');
      const request = `${c.req.method} ${route}`;
      this.requests.push(request);
      const answer = await this.onRequest(request);
      if (answer) return answer;
      await next();
      const hiding = await this.afterRequest(request);
      // The route has already done its work here, so a test can simulate a response that got lost.
      if (hiding) c.res = hiding;
    });
    moves.get('/readiness', (c) =>
      c.json({
        ...Object.fromEntries(CAPABILITIES.map((name) => [name, true])),
        protocol_version: 3,
        preparation_context: this.preparesContext,
      }),
    );
    moves.get('/:id/preparation-context', async (c) => {
      const chat = await this.ask(c, `/chat/conversations/${c.req.param('id')}`);
      const project = await this.ask(c, `/projects/${chat.project_id}`);
      return c.json({ user_id: chat.user_id, project, base_branch: null });
    });
    moves.get('/:id/status', async (c) => {
      const sandbox = this.of(c.req.param('id'));
      // Runs before the response is sent, so the first request after `commit-git` already reports
      // `allocating`.
      await this.step(sandbox);
      return c.json(sandbox.record);
    });

    moves.post('/:id/prepare', async (c) => {
      const id = c.req.param('id');
      const sandbox = this.of(id);
      const { record } = sandbox;
      // A move that is already further along is returned unchanged. Preparing again during
      // `securing` starts over with a new ID.
      if (record.phase !== 'idle' && record.phase !== 'failed' && record.phase !== 'securing') {
        return c.json(record);
      }
      const body: Fields = await c.req.json();
      const projectId = String((await this.ask(c, `/chat/conversations/${id}`)).project_id);
      sandbox.host = await this.hostOf(c, body, projectId);
      const { transport } = sandbox.host;
      Object.assign(record, {
        phase: 'securing',
        direction: 'to_cloud',
        handoff_id: newId(),
        protocol_version: 3,
        strict_actor_placement: true,
        runtime_connected: false,
        source_transport: transport,
        failure_reason: null,
        ...(transport === 'forgejo' && { forge_project_id: projectId }),
      });
      return c.json(record);
    });
    moves.post('/:id/commit-git', async (c) => {
      const sandbox = this.of(c.req.param('id'));
      const body: Fields = await c.req.json();
      const { record } = sandbox;
      // Refuses a commit that belongs to an earlier preparation, or that comes after the move was
      // aborted or committed.
      if (body.handoff_id !== record.handoff_id || record.phase !== 'securing') {
        return c.json({ detail: 'This move has ended.' }, 409);
      }
      sandbox.secrets = body.project_secrets as ProjectSecretFile[];
      sandbox.preview = body.preview_config as PortablePreviewConfig | null;
      const revision = body.revision as HandoffRevision;
      record.phase = 'cloud_queued';
      // Copies the phases, because `step` removes entries from the queue and would otherwise empty
      // the shared constant. The files are unpacked only by the last step.
      sandbox.next = [...ON_THE_WAY, () => this.unpack(sandbox, revision)];
      return c.json(record);
    });
    moves.post('/:id/abort-securing', (c) => {
      const { record } = this.of(c.req.param('id'));
      // A late request to abort an earlier move has a different ID, and so can't cancel the
      // current one. The response is the same in both cases.
      const isIts = c.req.header('X-Handoff-ID') === record.handoff_id;
      if (isIts && record.phase === 'securing') record.phase = 'idle';
      return c.json({});
    });

    moves.post('/:id/prepare-local-resume', async (c) => {
      const sandbox = this.of(c.req.param('id'));
      const { record } = sandbox;
      if (record.phase === 'idle') return c.json(record);
      Object.assign(record, {
        phase: 'syncing',
        direction: 'to_local',
        handoff_id: newId(),
        status_message: 'Saving the work of the cloud.',
      });
      // Replaces any steps left from the move to the cloud. The next status request saves the
      // work.
      sandbox.next = [() => this.save(sandbox)];
      return c.json(record);
    });
    moves.get('/:id/project-secrets', async (c) => {
      const { secrets, workspace } = this.of(c.req.param('id'));
      const paths = secrets.map(({ path }) => path);
      // Reads the current contents from the workspace, and uses the recorded list only for the
      // paths.
      const files = workspace ? await readProjectSecrets(workspace, paths) : [];
      return c.json({ files });
    });
    moves.post('/:id/commit-local-resume', (c) => {
      const { record } = this.of(c.req.param('id'));
      if (record.phase !== 'resuming_local') return c.json({ detail: 'Not ready.' }, 409);
      // From here on the phase is `idle`, so `place` shows the chat as the service describes it.
      Object.assign(record, { phase: 'idle', runtime_connected: false, status_message: null });
      return c.json(record);
    });
    moves.post('/:id/abort-local-resume', (c) => {
      const sandbox = this.of(c.req.param('id'));
      // Drops a save that hasn't started yet, so a later status request can't continue the aborted
      // return.
      sandbox.next = [];
      if (sandbox.record.phase !== 'idle') this.markAsRunningInCloud(sandbox, {});
      return c.json({});
    });
    moves.post('/:id/retry-recovery', (c) => {
      const sandbox = this.of(c.req.param('id'));
      this.markAsRunningInCloud(sandbox, { recovery_required: false, failure_reason: null });
      return c.json(sandbox.record);
    });

    moves.post('/:id/wake', (c) => {
      // With the connection back, `place` allows prompts again if the phase is `active_cloud`.
      this.changeStatus(c.req.param('id'), { runtime_connected: true, cloud_runtime_state: null });
      return c.json({ ready: true });
    });
    moves.all('/:id/activity', (c) => c.json({ ready: true }));
    const describePreview = (c: Context) => {
      const config = this.previewOf(c.req.param('id') ?? '');
      const state = { phase: 'running', expectedUrl: 'http://127.0.0.1:3000/' };
      // Whether a preview is available depends only on `previewUrl`, so starting one gives the
      // same answer as asking for its state.
      return c.json({ success: true, available: this.previewUrl !== null, state, config });
    };
    moves.get('/:id/preview/control/v1/preview', describePreview);
    moves.post('/:id/preview/control/v1/preview/start', describePreview);
    moves.post('/:id/preview/url', (c) => {
      // 3,600,000 milliseconds are one hour from now.
      const expiresAt = new Date(Date.now() + 3_600_000).toISOString();
      return c.json({ previewUrl: this.previewUrl, grantId: newId(), expiresAt });
    });
    moves.delete('/:id/preview/url/:grant', (c) => c.json({}));
    // Hono copies the routes that exist at this moment, so this has to follow all of the
    // definitions above.
    app.route('/runtime-handoff', moves);
    return app;
  }
}
