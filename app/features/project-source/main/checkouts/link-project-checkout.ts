/*
 * Links an existing cloud project to a folder on this computer. The exported factory validates the
 * window's input, lets one attempt run at a time and turns thrown errors into failure answers.
 * Each attempt gets its own `CheckoutLink`, which reads the project and this device's checkouts
 * from the cloud, selects and inspects a folder, posts the binding and only then adds the folder
 * to the trusted roots. The chosen folder is kept as shared state and compared with the disk again
 * around the slow steps, so a folder, account or GitHub connection that changes midway stops the
 * link.
 */
import { getGitHubAddresses } from '../../../../../base/common/github-addresses';
import { isRecord } from '../../../../../base/common/is-record';
import { getErrorMessage } from '../../../../../base/common/message-of';
import { hasText } from '../../../../../base/common/non-empty-text';
import { sendToCloud } from '../../../../../base/node/cloud-request';
import { sameFileIdentity } from '../../../../../base/node/file-identity';
import { getCheckoutRoot } from '../../../../../base/node/git';
import { isFolder } from '../../../../../base/node/is-folder';
import { createIpcFailure } from '../../../../shared/ipc-failure';
import type {
  CheckoutAnswer,
  CheckoutBinding,
  GitHubRepositoryIdentity,
} from '../../contract/checkouts';
import { readRealPathAndInode, type TrustedProjectRoot } from '../files/trusted-project-root';
import {
  type CheckoutRegistrationFacts,
  isSameCheckout,
  resolveProjectCheckoutRegistration,
} from './checkout-registration';
import type { CheckoutServices } from './checkout-services';
import { askIfGitMayStartPrograms } from './confirm-folder-programs';
import { checked, type DesktopSession, getDesktopSession } from './desktop-scope';
import { GithubIdentityError, readGhToken } from './github-identity';
import { updateChatsOfMovedProject } from './moved-project-chats';
import { saveProjectPathInGitFolder } from './project-location';
import type { ProjectOrigins } from './project-origins';
import { checkSharedProjectRepositoryAccess } from './shared-project-access';

type LinkAnswer = CheckoutAnswer<{ checkout: CheckoutBinding }>;

/**
 * One entry of the cloud's list for this device. The entries cover other projects too, which is
 * what lets `refuseOtherProject` find a conflict by either of the two path fields.
 */
interface ListedCheckout {
  project_id: string;
  realpath_key: string;
  local_path: string;
}

/**
 * A project with an empty or absent `repository_full_name` counts as local-only, and `inspect`
 * then refuses a folder for which a GitHub repository was found.
 */
interface LinkedProject {
  id: string;
  name: string;
  repository_full_name?: string | null;
}

/**
 * Applies to each request separately, so a whole run with its several requests can take longer
 * than 15 seconds.
 */
const REQUEST_TIMEOUT_MS = 15_000;
const NOT_LINKED =
  'The folder could not be linked to this project. Check your access and try again.';
const NO_GITHUB_ACCOUNT =
  'Connect a GitHub account in Vostrel that can access this project, then try again.';
const ORIGIN_CHANGED = 'The folder’s Git origin changed. Choose the folder again.';

/**
 * Encodes each inserted id, so that it stays within one path segment: the id `a/b` becomes `a%2Fb`
 * and can't address another route.
 */
const apiPath = (strings: TemplateStringsArray, ...ids: string[]) =>
  String.raw({ raw: strings }, ...ids.map(encodeURIComponent));

/**
 * Returns the cloud service's message if it says which project the folder is already linked to. Otherwise returns a
 * general message, because the user can't do anything about other errors.
 */
async function describeRefusal(response: Response): Promise<string> {
  if (response.status !== 409) return NOT_LINKED;
  // A body that isn't JSON becomes null and ends in the general message, so that a parse error
  // never replaces it.
  const body: unknown = await response.json().catch(() => null);
  if (!isRecord(body)) return NOT_LINKED;
  // The message can come in two shapes, `{ error: { message } }` or `{ detail }`. The first one
  // wins if both are present.
  const errorMessage = isRecord(body.error) ? body.error.message : undefined;
  const message = errorMessage ?? body.detail;
  // The whole text must match, including the final period, before it is shown to the user. The `s`
  // flag lets a project name contain a line break.
  const namesProject =
    typeof message === 'string' && /^This folder is already linked to .*\.$/s.test(message);
  return namesProject ? message : NOT_LINKED;
}

interface Selection {
  /** The path as the user has chosen it. */
  chosen: string;
  /**
   * The real path and file identity at the moment of choosing. `checkSelection` compares later
   * readings with them.
   */
  root: TrustedProjectRoot;
}

/** Links a project to a folder that the user chooses. Checks the folder, and then trusts it. */
class CheckoutLink {
  /**
   * Null until a folder is chosen and again after `end`. While it is null, `checkSelection`
   * throws.
   */
  private selection: Selection | null = null;
  /**
   * Captured once per attempt and compared by `checkScope`. Without a GitHub service it stays
   * undefined, and so does the value it is compared with, so the check passes.
   */
  private readonly githubGeneration: number | undefined;

  constructor(
    private readonly services: CheckoutServices,
    private readonly origins: ProjectOrigins,
    private readonly scope: DesktopSession,
  ) {
    this.githubGeneration = services.github?.generation();
  }

  /**
   * Also withdraws the approval that `run` gives to `roots.remember`, because its `isCurrent`
   * reads this field. Calling it twice does no harm: `run` calls it on its way, and the linker
   * calls it again in `finally`.
   */
  end(): void {
    this.selection = null;
  }

  /** Links the project to the folder `picked`, or to one that the user chooses now. */
  async run(projectId: string, picked?: string): Promise<LinkAnswer> {
    const { registerDesktopDevice, roots } = this.services;
    await checked(registerDesktopDevice(), this.checkScope);
    const project = await this.request<LinkedProject>(apiPath`/projects/${projectId}`);
    if (project.id !== projectId) throw new Error('The project changed. Refresh and try again.');
    // This first list allows a refusal before the user is asked to choose a folder.
    const listedBefore = await this.listCheckouts();
    this.refuseSecondFolder(project, listedBefore);

    const selection = await this.selectFolder(project, picked);
    if (!selection) return { success: false, canceled: true };
    const { chosen, root } = selection;
    const facts = await this.inspect(project, root.path, listedBefore);
    // The dialogs may have been open for a long time, so the list is fetched again and both
    // refusals are repeated with it.
    const listed = await checked(this.listCheckouts(), this.checkSelection);
    this.refuseSecondFolder(project, listed);
    await this.refuseOtherProject(project, facts, listed);
    await this.checkGit(facts);

    // Move the chats before calling `bind`, so that the user can try again if moving them fails.
    const hadFolder = listed.some(({ project_id }) => project_id === projectId);
    // If `hadFolder` is true, the listed folder no longer exists, because `refuseSecondFolder`
    // would have thrown otherwise. The project is therefore treated as moved.
    if (hadFolder) await this.moveChats(projectId, root.path);
    const binding = await this.bind(projectId, root.path, facts);

    // Trust is given only after `bind` has succeeded, so a folder that the cloud refuses is never
    // remembered here.
    const approval = { root, isCurrent: () => this.selection !== null && this.scope.isCurrent() };
    const isTrusted = await checked(roots.remember(chosen, { approval }), this.checkSelection);
    // From here on, only `checkScope` can be used, because `checkSelection` would throw without a
    // selection.
    this.end();
    if (!isTrusted) {
      throw new Error('The selected folder is no longer available. Choose it again.');
    }
    await checked(roots.register(root.path, this.scope.generation), this.checkScope);
    // Lets `findFormerProjectPath` recognize the folder after a later move. A failed write is
    // ignored there, so it doesn't fail the finished link.
    await saveProjectPathInGitFolder(root.path);
    if (hadFolder) await this.trustWorktrees(root.path);
    return { success: true, checkout: binding };
  }

  /** Selects the folder `picked`, or lets the user choose one. Returns null if the user cancels. */
  private async selectFolder(project: LinkedProject, picked?: string): Promise<Selection | null> {
    const title = `Link a folder to ${project.name}`;
    const window = this.scope.window ?? undefined;
    const choose = () =>
      this.services.dialogs.chooseFolder({ title, buttonLabel: 'Link Folder' }, window);
    // A folder that was already picked skips the dialog.
    const chosen = picked ?? (await checked(choose(), this.checkScope));
    if (!chosen) return null;
    const root = readRealPathAndInode(chosen);
    if (!root || !isFolder(root.path)) throw new Error('Choose a project folder.');
    // Must be set before the confirmation, because `checkSelection` runs with it and throws if
    // there is no selection.
    this.selection = { chosen, root };
    const confirmation = askIfGitMayStartPrograms(root.path, this.services, this.origins);
    const isAllowed = await checked(confirmation, this.checkSelection);
    // Refusing the programs returns null just like closing the dialog, so `run` reports both as
    // canceled.
    return isAllowed ? this.selection : null;
  }

  /** Tells the cloud service that this folder belongs to the project. */
  private async bind(
    projectId: string,
    folder: string,
    facts: CheckoutRegistrationFacts,
  ): Promise<CheckoutBinding> {
    const binding = await this.request<CheckoutBinding & { _id?: string }>(
      apiPath`/chat/conversations/project-checkouts/${projectId}`,
      { checkout: facts.checkout, repository: facts.repository },
    );
    // The origin may have changed while the request was under way, so it is compared once more
    // before the binding is accepted.
    await this.checkGit(facts);
    const { deviceId, originRuntimeId } = this.scope.device;
    // The answer must repeat the project, device, runtime and folder of this attempt. The
    // identifier may arrive as `id` or `_id`; the second is used only if the first is null or
    // absent.
    const isBound =
      binding.project_id === projectId &&
      binding.device_id === deviceId &&
      binding.origin_runtime_id === originRuntimeId &&
      binding.local_path === folder &&
      hasText(binding.id ?? binding._id);
    if (!isBound) {
      throw new Error('The linked checkout did not match the selected folder. Choose it again.');
    }
    return binding;
  }

  /**
   * Without a chat service there is nothing to update, and linking goes on. A retry after a
   * failure is possible because chats whose recorded folder exists again are skipped.
   */
  private async moveChats(projectId: string, to: string): Promise<void> {
    const { chats } = this.services;
    const { deviceId } = this.scope.device;
    if (!chats) return;
    await checked(
      updateChatsOfMovedProject({ projectId, deviceId, to }, chats),
      this.checkSelection,
    );
  }

  /**
   * Adds the project's worktrees to the trusted folders. Errors are only logged, because the worktrees are added again
   * the next time the project is opened.
   */
  private async trustWorktrees(folder: string): Promise<void> {
    const { roots } = this.services;
    const { generation } = this.scope;
    try {
      for (const worktree of await roots.rememberWorktrees(folder, generation)) {
        // The list may include the main folder, which `run` has already registered. An error ends
        // the loop, so the worktrees after it are not registered this time.
        if (worktree !== folder) await roots.register(worktree, generation);
      }
    } catch (error) {
      console.warn(`Failed to give Vostrel access to the worktrees of ${folder}:`, error);
    }
  }

  /**
   * An arrow function, like `checkSelection`, because it is passed to `checked` without its object
   * and would otherwise lose `this`.
   */
  private checkScope = (): void => {
    if (this.services.github?.generation() !== this.githubGeneration) {
      throw new Error('GitHub connection changed. Choose the folder again.');
    }
    if (!this.scope.isCurrent()) {
      throw new Error('Your account or computer connection changed. Choose the folder again.');
    }
  };

  /**
   * Throws unless the chosen path still leads to the same folder. Resolving `chosen` again notices
   * a symbolic link that now points elsewhere. Comparing the identity as well notices a different
   * folder that was put at the same path.
   */
  private checkSelection = (): void => {
    this.checkScope();
    const { chosen, root } = this.selection ?? {};
    const current = chosen && readRealPathAndInode(chosen);
    const isSame = current && root && current.path === root.path && sameFileIdentity(current, root);
    if (!isSame) throw new Error('The selected folder changed. Choose it again.');
  };

  /**
   * Sends a POST if there is a body, otherwise a GET. The answer is only cast to `Answer`, not
   * validated, so callers have to compare the fields that matter, as `run` and `bind` do.
   */
  private async request<Answer>(path: string, body?: object): Promise<Answer> {
    const accessToken = await checked(this.services.getAccessToken(), this.checkScope);
    const response = await checked(
      sendToCloud(this.services.apiBaseUrl, path, {
        method: body ? 'POST' : 'GET',
        body,
        accessToken,
        timeoutMs: REQUEST_TIMEOUT_MS,
      }).catch(() => {
        // Replaces only errors of the request itself. Those of `checkScope` are thrown outside
        // this `catch` and keep their own message.
        throw new Error(NOT_LINKED);
      }),
      this.checkScope,
    );
    if (!response.ok) throw new Error(await describeRefusal(response));
    return checked(response.json() as Promise<Answer>, this.checkScope);
  }

  private listCheckouts = (): Promise<ListedCheckout[]> =>
    this.request(apiPath`/projects/devices/${this.scope.device.deviceId}/checkouts`);

  /**
   * Throws if the project already has a folder on this computer. Ignores a folder that no longer exists, because the
   * user may have moved it.
   */
  private refuseSecondFolder({ id, name }: LinkedProject, listed: ListedCheckout[]): void {
    // For example, an entry for this project whose folder was renamed doesn't count, so the
    // project can be linked to the new place.
    const hasFolder = listed.some(
      ({ project_id, local_path }) => project_id === id && isFolder(local_path),
    );
    if (hasFolder) throw new Error(`${name} already has a folder connected on this computer.`);
  }

  /**
   * Throws if another project on this device uses the same folder. One matching path field is
   * enough, and entries of the project itself are left out so that it can be linked again.
   */
  private async refuseOtherProject(
    project: LinkedProject,
    { checkout }: CheckoutRegistrationFacts,
    listed: ListedCheckout[],
  ): Promise<void> {
    const other = listed.find(
      ({ project_id, realpath_key, local_path }) =>
        project_id !== project.id &&
        (realpath_key === checkout.realpath_key || local_path === checkout.local_path),
    );
    if (!other) return;
    // The name is needed only for the message. If this request fails, its error is thrown instead,
    // so the folder is refused either way.
    const { name } = await checked(
      this.request<LinkedProject>(apiPath`/projects/${other.project_id}`),
      this.checkSelection,
    );
    throw new Error(`This folder is already linked to ${name}.`);
  }

  /** Checks that the folder is the project's main checkout, and returns its state. */
  private async inspect(
    project: LinkedProject,
    folder: string,
    listed: ListedCheckout[],
  ): Promise<CheckoutRegistrationFacts> {
    const { github } = this.services;
    const fullName = project.repository_full_name;
    // Prefers the token of the connected GitHub service and falls back to the one from GitHub CLI
    // if the service is absent or returns none.
    const findToken = async (name: string) =>
      (await github?.repositoryToken(name)) ?? readGhToken(this.services.homeFolder);
    const githubToken = fullName ? await checked(findToken(fullName), this.checkSelection) : null;
    const facts = await checked(
      resolveProjectCheckoutRegistration(folder, {
        ...this.scope.device,
        githubToken,
        requireGithubIdentity: Boolean(githubToken),
      }).catch((error) => {
        // Identity errors keep their specific message; other errors get a general one.
        if (error instanceof GithubIdentityError) throw error;
        throw new Error(
          'The folder could not be inspected. Choose the main project folder and try again.',
        );
      }),
      this.checkSelection,
    );
    // Picking `/work/shop/src` in a checkout at `/work/shop` fails here, because the checkout root
    // differs from the picked folder.
    if (facts.checkout.local_path !== folder || getCheckoutRoot(folder) !== folder) {
      throw new Error('Choose the main project folder, rather than a subfolder or worktree.');
    }
    // Comes before the repository check, so a folder that is already taken is reported as such,
    // without asking for repository access first.
    await this.refuseOtherProject(project, facts, listed);
    if (fullName) await this.proveRepository(fullName, facts, githubToken);
    else if (facts.repository) {
      throw new Error('This project is local-only. Choose its local folder.');
    }
    return facts;
  }

  /**
   * Throws unless the folder's origin is the project's repository and the user can access it. The
   * origin's status is looked at first, because without a recognized origin there is nothing to
   * compare.
   */
  private async proveRepository(
    fullName: string,
    { origin_status, repository }: CheckoutRegistrationFacts,
    githubToken: string | null,
  ): Promise<void> {
    if (origin_status === 'missing' || origin_status === 'managed') {
      throw new Error(
        'This folder has no GitHub origin. Choose the main folder of this project’s repository.',
      );
    }
    if (origin_status === 'unsupported') {
      const { host } = getGitHubAddresses(process.env);
      throw new Error(
        `This folder’s origin is not a recognized ${host} repository. Check its Git remote and try again.`,
      );
    }
    const cwd = this.services.homeFolder;
    const access = await checked(
      checkSharedProjectRepositoryAccess(fullName, { cwd, githubToken }),
      this.checkSelection,
    );
    if (!access.success) {
      // The original message would say that GitHub CLI is needed for a download, but nothing is downloaded here.
      const hasNoAccount = access.code === 'github_cli_unavailable';
      throw new Error(hasNoAccount ? NO_GITHUB_ACCOUNT : access.error);
    }
    // `repository` may be null even here, which counts as a different repository.
    if (!isSameRepository(access.repository, repository)) {
      throw new Error("Choose a folder containing this project's repository.");
    }
  }

  /** Throws if the folder's repository or origin has changed since it was inspected. */
  private async checkGit(facts: CheckoutRegistrationFacts): Promise<void> {
    // The selection is checked both before and after the new reading, so the result belongs to the
    // folder that the user chose.
    this.checkSelection();
    const current = await checked(
      resolveProjectCheckoutRegistration(facts.checkout.local_path, {
        ...this.scope.device,
        discoverRepositoryWithGh: false,
      }).catch(() => null),
      this.checkSelection,
    );
    // A reading that failed has become null and is treated like a changed origin.
    if (!current || !isSameCheckout(current, facts)) throw new Error(ORIGIN_CHANGED);
  }
}

/**
 * Compares host and repository id, not names, so the same id on another host is no match. If
 * `second` is null, the host comparison already fails, and the last line doesn't read from null.
 */
const isSameRepository = (
  first: GitHubRepositoryIdentity,
  second: GitHubRepositoryIdentity | null,
): boolean =>
  first.provider_host === second?.provider_host &&
  first.provider_repository_id === second.provider_repository_id;

/**
 * Returns a function that links a project to an existing folder. The function returns failures instead of throwing
 * them. It also returns a failure if an earlier call hasn't finished yet.
 */
export function createProjectCheckoutLinker(
  services: CheckoutServices,
  origins: ProjectOrigins,
): (projectId: unknown, folder?: unknown) => Promise<LinkAnswer> {
  // Shared by all calls of one linker. No `await` lies between testing and setting it, so two
  // calls can't both get through.
  let isLinking = false;
  return async (projectId, folder) => {
    // An id with spaces around it is refused, not trimmed.
    if (!hasText(projectId) || projectId.trim() !== projectId) {
      return createIpcFailure('Choose an existing project before linking a folder.');
    }
    // A path from the window is accepted only if it is the folder that the user picked last.
    // Without a path, `run` opens the dialog.
    const picked = hasText(folder) ? origins.getPickedRoot(folder)?.path : undefined;
    if (hasText(folder) && !picked) return createIpcFailure('Choose the folder again.');
    if (isLinking) return createIpcFailure('Finish the current folder selection first.');
    const scope = getDesktopSession(services);
    if (scope === 'other-account')
      return createIpcFailure('Wait for your account to finish signing in.');
    if (!scope?.window || !services.apiBaseUrl) {
      return createIpcFailure(
        'Sign in and wait for this computer to connect before linking a folder.',
      );
    }
    // Set only after the refusals above, because they return without reaching the `finally` that
    // resets it.
    isLinking = true;
    const link = new CheckoutLink(services, origins, scope);
    try {
      // The `await` is needed: without it, a rejection would skip this `catch`, and `finally`
      // would end the link while it is still running.
      return await link.run(projectId, picked);
    } catch (error) {
      return createIpcFailure(getErrorMessage(error));
    } finally {
      link.end();
      isLinking = false;
    }
  };
}
