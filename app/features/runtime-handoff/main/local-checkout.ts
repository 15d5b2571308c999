/*
 * Provides the local folder for a chat that was started in the cloud, and records in a journal
 * file how far the download has come. `create` finds or makes the folder, `markRestored` notes the
 * commit checked out there, `register` announces the folder to the cloud service, and `finalize`
 * stores the path for the chat and deletes the journal; they have to be called in this order.
 * After an interruption, `create` continues with the folder in the journal if it still belongs to
 * the same user, computer and project and is unchanged. Otherwise the journal is set aside and the
 * attempt fails, so that the next one starts with a new folder.
 */
import { mkdtemp, realpath, rename, stat } from 'node:fs/promises';
import { isAbsolute, join } from 'node:path';
import { isCommitId } from '../../../../base/common/commit-id';
import { getGitHubAddresses } from '../../../../base/common/github-addresses';
import { isRecord } from '../../../../base/common/is-record';
import { hasText } from '../../../../base/common/non-empty-text';
import { isRepositoryName } from '../../../../base/common/repository-name';
import { runGit } from '../../../../base/node/git';
import { readFileIfPresent, removeFileIfPresent } from '../../../../base/node/private-file';
import { resolveProjectCheckoutRegistration } from '../../project-source/main/checkouts/checkout-registration';
import type { CheckoutServices } from '../../project-source/main/checkouts/checkout-services';
import {
  checked,
  type DesktopSession,
  getDesktopSession,
} from '../../project-source/main/checkouts/desktop-scope';
import { API_REQUEST_TIMEOUT_MS, callHandoffService } from './call-handoff-service';
import { createEnvironmentWithoutGitVariables } from './source/workspace';
import { statePath, writeHandoffRecord } from './source-state';

/** The new folder for a chat that was started in the cloud and is now being moved to this computer. */
interface PendingLocalCheckout {
  version: 1;
  userId: string;
  deviceId: string;
  projectId: string;
  /**
   * The path is stored with symbolic links resolved, so a later `realpath` must give exactly the
   * same text.
   */
  root: string;
  /**
   * Device and inode number identify the folder itself. Another folder that was put at the same
   * path differs in them.
   */
  dev: number;
  ino: number;
  /** The commit that has been checked out in the folder. */
  restoredSha?: string;
  /** The ID of the checkout in the cloud service. */
  checkoutId?: string;
}

/**
 * The two optional fields tell the caller which steps an earlier attempt has already completed.
 */
export type LocalCheckoutHandle = Pick<PendingLocalCheckout, 'root' | 'restoredSha' | 'checkoutId'>;

interface CloudLocalCheckoutOptions extends CheckoutServices {
  gitStateDirectory: string;
  /** Stores permanently that the chat works in this folder. */
  persistConversationPath: (conversationId: string, projectPath: string) => Promise<void>;
}

const CHANGED = 'Your account or computer connection changed. Retry Work locally.';
const FOLDER_CHANGED = 'The pending local checkout changed.';
const LONGEST_NAME = 60;

/**
 * Characters other than ASCII letters, digits, `_` and `-` become `-`, so a name can't lead into
 * another directory: `My Shop/2` gives `My-Shop-2`. The fallback applies if the name is empty or
 * isn't a string.
 */
const folderNameOf = (name: unknown) =>
  (typeof name === 'string' ? name : '').replace(/[^\w-]/g, '-').slice(0, LONGEST_NAME) ||
  'cloud-project';

/** Thrown if an interrupted download can't be continued. The next attempt then uses a new folder. */
class RefusedJournal extends Error {}

/**
 * `resume` sets the journal aside just for errors thrown through here. After any other error, such
 * as a failed Git command, the journal stays and the next attempt tries the same folder again.
 */
const refuse = (message: string): never => {
  throw new RefusedJournal(message);
};

/**
 * Inherited variables such as `GIT_DIR` could direct a command to another repository than the one
 * in `root`, so Git runs without them.
 */
const git = (root: string, ...args: string[]) =>
  runGit(args, root, {
    env: createEnvironmentWithoutGitVariables(),
    timeoutMs: API_REQUEST_TIMEOUT_MS,
  });

/** The signed-in user, the chat's project, and functions that throw an error if another user has signed in. */
interface OwnerContext {
  scope: DesktopSession;
  userId: string;
  project: Record<string, unknown> & { id: string };
  requireCurrent: () => void;
  request: (path: string, body?: object) => Promise<Record<string, unknown>>;
}

/** Requests the chat's project for the signed-in user. Throws an error if the chat belongs to someone else. */
async function openOwnerContext(
  options: CloudLocalCheckoutOptions,
  conversationId: string,
): Promise<OwnerContext> {
  const scope = getDesktopSession(options);
  const userId = options.getCheckoutLinkAuth()?.accountId;
  if (!scope || scope === 'other-account' || !userId) {
    throw new Error('Wait for this computer to connect before moving locally.');
  }
  // The session is the one from the beginning of the operation. Once it's no longer current, every
  // later step that calls this stops with an error.
  const requireCurrent = () => {
    if (!scope.isCurrent()) throw new Error(CHANGED);
  };
  // The session is checked before the token is fetched, and `checked` gets the same check for the
  // token and for the answer, because the user can change during either wait. A body makes it a
  // POST request, no body a GET request.
  const request: OwnerContext['request'] = async (path, body) => {
    requireCurrent();
    const accessToken = await checked(options.getAccessToken(), requireCurrent);
    if (!accessToken) throw new Error('Sign in before moving this chat locally.');
    const call = callHandoffService(options.apiBaseUrl, path, {
      operation: 'Setting up the project on this computer',
      method: body ? 'POST' : 'GET',
      body,
      accessToken,
    });
    const answer = await checked(call, requireCurrent);
    if (!answer.ok) {
      throw new Error(
        'Could not set up this project locally. Check your connection and project access.',
      );
    }
    if (!answer.body) throw new Error('Invalid project setup response.');
    return answer.body;
  };
  const conversation = await request(`/chat/conversations/${encodeURIComponent(conversationId)}`);
  const { project_id: id, user_id } = conversation;
  if (!hasText(id) || user_id !== userId) {
    throw new Error('Only the owner can download this project locally.');
  }
  // `id` comes last, so that it wins over a field of the same name in the answer. `project.id` is
  // thus the ID that the chat refers to.
  const project = { ...(await request(`/projects/${encodeURIComponent(id)}`)), id };
  return { scope, userId, project, requireCurrent, request };
}

/**
 * A missing file means that there is nothing to continue and gives null. Text that can't be
 * parsed, or isn't a record, is refused. The fields aren't checked here, which is why
 * `assertUntouched` tests them before it uses the folder.
 */
async function readJournal(path: string): Promise<PendingLocalCheckout | null> {
  const text = await readFileIfPresent(path);
  if (text === null) return null;
  try {
    const journal: unknown = JSON.parse(text);
    if (isRecord(journal)) return journal as unknown as PendingLocalCheckout;
  } catch {}
  return refuse(FOLDER_CHANGED);
}

/** Throws if the folder of an interrupted download has been changed, or belongs to another project or account. */
async function assertUntouched(
  journal: PendingLocalCheckout,
  { userId, project, scope }: OwnerContext,
): Promise<void> {
  const { root, restoredSha, checkoutId } = journal;
  // Ownership is settled before the folder is touched. `root` comes from a file and was merely
  // cast, so it's checked as well before it's passed to the file system.
  const isOwn =
    journal.version === 1 &&
    journal.userId === userId &&
    journal.deviceId === scope.device.deviceId &&
    journal.projectId === project.id &&
    hasText(root) &&
    isAbsolute(root);
  if (!isOwn) refuse('The pending local checkout belongs to another project or account.');
  // A deleted folder gives null, and a symbolic link in its place gives another path. Both count
  // as moved.
  if ((await realpath(root).catch(() => null)) !== root) {
    refuse('The pending local checkout moved.');
  }
  const status = await stat(root);
  if (!status.isDirectory() || status.dev !== journal.dev || status.ino !== journal.ino) {
    refuse('The pending local checkout was replaced.');
  }
  // Untracked files count as changes too, so a file that the user has added stops the download.
  // Files that Git ignores aren't listed and don't stop it.
  const changes = await git(root, 'status', '--porcelain', '--untracked-files=all');
  const head = await git(root, 'rev-parse', '--verify', 'HEAD').catch(() => '');
  // Without `restoredSha` any commit is accepted as long as the folder has no changes, because an
  // attempt may have ended after the checkout but before `markRestored`. With it, `HEAD` must be
  // exactly that commit.
  const hasOtherCommit = restoredSha !== undefined && head !== restoredSha;
  // `restoredSha` is always saved before `checkoutId`, so a journal with only `checkoutId` can't be trusted.
  if (changes || hasOtherCommit || (checkoutId && !restoredSha)) refuse(FOLDER_CHANGED);
}

/** Downloads projects that exist only in the cloud. An interrupted attempt is continued in the same folder. */
export function createCloudLocalCheckout(options: CloudLocalCheckoutOptions) {
  const { apiBaseUrl, gitStateDirectory, dialogs, roots } = options;
  const getJournalPath = (conversationId: string) =>
    `${statePath(gitStateDirectory, apiBaseUrl, conversationId)}.checkout.json`;
  const write = (path: string, journal: PendingLocalCheckout) =>
    writeHandoffRecord(gitStateDirectory, path, journal);
  // The path is returned in any case, but the journal is null if it's missing, has another version
  // or describes another folder. Callers must check for null before they build on it.
  const readOf = async (conversationId: string, root: string) => {
    const path = getJournalPath(conversationId);
    const journal = await readJournal(path);
    return { path, journal: journal?.version === 1 && journal.root === root ? journal : null };
  };

  // Asks the user for a place and prepares an empty repository there. The journal is only
  // returned; `create` writes it, so a failure in here leaves nothing to continue from.
  async function makeFolder({ scope, userId, project, requireCurrent }: OwnerContext) {
    const window = options.getMainWindow();
    if (!window) throw new Error('Open Vostrel before choosing a download folder.');
    const question = {
      title: 'Choose where to download the cloud project',
      buttonLabel: 'Download Here',
    };
    const chosen = await checked(dialogs.chooseFolder(question, window), requireCurrent);
    if (!chosen) throw new Error('Local download canceled. Your project is still in cloud.');
    // `mkdtemp` adds random characters, so an existing folder is never reused. For the project
    // `shop` the new folder is named like `shop-x7Kq2a`.
    const root = await mkdtemp(`${join(await realpath(chosen), folderNameOf(project.name))}-`);
    // The empty template keeps the user's own Git template, including any hooks in it, out of the
    // new repository.
    await git(root, 'init', '--quiet', '--template=', '--initial-branch=main', root);
    const { repository_full_name: repository } = project;
    if (repository) {
      // The name comes from the service and becomes part of a remote address, so it's checked
      // first. A project without a repository gets no remote.
      if (!isRepositoryName(repository)) {
        throw new Error('Invalid project repository.');
      }
      const { cloneUrl } = getGitHubAddresses(process.env);
      await git(root, 'remote', 'add', 'origin', `${cloneUrl}/${repository}.git`);
    }
    const { dev, ino } = await stat(root);
    const { deviceId } = scope.device;
    const journal: PendingLocalCheckout = {
      version: 1,
      userId,
      deviceId,
      projectId: project.id,
      root,
      dev,
      ino,
    };
    return journal;
  }

  async function resume(path: string, context: OwnerContext): Promise<PendingLocalCheckout | null> {
    try {
      const journal = await readJournal(path);
      if (journal) await assertUntouched(journal, context);
      return journal;
    } catch (error) {
      // The old journal is kept under a name with the current time, and its folder isn't touched.
      // The error is still thrown, so this attempt fails and the next one finds no journal.
      if (error instanceof RefusedJournal) await rename(path, `${path}.refused-${Date.now()}`);
      throw error;
    }
  }

  return {
    async create(conversationId: string): Promise<LocalCheckoutHandle> {
      const context = await openOwnerContext(options, conversationId);
      // This is asked before the user has to choose a folder, so a service without the feature
      // leaves nothing behind.
      const readiness = await context.request('/runtime-handoff/readiness');
      if (readiness.cloud_first_local_checkout !== true) {
        throw new Error(
          'Update the Vostrel backend before downloading a cloud-first project locally.',
        );
      }
      const path = getJournalPath(conversationId);
      let journal = await resume(path, context);
      if (!journal) {
        journal = await makeFolder(context);
        // The journal is written before the folder is approved below. If the approval fails, the
        // next attempt continues in this folder and doesn't ask again.
        await write(path, journal);
      }
      context.requireCurrent();
      const { root, dev, ino, restoredSha, checkoutId } = journal;
      // The approval names the device and inode number besides the path, and carries the check of
      // the session, so it's bound to this very folder and this user.
      const approval = { root: { path: root, dev, ino }, isCurrent: context.scope.isCurrent };
      if (!(await roots.remember(root, { approval }))) {
        throw new Error('Project access changed. Retry Work locally.');
      }
      return { root, restoredSha, checkoutId };
    },

    async markRestored(conversationId: string, root: string, sha: string): Promise<void> {
      if (!isCommitId(sha)) throw new Error('The restored Git revision is invalid.');
      // `root` must be the folder in the journal. Otherwise the commit would be noted for a folder
      // in which it was never restored.
      const { path, journal } = await readOf(conversationId, root);
      if (!journal) throw new Error(FOLDER_CHANGED);
      await write(path, { ...journal, restoredSha: sha });
    },

    /** Registers the folder with the cloud service, and returns the ID of the checkout there. */
    async register(conversationId: string, root: string, sha: string): Promise<string> {
      // The owner is looked up again, because the account can have changed since `create`.
      const context = await openOwnerContext(options, conversationId);
      const { scope, project, request, requireCurrent } = context;
      await options.registerDesktopDevice();
      const { checkout, repository } = await checked(
        resolveProjectCheckoutRegistration(root, {
          ...scope.device,
          resolveGithubToken: async (fullName) =>
            (await options.github?.repositoryToken(fullName)) ?? null,
        }),
        requireCurrent,
      );
      const path = `/chat/conversations/project-checkouts/${encodeURIComponent(project.id)}`;
      const answer = await request(path, { checkout, repository });
      const checkoutId = answer.id ?? answer._id;
      // The answer has to name the same project, folder and computer as the request. Otherwise its
      // ID could belong to another checkout.
      const isRegistered =
        answer.project_id === project.id &&
        answer.local_path === root &&
        answer.origin_runtime_id === scope.device.originRuntimeId;
      if (!isRegistered || !hasText(checkoutId)) {
        throw new Error('The restored checkout registration changed. Retry Work locally.');
      }
      await checked(roots.register(root, scope.generation), requireCurrent);
      // The journal is read after all the requests, because it can have changed during them. The
      // ID is added only if the journal still names the commit that the caller has restored, which
      // keeps `checkoutId` from being stored without `restoredSha`.
      const noted = await readOf(conversationId, root);
      if (noted.journal?.restoredSha !== sha) {
        throw new Error('The restored checkout journal changed. Retry Work locally.');
      }
      await write(noted.path, { ...noted.journal, checkoutId });
      return checkoutId;
    },

    async finalize(conversationId: string, root: string): Promise<void> {
      const { path, journal } = await readOf(conversationId, root);
      // Both notes must be there, so this can't run before `markRestored` and `register` have
      // succeeded.
      if (!journal?.checkoutId || !journal.restoredSha) {
        throw new Error('The restored checkout is not ready to finalize.');
      }
      // The path is stored before the journal is deleted. If storing it fails, the journal is
      // still there for another attempt; in the opposite order, the chat could be left with
      // neither.
      await options.persistConversationPath(conversationId, root);
      await removeFileIfPresent(path);
    },
  };
}

export type CloudLocalCheckout = ReturnType<typeof createCloudLocalCheckout>;
