/*
 * Provides a simulated desktop for tests: real project registry, authorization and origins,
 * connected to a test cloud service, with scripted dialog answers. The services read the caller,
 * the runtime and the dialog handlers at the time of each call, so a test can reassign these
 * fields midway to imitate another account, a restarted runtime or a user's choice. A separate
 * helper limits `PATH` to git.
 */
import { access, mkdir, symlink } from 'node:fs/promises';
import { delimiter, join } from 'node:path';
import { onTestFinished, vi } from 'vitest';
import type { TestCaller, TestService } from '../../../../../local/cloud/test-service';
import type { ScriptedGitHub } from '../../../../../tests/github/scripted-github';
import type { MessageBoxOptions, ShellWindow } from '../../../../shell';
import { createTemporaryFolder } from '../project-fixture';
import { createDesktopProjectAuthorization } from '../roots/project-root-authorization';
import { createProjectRootRegistry } from '../roots/project-root-registry';
import { rememberProjectRootUnderCleanupGuard } from '../roots/trust-check';
import type { CheckoutServices } from './checkout-services';
import { ProjectOrigins } from './project-origins';

/** Simulates a computer on which git is installed, but not `gh`. Searches for git in the folders of `searchPath`. */
export async function provideGitAlone(searchPath: string): Promise<void> {
  // Takes whichever folder is found to contain git first, which need not be the first one in the
  // path. Rejects if none contains it.
  const git = await Promise.any(
    searchPath.split(delimiter).map(async (folder) => {
      const program = join(folder, 'git');
      await access(program);
      return program;
    }),
  );
  const programs = await createTemporaryFolder(onTestFinished);
  await symlink(git, join(programs, 'git'));
  // Replaces the whole `PATH` with a folder that holds nothing but the link to git, so a lookup of
  // `gh` finds nothing.
  vi.stubEnv('PATH', programs);
}

/**
 * A computer on which a user is signed in to a real cloud service. Only the user's answers to dialogs are simulated.
 */
export class TestDesktop {
  readonly registry = createProjectRootRegistry();
  readonly origins = new ProjectOrigins();
  /**
   * By default, the user closes the folder picker without choosing. Tests assign another function
   * to pick a folder.
   */
  choose = async (_title: string): Promise<string | null> => null;
  /**
   * By default, the user cancels the question. The result is the index of a button, as in a
   * message box.
   */
  answer = async ({ cancelButton }: MessageBoxOptions): Promise<number> => cancelButton;
  runtime = { runtimeId: 'runtime', generation: 1 };
  readonly services: CheckoutServices;
  /**
   * `session` is initialized after this field, so it is read inside a function. Reading it
   * directly here would give undefined.
   */
  private readonly backend = {
    getSessionStorage: () => this.session,
    getRuntimeSessionIdentity: () => this.runtime,
  };
  private readonly session = {
    getMachineId: () => 'desk',
    getDeviceName: () => 'Desk',
    getUserId: () => this.caller.id,
    getSessionId: () => 's',
  };

  constructor(
    cloud: TestService,
    public caller: TestCaller,
    readonly home: string,
  ) {
    const { registry } = this;
    const isRegistrationAllowed = () => true;
    const authorize = createDesktopProjectAuthorization({
      registry,
      isRegistrationAllowed,
      apiBaseUrl: cloud.address,
      getDeviceId: () => 'desk',
      getAccessToken: () => this.caller.token,
      accountId: () => this.caller.id,
    });
    this.services = {
      apiBaseUrl: cloud.address,
      readProjectSource: async () => null,
      homeFolder: home,
      credentialHelper: '!vostrel-helper',
      dialogs: {
        // Calls through `this` instead of passing `this.choose` itself, so that a function
        // assigned after construction takes effect.
        chooseFolder: ({ title }) => this.choose(title),
        showMessage: (question) => this.answer(question),
      },
      // An empty object is enough to pass checks for a missing window, since the dialogs here
      // ignore the window they get.
      getMainWindow: () => ({}) as ShellWindow,
      deviceSession: this.session,
      getBackend: () => this.backend,
      getCheckoutLinkAuth: () => ({ accessToken: this.caller.token, accountId: this.caller.id }),
      getAccessToken: async () => this.caller.token,
      registerDesktopDevice: async () => {},
      commitDrafts: {
        getAllowedProjectRoots: registry.trustedValues,
        generateCommitDraft: async () => ({ message: 'Drafted' }),
      },
      roots: {
        registry,
        waitUntilLoaded: async () => true,
        authorize,
        // `options` comes last, so the generation and approval of the code under test reach the
        // real trust check.
        remember: (path, options) =>
          rememberProjectRootUnderCleanupGuard(path, {
            registry,
            isRegistrationAllowed,
            ...options,
          }),
        register: vi.fn(async () => {}),
        rememberWorktrees: async () => [],
      },
    };
  }

  /** Creates a project that has no folder on this computer yet. */
  async addProject(
    { repositories }: Pick<ScriptedGitHub, 'repositories'>,
    fullName?: string,
  ): Promise<string> {
    // Without `fullName`, `repository` is undefined and the name starts with "Local". The home
    // path in the name tells projects of different test desktops apart.
    const { id } = await this.caller.json<{ id: string }>('POST', '/projects', {
      name: `${fullName ?? 'Local'} ${this.home}`,
      repository: fullName && {
        provider: 'github',
        provider_host: '127.0.0.1',
        provider_repository_id: String(repositories.get(fullName)?.id),
        repository_full_name: fullName,
        visibility: 'private',
        canonical_clone_url_hash: 'x',
      },
    });
    return id;
  }

  /**
   * Creates missing parent folders too, and doesn't fail if the folder exists. Without names, it
   * returns the home folder itself.
   */
  async folder(...names: string[]): Promise<string> {
    const path = join(this.home, ...names);
    await mkdir(path, { recursive: true });
    return path;
  }
}
