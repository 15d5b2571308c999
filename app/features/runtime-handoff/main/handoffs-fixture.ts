/*
 * Sets up a computer in a temporary home folder, together with a test GitHub, a test cloud service
 * and a cloud sandbox, and runs the handoff functions against them. `start` builds the servers in
 * the order in which they depend on each other and then calls `restart`, which fills in the
 * options, the desktop and the list of unfinished moves. What has to outlive a restart is kept in
 * `folders`, in the home folder and in the servers. Tests steer a handoff by replacing single
 * options, `caller` or the servers' hooks, and call `stop` at the end.
 */
import { join } from 'node:path';
import { vi } from 'vitest';
import { forgeRemoteUrl } from '../../../../base/common/vostrel-git-addresses';
import { runGit } from '../../../../base/node/git/run-git-fixture';
import {
  startTestService,
  type TestCaller,
  type TestService,
} from '../../../../local/cloud/test-service';
import { CloudSandbox } from '../../../../tests/cloud-sandbox/cloud-sandbox';
import { GitHub } from '../../../../tests/github/github';
import { linkProjectRepository } from '../../../main/services/link-project-repository';
import { TestDesktop } from '../../project-source/main/checkouts/desktop-fixture';
import { ForgeCustodyClient } from '../../project-source/main/custody/forge-custody-client';
import { createGitHubCommands } from '../../project-source/main/custody/github/github-commands';
import { createManagedGitConnection } from '../../project-source/main/custody/managed-connection';
import { createVostrelGitCertificateInstaller } from '../../project-source/main/custody/trusted-certificate';
import type { RuntimeHandoffIpcOptions } from './handoff-options';
import { createCloudLocalCheckout } from './local-checkout';
import { moveChatToCloud } from './move-to-cloud';
import { returnChatToComputer } from './return-to-computer';
import { createTemporaryHome, write } from './source/source-fixture';
import { UnfinishedHandoffs } from './unfinished-handoffs';

/**
 * A computer whose chats can be handed over to the cloud and back. Only its window and its agent runtime are simulated.
 */
export class MovingDesktop {
  /** The folder in which each chat works on this computer. */
  readonly folders = new Map<string, string>();
  /**
   * These three are assigned by `restart`, which `start` awaits before it hands out the object. A
   * test may replace single options, but the next restart builds them anew and drops the
   * replacement.
   */
  options!: RuntimeHandoffIpcOptions;
  desktop!: TestDesktop;
  openMoves!: UnfinishedHandoffs;
  /**
   * Every call of `moveToCloud` gets this same set, so overlapping moves can notice each other.
   * `restart` doesn't empty it.
   */
  private readonly starting = new Set<string>();
  private readonly localResumes = new Set<string>();

  /**
   * The constructor is private because an instance is unusable until `restart` has run. `start`
   * takes care of both.
   */
  private constructor(
    readonly home: string,
    readonly service: TestService,
    readonly sandbox: CloudSandbox,
    readonly github: GitHub,
    public caller: TestCaller,
    private readonly closeHome: () => Promise<void>,
  ) {}

  static async start(): Promise<MovingDesktop> {
    const { home, close } = await createTemporaryHome();
    const github = await GitHub.start();
    await github.signIn(home);
    // Code such as the local checkout reads `process.env` while it runs, so the settings have to
    // be in place before the first handoff.
    for (const [name, value] of Object.entries(github.settings)) vi.stubEnv(name, value);
    const service = await startTestService();
    // The sandbox is given the address of the service, so the service must be listening first.
    const sandbox = await CloudSandbox.start(service.address);
    const caller = await service.signIn('host');
    const moving = new MovingDesktop(home, service, sandbox, github, caller, close);
    await moving.restart();
    return moving;
  }

  /** Simulates a restart of the application, which loses everything that is only in memory. */
  async restart(): Promise<void> {
    const { home, service, github, folders } = this;
    this.desktop = new TestDesktop(service, this.caller, home);
    const { services, registry } = this.desktop;
    // The new desktop comes with a registry of its own. `isProjectRootRegistered` asks that
    // registry, so the chats' folders are entered again.
    for (const folder of folders.values()) await registry.remember(folder);
    const apiBaseUrl = service.address;
    const client = new ForgeCustodyClient({
      apiBaseUrl,
      // `this.caller` is read at each call. A test can therefore switch the account in the middle
      // of a handoff by assigning `caller`, without a restart.
      getAuth: () => ({ accessToken: this.caller.token, accountId: this.caller.id }),
      trustCertificate: createVostrelGitCertificateInstaller(home),
    });
    // Starting this broker does nothing. The remote address is put together from the push address
    // and the ID alone.
    const broker = {
      start: async () => {},
      connectionFor: (id: string, place: { pushBaseUrl: string; certificate: string | null }) => ({
        remoteUrl: forgeRemoteUrl(place.pushBaseUrl, id),
        credentialHelper: '',
        certificate: place.certificate,
      }),
    };
    const token = [...github.tokens.keys()][0] ?? '';
    const gitStateDirectory = join(home, 'moves');
    this.options = {
      apiBaseUrl,
      gitStateDirectory,
      getAccessToken: async () => this.caller.token,
      getManagedAccountId: () => this.caller.id,
      // Each restart goes back to `github`. `newChat` replaces this function for the whole
      // computer, so the chat that was created last decides the answer for all chats.
      getSourceStorageProvider: async () => 'github',
      isProjectRootRegistered: registry.isRegistered,
      // The answer is null for a chat without a folder here, such as one that was started in the
      // cloud.
      getProjectPathForConversation: async (id) => folders.get(id) ?? null,
      githubCommands: createGitHubCommands({ commandCredential: async () => ({ token }) }),
      readCustody: () => client.sharedRefresh(),
      getManagedConnection: createManagedGitConnection(broker, client),
      registerProjectRepository: (link) => linkProjectRepository(link, services),
      // Preview settings are left out of these handoffs: both captures yield null, and restoring
      // does nothing.
      captureLocalPreviewConfig: async () => null,
      captureCloudPreviewConfig: async () => null,
      restoreLocalPreviewConfig: async () => {},
      prepareCloudHandoffCredentials: async () => {},
      localCheckout: createCloudLocalCheckout({
        ...services,
        gitStateDirectory,
        // `folders` outlives a restart, so it serves as the permanent storage for the paths of
        // chats.
        persistConversationPath: async (id, path) => {
          folders.set(id, path);
        },
      }),
    };
    // There is nothing to close at the first start. Later, the old instance is closed before
    // another one works on the same state directory.
    this.openMoves?.close();
    this.openMoves = new UnfinishedHandoffs(this.options);
  }

  /** Creates a project with a chat that works in a folder of this computer. */
  async newChat(name: string, keptOn: 'github' | 'vostrel') {
    this.options.getSourceStorageProvider = async () => keptOn;
    const folder = join(this.home, name);
    // This file makes Git ignore `.env.local` but not `.env`, so tests can check that a handoff
    // keeps an unignored private file out of the commits.
    await write(folder, { 'a.txt': 'one', '.gitignore': '.env.local\n' });
    const git = (...args: string[]) => runGit(args, folder);
    await git('init', '-q', '-b', 'main');
    await git('config', 'user.name', 'Ada');
    await git('config', 'user.email', 'ada@example.com');
    // A chat kept on GitHub starts with a remote and one commit that isn't pushed yet. A chat kept
    // on Vostrel Git starts with neither, so its `main` has no commit.
    if (keptOn === 'github') {
      await this.github.createRepository(`ada/${name}`);
      await git('remote', 'add', 'origin', `https://github.com/ada/${name}.git`);
      await git('add', '-A');
      await git('commit', '-qm', 'First');
    }
    await this.desktop.registry.remember(folder);
    const project = await this.newProject(name, folder);
    const { id } = await this.caller.json<{ id: string }>('POST', '/chat/conversations', {
      project_id: project.id,
    });
    this.folders.set(id, folder);
    return { id, folder, git, projectId: project.id };
  }

  /**
   * The folder is merely reported to the service and needn't exist. The fingerprints are derived
   * from the name, for example `remote-shop-3` for `shop-3`, so different projects need different
   * names.
   */
  newProject = (name: string, folder: string) =>
    this.caller.json<{ id: string }>('POST', '/projects', {
      name,
      checkout: {
        device_id: 'desk',
        local_path: folder,
        realpath_key: `path:${folder}`,
        git_remote_fingerprint: `remote-${name}`,
        git_root_fingerprint: `root-${name}`,
        checkout_kind: 'primary',
      },
    });

  /**
   * `options` and `openMoves` are read at the time of the call, so a move after a restart uses the
   * new ones.
   */
  moveToCloud = (id: string) =>
    moveChatToCloud(
      this.options,
      {
        conversationId: id,
        projectPath: this.folders.get(id) ?? '',
        localOriginRuntimeId: 'runtime',
      },
      this.starting,
      this.openMoves,
    );

  comeBack = (id: string) =>
    returnChatToComputer(
      this.options,
      { conversationId: id, localOriginRuntimeId: 'runtime' },
      this.localResumes,
    );

  /** Waits until the cloud sandbox reports that it's ready to continue the chat. */
  async arrive(id: string): Promise<void> {
    // The phase is read from the sandbox itself, and each round sends one status request through
    // the service. The loop has no limit of its own, so call this only after a move that has
    // succeeded.
    while (this.sandbox.statusOf(id).phase !== 'active_cloud') {
      await this.caller.json('GET', `/runtime-handoff/${id}/status`);
    }
  }

  /**
   * Everything is closed in the reverse order of `start`, so nothing loses a server or folder that
   * it still depends on.
   */
  async stop(): Promise<void> {
    this.openMoves.close();
    await this.sandbox.stop();
    await this.service.close();
    await this.github.stop();
    await this.closeHome();
  }
}
