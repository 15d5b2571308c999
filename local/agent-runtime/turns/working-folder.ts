import { setTimeout as sleep } from 'node:timers/promises';
import {
  HostActionErrorCode,
  HostActionResponse,
} from 'vostrel-sidecar-runtime/proto/generated/vostrel/host_action';
import { isHiddenFromCollaborator } from '../../../base/common/collaborator-permissions';
import {
  findReasonCheckoutIsUnusable,
  isCollaboratorWorktree,
  readAndClearRepairNoteForAgent,
} from '../../../base/node/git';
import type { FileHidingRule } from '../../../base/node/hidden-file';
import { type CloudRequests, CloudUnreachable } from '../cloud/cloud-requests';
import { ToolRefusal } from '../tools/contained-path';
import type { PermittedFolders } from '../tools/project-paths';
import type { PromptAuthor } from './turn-collaborator';

/** How long to wait for a response from the desktop. This is longer than its slowest operation takes. */
const ANSWER_WITHIN_MS = 200_000;
const PATIENCE_MS = 60_000;
/** How long to wait for the desktop to create a worktree. The project's git hooks may run for ten minutes. */
const PATIENCE_WITH_DESKTOP_MS = 11 * 60_000;
const PAUSE_MS = 1000;
/** How long to wait before telling the user why creating a worktree takes so long. */
const LONG_WAIT_MS = 3000;
const LONG_WAIT =
  "Copying the project's files for this chat. This can take a while for large folders.";
const UNCONFIRMED = /could not (?:be )?confirm/;

const MISSING_FILES =
  'Ignored files are missing, such as installed packages and .env files: install or create what you need.';

const NEW_WORKTREE = `This chat now works in its own worktree. Uncommitted changes were copied, except those of an unfinished merge. ${MISSING_FILES}`;

const COLLABORATOR_WORKTREE = `This chat now works in its own worktree, with the project's committed files. ${MISSING_FILES}`;

const WORKTREE_AFTER_MERGE = `This chat's pull request was merged or closed, so the chat now works in a new worktree. It has everything that was merged, but no unpushed commits from the project folder. ${MISSING_FILES}`;

const RESTORED_WORKTREE = `This chat's worktree was missing. It was created again with all committed files. ${MISSING_FILES}`;

const describeReplacedWorktree = (folder: string) =>
  `This chat's previous worktree, ${folder}, no longer belongs to the project's repository. The chat now works in a new worktree with all committed files. If the old folder still exists, copy missing files from there. ${MISSING_FILES}`;

interface Binding {
  folder: string;
  project: string;
}

type DesktopAnswer = { binding: Binding; note: string } | { refusal: string; retryForMs: number };

const textOf = (value: unknown): string => (typeof value === 'string' ? value : '');

/** Returns the folder in the desktop's response, or why the desktop hasn't assigned one. */
function parseDesktopAnswer(response: unknown): DesktopAnswer {
  const { outcome } = HostActionResponse.fromJSON(response);
  if (outcome?.$case === 'error') {
    const { code, message, retryable } = outcome.error;
    let retryForMs = 0;
    if (code === HostActionErrorCode.DEADLINE_EXCEEDED) retryForMs = PATIENCE_WITH_DESKTOP_MS;
    else if (retryable || UNCONFIRMED.test(message)) retryForMs = PATIENCE_MS;
    return { refusal: message, retryForMs };
  }
  if (outcome?.$case === 'result') {
    const { git, note } = outcome.result as { git?: Record<string, unknown>; note?: unknown };
    const folder = textOf(git?.worktree_path) || textOf(git?.resolved_project_path);
    const project = textOf(git?.repo_root) || folder;
    if (folder) return { binding: { folder, project }, note: textOf(note) };
  }
  return { refusal: 'Vostrel could not find this chat’s folder.', retryForMs: 0 };
}

/**
 * Describes a chat's new folder for its agent. `lostWorktree` is the path of the chat's previous worktree if that no
 * longer exists.
 */
function describeNewFolder(
  folder: string,
  lostWorktree: string | null,
  hadWorktree: boolean,
  isForGuest: boolean,
): string {
  if (lostWorktree === folder) return RESTORED_WORKTREE;
  if (lostWorktree) return describeReplacedWorktree(lostWorktree);
  if (hadWorktree) return WORKTREE_AFTER_MERGE;
  return isForGuest ? COLLABORATOR_WORKTREE : NEW_WORKTREE;
}

/**
 * The folder in which a conversation's agent works. At first, the agent may read the project folder. Before the first
 * change, the desktop assigns a folder, so that the chats of a project don't interfere with each other.
 */
export class WorkingFolder {
  #preparing: Promise<string> | null = null;
  /**
   * Set if another agent has moved the chat to a new folder. `news` is the message that tells the agent of this turn
   * about the new folder.
   */
  #moved: { binding: Binding; news: string } | null = null;

  constructor(
    private readonly conversationId: string,
    private binding: Binding,
    private readonly requests: CloudRequests,
    private readonly paths: PermittedFolders,
    /** The folders of all running turns. */
    private readonly workingFolders: ReadonlySet<WorkingFolder>,
    /** Whether the folder was assigned to the chat. If not, the agent may read the folder, but not change it. */
    private isOwn: boolean,
    /** The former path of the chat's worktree if that worktree no longer exists, otherwise null. */
    private lost: string | null = null,
  ) {}

  get folder(): string {
    return this.binding.folder;
  }

  /**
   * Returns the folder that the agent may read at the start of the turn. Returns null for a collaborator whose chat has
   * no folder of its own yet.
   */
  getReadableFolder(guest: PromptAuthor | null): string | null {
    return guest && !this.isOwn ? null : this.folder;
  }

  /** The main checkout of the repository, even if the agent works in a worktree. */
  get project(): string {
    return this.binding.project;
  }

  /**
   * Switches to the chat's new folder if another agent has moved the chat. Must be called before each tool call.
   * Returns a message for the agent about the new folder, or an empty string.
   */
  followOtherAgents(): string {
    const moved = this.#moved;
    this.#moved = null;
    if (!moved || this.#preparing || moved.binding.folder === this.folder) return '';
    this.binding = moved.binding;
    this.isOwn = true;
    this.lost = null;
    return moved.news;
  }

  async prepareForGuest(
    guest: PromptAuthor,
    signal: AbortSignal,
    progress: (text: string) => void,
  ): Promise<string> {
    return this.isOwn ? '' : await this.prepare(signal, progress, guest);
  }

  /** Returns the rule that hides the host's private files from collaborators. */
  async getHidingRule(): Promise<FileHidingRule> {
    const worktreeKind = (await isCollaboratorWorktree(this.folder))
      ? 'guest_worktree'
      : 'chat_worktree';
    return (path, isIgnored) => isHiddenFromCollaborator(path, worktreeKind, isIgnored);
  }

  /**
   * Makes sure that the chat has its own folder. Must be called before each change of a file. Returns a message for the
   * agent about a new folder, or an empty string.
   */
  async prepare(
    signal: AbortSignal,
    progress: (text: string) => void,
    guest: PromptAuthor | null,
  ): Promise<string> {
    if (this.#preparing) {
      await this.#preparing;
      return '';
    }
    this.#preparing = this.#requestFolder(signal, progress, guest);
    try {
      return await this.#preparing;
    } catch (error) {
      this.#preparing = null;
      throw error;
    }
  }

  async #requestFolder(
    signal: AbortSignal,
    progress: (text: string) => void,
    guest: PromptAuthor | null,
  ): Promise<string> {
    const startedAt = Date.now();
    const noteTimer = setTimeout(() => progress(LONG_WAIT), LONG_WAIT_MS);
    try {
      for (;;) {
        const answer = await this.#askDesktop(signal, guest);
        if ('binding' in answer) return await this.#moveTo(answer, guest);
        if (Date.now() - startedAt >= answer.retryForMs) {
          throw new ToolRefusal(`Nothing was changed: ${answer.refusal}`);
        }
        await sleep(PAUSE_MS, undefined, { signal });
      }
    } finally {
      clearTimeout(noteTimer);
    }
  }

  async #askDesktop(signal: AbortSignal, guest: PromptAuthor | null): Promise<DesktopAnswer> {
    try {
      const { response } = await this.requests.json({
        method: 'POST',
        path: `/chat/conversations/${encodeURIComponent(this.conversationId)}/host-operations/execute`,
        body: {
          action_id: crypto.randomUUID(),
          operation_name: 'project.ensure_coding_worktree',
          payload: guest ? { turnAuthorId: guest.id } : {},
        },
        timeoutMs: ANSWER_WITHIN_MS,
        signal,
      });
      return parseDesktopAnswer(response);
    } catch (error) {
      if (!(error instanceof CloudUnreachable)) throw error;
      return { refusal: error.message, retryForMs: PATIENCE_MS };
    }
  }

  async #moveTo(
    { binding, note }: Extract<DesktopAnswer, { binding: Binding }>,
    guest: PromptAuthor | null,
  ): Promise<string> {
    const folder = await this.paths.find(binding.folder);
    if (!folder)
      throw new ToolRefusal('Nothing was changed: agents can’t access this chat’s folder.');
    const previousFolder = this.folder;
    const hadWorktree = this.isOwn && previousFolder !== this.project;
    const isWorktreeLost = hadWorktree && findReasonCheckoutIsUnusable(previousFolder, true);
    const lostWorktree = isWorktreeLost ? previousFolder : this.lost;
    this.binding = { ...binding, folder };
    this.isOwn = true;
    this.lost = null;
    if (folder === previousFolder) return readAndClearRepairNoteForAgent(folder);

    const folderMessage = describeNewFolder(folder, lostWorktree, hadWorktree, guest !== null);
    const agentMessage = [folderMessage, note].filter(Boolean).join(' ');
    for (const other of this.workingFolders) {
      if (other.conversationId === this.conversationId) {
        other.#moved = { binding: this.binding, news: agentMessage };
      }
    }
    return agentMessage;
  }
}
